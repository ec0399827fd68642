#include "session/peers/advantage_tracker.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "session/session_log.h"

void AdvantageTracker::Record(int frame, int localAdvantage, int remoteAdvantage) {
    local[frame % WINDOW] = localAdvantage;
    remote[frame % WINDOW] = remoteAdvantage;
}

int AdvantageTracker::AdviseSleep() const {
    constexpr long SHORTEST = 3, LONGEST = 9;
    static unsigned iteration = 0; // of all trackers, to find one's way in the log
    ++iteration;
    const auto average = [](const auto& values) {
        return std::accumulate(values.begin(), values.end(), 0.0f) / WINDOW;
    };
    const float lead = average(remote) - average(local);
    if (lead <= 0) return 0;
    const long frames = std::lround(lead * 0.5f);
    RollbackLog("iteration %u:  sleep frames is %ld\n", iteration, frames);
    return frames < SHORTEST ? 0 : static_cast<int>(std::min(frames, LONGEST));
}
