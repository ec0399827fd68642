// Tells whether this machine runs ahead of a peer, from what both have said of each other over the last forty
// frames. Whoever is ahead does all the predicting, so it waits for half of the difference.
#pragma once

#include <array>

class AdvantageTracker {
  public:
    void Record(int frame, int localAdvantage, int remoteAdvantage);
    int AdviseSleep() const; // 3 to 9 frames, or 0 when it is not worth a pause

  private:
    static constexpr int WINDOW = 40;
    std::array<int, WINDOW> local{}, remote{};
};
