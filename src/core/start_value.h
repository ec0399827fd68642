// Several games may be played in one process, one after the other, and none may notice what an earlier one
// has set. Whatever game code or a game's files can change for a whole game is therefore followed by a
// StartValue, which keeps how it began:
//
//     double Math_Epsilon = 0.00001;
//     const StartValue EpsilonAtStart(Math_Epsilon);
//
// It must stand behind the setting in the same file, or it may look at it too early.
#pragma once

#include <functional>
#include <type_traits>

class StartValue {
  public:
    template<class... Settings> explicit StartValue(Settings&... settings) { (Remember(settings), ...); }

    static void PutAllBack(); // after a game

  private:
    template<class Setting> static void Remember(Setting& setting) {
        if constexpr (std::is_copy_constructible_v<Setting>)
            Enter([&setting, start = setting] { setting = start; });
        else // it begins as its type does
            Enter([&setting] { setting = Setting(); });
    }
    static void Enter(std::function<void()> putBack);
};
