#include "script/errors.h"

#include <cstdarg>
#include <cstdio>

#include "core/consoles.h"
#include "host/os/process.h"
#include "script/builtin_functions.h"
#include "script/reports/error_report.h"
#include "script/scripts.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/text/text_form.h"

bool ErrorsSuppressed = false;
bool ErrorPending = false;
ExceptionState ExceptionInFlight;

namespace {

constexpr char RUNTIME_ERROR_CLASS[] = "WZZVLException";

RValue UnhandledHandler = RValue::Unset(); // what the game wants to be called for errors that nothing caught

bool IsRuntimeError(const RValue& value) {
    return RValue_GetKind(value) == VALUE_OBJECT && value.object && value.object->className &&
           std::string_view(value.object->className) == RUNTIME_ERROR_CLASS;
}

std::string MemberText(const RValue& value, const char* member) {
    const bool hasMember =
        RValue_GetKind(value) == VALUE_OBJECT && value.object && value.object->HasVar(member);
    return hasMember ? RValue_GetText(value.object->GetVarByName(member)) : "";
}

} // namespace

void Error_Raise(const char* format, ...) {
    if (ErrorsSuppressed) {
        ErrorPending = true;
        return;
    }
    char text[1024];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    Error_ReportFatal(text);
}

// --- the native exception ----------------------------------------------------------------------------------

WZZVLException::WZZVLException(const RValue& thrown) : message(MemberText(thrown, "message")) {
    RValue_CopyConstruct(value, thrown);
    if (message.empty()) message = RValue_KindName(value);
}

WZZVLException::WZZVLException(const WZZVLException& other) : message(other.message) {
    RValue_CopyConstruct(value, other.value);
}

WZZVLException::~WZZVLException() { RValue_Free(value); }

void WZZVLException_Create(RValue& out, const char* message, const char* longMessage, const char* script,
                           int line, const std::vector<std::string>& innermostFirst) {
    JS_NewPlainObject(out);
    WZObjectBase* exception = out.object;
    ScopedValue prototype;
    JS_NewPlainObject(prototype);
    prototype.object->className = "[[WZZVLException]]";
    prototype.object->AddObject("toString", JS_NewFunctionObject(Struct_ToString, 0, false), PROPERTY_HIDDEN);
    exception->className = RUNTIME_ERROR_CLASS;
    exception->SetPrototype(prototype.object);

    exception->AddString("message", message, 0);
    exception->AddString("longMessage", longMessage, 0);
    exception->AddString("script", script, 0);
    exception->AddInt("line", line, 0);
    ScopedValue stackTrace = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    for (const std::string& frame : innermostFirst)
        stackTrace.array->Push(ScopedValue(frame.c_str()));
    exception->Add("stacktrace", stackTrace, 0);
}

void Error_Reset() {
    Exception_Forget();
    UnhandledHandler = RValue::Unset();
    ErrorPending = false;
    ErrorAborting = false;
    ErrorOccurred = false;
    ErrorLast.clear();
    BreakOnError = false;
    BadReferencesIgnored = false;
}

// --- throwing ----------------------------------------------------------------------------------------------

void Exception_RethrowIntoVM(const RValue& value) {
    RValue_Assign(ExceptionInFlight.value, value);
    ExceptionInFlight.thrown = true;
    Exception_Unwind();
}

void Exception_Forget() {
    RValue_Release(ExceptionInFlight.value);
    ExceptionInFlight.thrown = false;
    ExceptionInFlight.resumeFrame = nullptr;
}

void Exception_Unwind() {
    if (VM_UnwindToHandler()) return;
    ExceptionInFlight.unwinding = false;
    const RValue& value = ExceptionInFlight.value;
    if (IsRuntimeError(value)) {
        const WZZVLException exception(value);
        Exception_Forget();
        throw exception;
    }
    ScopedValue text;
    if (JS_ToString(text, value) != JS_DONE) {
        // Nobody can be told in the game's own terms, and the routine that threw it goes on.
        DebugConsole.Output("%s\n", MemberText(value, "message").c_str());
        return;
    }
    const bool hasCallstack = RValue_GetKind(value) == VALUE_OBJECT && value.object->HasVar("callstack");
    if (hasCallstack)
        Error_Raise("Unable to find a handler for exception %s\n%s\n", RValue_GetText(text),
                    MemberText(value, "callstack").c_str());
    else
        Error_Raise("Unable to find a handler for exception %s\n", RValue_GetText(text));
}

