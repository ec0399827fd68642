// Which part of the game runs code outside of events, for the reports of errors.
#pragma once

class RunningPart {
  public:
    explicit RunningPart(const char* name) : outer(Current) { Current = name; }
    ~RunningPart() { Current = outer; }
    RunningPart(const RunningPart&) = delete;
    RunningPart& operator=(const RunningPart&) = delete;

    static inline const char* Current = nullptr; // as it reads behind "of"; null: nobody has said

  private:
    const char* const outer;
};
