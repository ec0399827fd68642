// Runtime errors and script exceptions. Both travel as WZZVLException, a native exception that carries one
// value: what game code threw, or for runtime errors a struct with message, report, script, line and stack
// trace. Interpreted code catches it with try blocks; what nothing catches ends in Exception_ReportUncaught.
#pragma once

#include <exception>
#include <string>
#include <vector>

#include "core/scoped_change.h"
#include "script/link_record.h"
#include "value/rvalue.h"

class WZObjectBase;
struct VMExecFrame;

class WZZVLException : public std::exception {
  public:
    explicit WZZVLException(const RValue& value);
    WZZVLException(const WZZVLException& other);
    WZZVLException& operator=(const WZZVLException&) = delete;
    ~WZZVLException() override;

    const RValue& Value() const { return value; }
    const char* what() const noexcept override { return message.c_str(); }

  private:
    RValue value;
    std::string message;
};

// Raises a runtime error of at most 1023 characters.
void Error_Raise(const char* format, ...) __attribute__((format(printf, 1, 2)));
const char* Function_CurrentName(); // of the built-in function that is running, for messages

// While errors are suppressed, Error_Raise only sets ErrorPending and returns; its caller then goes on to
// return a neutral value.
extern bool ErrorsSuppressed;
extern bool ErrorPending;

struct ErrorSuppression : ScopedChange<bool> {
    ErrorSuppression() : ScopedChange(ErrorsSuppressed, true) {}
};

// The exception that script code is dealing with.
struct ExceptionState {
    RValue value = RValue::Undefined();
    bool thrown = false;                // from the throw to the end of the catch block
    bool unwinding = false;             // a handler was chosen, and everything in between must return
    VMExecFrame* resumeFrame = nullptr; // the run of the interpreter that the handler belongs to
};
extern ExceptionState ExceptionInFlight;

// Makes `value` the exception in flight and sends it to the nearest handler of interpreted code. Returns when
// there is one (with ExceptionInFlight.unwinding set); throws when there is none.
void Exception_RethrowIntoVM(const RValue& value);
void Exception_Unwind();
// The exception was dealt with. Its value must not outlive the event: the collector does not know it.
void Exception_Forget();
void Exception_ThrowReferenceError(const char* message);
void JS_NewErrorObject(const char* name, WZObjectBase* prototype, RValue& out, int argc, RValue* args);
void WZZVLException_Create(RValue& out, const char* message, const char* longMessage, const char* script,
                           int line, const std::vector<std::string>& innermostFirst);
// Runs the game's own handler, or shows the report, and answers the exit code.
int Exception_Report(const RValue& value);
[[noreturn]] void Exception_ReportUncaught(const RValue& value); // and ends the process with it
// While a game ends that another one follows: the exception passes on to whoever ends it instead.
extern bool UncaughtPassesOn;
void Error_Reset(); // before another game starts

// --- call stacks ---
// The innermost frame of the running functions. A compiled game keeps it in a variable of its own.
CompiledFrame*& Frame_Chain();

// Puts one function on the call stack while a scope runs, exceptions included.
class FrameScope {
  public:
    explicit FrameScope(const char* name, int line = -1) : frame{Frame_Chain(), name, line} {
        Frame_Chain() = &frame;
    }
    ~FrameScope() { Frame_Chain() = frame.next; }
    FrameScope(const FrameScope&) = delete;
    FrameScope& operator=(const FrameScope&) = delete;

  private:
    CompiledFrame frame;
};

// "name (line n)" for each running function, or the name alone, innermost first.
std::vector<std::string> Frame_Texts();