void JS_NewErrorObject(const char* name, WZObjectBase* prototype, RValue& out, int argc, RValue* args) {
    JS_NewPlainObject(out);
    WZObjectBase* error = out.object;
    error->className = "Error";
    error->SetPrototype(prototype);
    ScopedValue message("");
    if (argc > 0) {
        RValue_Release(message);
        JS_ToString(message, args[0]);
    }
    error->AddString("message", RValue_GetText(message), 0);
    error->AddString("name", name, 0);
    error->AddString("callstack", "", 0);

    ScopedValue prototypeOfErrors;
    JS_NewPlainObject(prototypeOfErrors);
    prototypeOfErrors.object->AddObject("constructor", error, PROPERTY_HIDDEN);
    RValue& variable = error->GetOrAddVar(0);
    variable = prototypeOfErrors;
    variable.flags = PROPERTY_HIDDEN;
    GC_WriteBarrier(error, variable.object);
}

void Exception_ThrowReferenceError(const char* message) {
    ScopedValue text(message);
    ScopedValue error;
    JS_NewErrorObject("ReferenceError", nullptr, error, 1, &text);
    Exception_RethrowIntoVM(error);
    if (ExceptionInFlight.unwinding) VM_LeaveEngineCode();
}

// --- what nothing caught -----------------------------------------------------------------------------------

namespace {

void InstallHandler(const RValue& handler) {
    if (RValue_GetKind(UnhandledHandler) == VALUE_OBJECT) GCObjectContainer_Remove(UnhandledHandler.object);
    UnhandledHandler = handler;
    if (RValue_GetKind(UnhandledHandler) == VALUE_OBJECT) GCObjectContainer_Add(UnhandledHandler.object);
}

// A handler that gives no number has failed to say that the game ended well.
int RunHandler(const RValue& handler, const RValue& exception) {
    ScopedValue argument = ScopedValue::CopyOf(exception);
    ScopedValue result;
    RValue* args = &argument;
    Script_CallMethod(GlobalObject, GlobalObject, result, 1, handler, &args);
    ErrorSuppression quiet;
    return RValue_GetKind(result) == VALUE_UNDEFINED ? 1 : RValue_ToInt32(result);
}

std::string DescribeUncaught(const RValue& value) {
    std::string report;
    if (!IsRuntimeError(value)) {
        ErrorSuppression quiet;
        RValue_AppendAsText(report, value);
        return report + "\n";
    }
    const std::string rule = std::string(92, '#') + "\n";
    report = rule + MemberText(value, "longMessage") + rule;
    const RValue& frames = value.object->GetVarByName("stacktrace");
    for (int index = 0; RValue* frame = RValue_GetArrayElementPtr(frames, index); ++index)
        report.append(RValue_GetText(*frame)).append("\n");
    return report;
}

} // namespace

int Exception_Report(const RValue& value) {
    const RValue handler = UnhandledHandler;
    UnhandledHandler = RValue::Unset(); // an error of its own must not come back to it
    if (RValue_GetMethod(handler)) {
        try {
            const int exitCode = RunHandler(handler, value);
            Error_SaveFiles(); // the handler may have saved more
            return exitCode;
        } catch (const WZZVLException& failure) {
            return Exception_Report(failure.Value());
        }
    }
    Error_SaveFiles(); // the player may end the program while it shows the error
    Error_Show(DescribeUncaught(value).c_str(), true);
    return 1;
}

bool UncaughtPassesOn = false;

void Exception_ReportUncaught(const RValue& value) {
    if (UncaughtPassesOn) throw; // its callers have just caught it
    Host_Exit(Exception_Report(value));
}

// exception_unhandled_handler(function): the game's last word on errors. Answers the function before it.
void Exception_SetUnhandledHandler(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    RValue handler = args[0];
    const uint32_t kind = RValue_GetKind(handler);
    if (RValue_IsNumeric(handler)) {
        if (!Function_BindId(handler)) return;
    } else if (kind != VALUE_UNDEFINED && !RValue_GetMethod(handler)) {
        Error_Raise("argument needs to be callable");
        return;
    }
    if (RValue_GetKind(UnhandledHandler) != VALUE_UNSET) result = UnhandledHandler;
    InstallHandler(handler);
}
