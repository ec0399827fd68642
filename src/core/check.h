// Rules that other code relies on, checked where a broken one would show only much later and somewhere else.
// On in every build but `release`, where nothing of them is left: not even the condition is evaluated. What
// may come from outside, or from game code, is no rule but a case to deal with.
//     CHECK_RULE(count > 0, "who lets go has taken hold before");
#pragma once

#ifdef NDEBUG
constexpr bool CHECKS_ARE_ON = false;
#define CHECK_RULE(condition, rule) static_cast<void>(sizeof((condition) ? 1 : 0))
#else
constexpr bool CHECKS_ARE_ON = true;
#define CHECK_RULE(condition, rule)                                                                          \
    ((condition) ? static_cast<void>(0) : Check_ReportBrokenRule(rule, __FILE__, __LINE__))
#endif

// For rules that something must not happen while something else is under way: tells whether any scope of the
// kind is open.
template<class Kind> class CheckScope {
  public:
    CheckScope() {
        if constexpr (CHECKS_ARE_ON) ++open;
    }
    ~CheckScope() {
        if constexpr (CHECKS_ARE_ON) --open;
    }
    CheckScope(const CheckScope&) = delete;
    CheckScope& operator=(const CheckScope&) = delete;
    static bool IsOpen() { return open > 0; }

  private:
    inline static int open = 0;
};

// True on the main thread, and on one that does its work while it waits.
bool Check_OnMainThread();
inline thread_local bool StandsInForMainThread = false;

// Says it on the error output, and ends the program where it stands.
[[noreturn]] void Check_ReportBrokenRule(const char* rule, const char* file, int line);
