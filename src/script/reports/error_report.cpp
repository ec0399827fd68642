#include "script/reports/error_report.h"

#include <cctype>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <utility>

#include "core/consoles.h"
#include "core/start_value.h"
#include "host/os/process.h"
#include "script/errors.h"
#include "script/reports/event_names.h"
#include "script/upcalls.h"
#include "script/variables.h"

bool ErrorOccurred = false;
std::string ErrorLast;
bool ErrorAborting = false;
bool ErrorDialogsEnabled = true;
bool GameOptions_AbortOnError = false;
const StartValue OptionsAtStart(GameOptions_AbortOnError);
bool BreakOnError = false;

namespace {

bool FilesAreSaved = false;
const StartValue SavedAtStart(FilesAreSaved);

constexpr size_t LONGEST_REPORT = 32767;

// The event types that are no events: what else can be going on when an error strikes.
enum { ROOM_CREATION_CODE = -2, SHADER_COMPILATION = -1, TIMELINE_MOMENT = 100000 };

// Compiled events end in their number: zvl_Object_obj_player_Step_0.
int TrailingNumber(const std::string& name) {
    size_t start = name.size();
    while (start > 0 && std::isdigit(static_cast<unsigned char>(name[start - 1])))
        --start;
    return std::atoi(name.c_str() + start);
}

std::string ReportHead(const RunningEvent& event, int action, const std::string& message) {
    switch (event.type) {
    case ROOM_CREATION_CODE:
        return "FATAL ERROR in Room Creation Code for room " + event.subject + "\n\n\n" + message + "\n";
    case SHADER_COMPILATION:
        return std::string("FATAL ERROR in ") + (event.fragmentShader ? "Fragment" : "Vertex") +
               " Shader compilation\n\nShaderName: " + event.subject + "\n\n\n" + message + "\n";
    case TIMELINE_MOMENT:
        return "ERROR in\naction number " + std::to_string(action) + "\nat time step" +
               std::to_string(event.number) + "\nof time line " + event.subject + ":\n\n\n" + message;
    default:
        return "ERROR in\naction number " + std::to_string(action) + "\nof " +
               (event.part.empty() ? Event_GetName(event.type, event.number) : event.part) +
               (event.subject.empty() ? "" : "\nfor object " + event.subject) + ":\n\n\n" + message;
    }
}

// Where the error struck, from the interpreter's point of view or, in a compiled game, from the call stack.
struct ErrorPlace {
    std::string script = "unknown";
    int line = -1;
    std::string text; // the end of the report, empty for compiled code
};

ErrorPlace PlaceOfInterpretedCode(const RunningCode& running) {
    ErrorPlace place;
    place.line = running.line;
    const std::string name = running.script.empty() ? running.name : running.script;
    if (!name.empty()) place.script = name;
    if (running.code)
        place.text =
            " at " + name + " (line " + std::to_string(running.line) + ") - " + running.lineText + "\n";
    else
        place.text = "at " + name + "\n";
    place.text += running.callers;
    return place;
}

ErrorPlace PlaceOfCompiledCode() {
    for (const CompiledFrame* frame = Frame_Chain(); frame; frame = frame->next)
        if (frame->line >= 0) return {frame->name, frame->line, ""};
    return {};
}

} // namespace

void Error_ReportFatal(const char* message) {
    const std::string text = message ? message : "";
    RunningCode running;
    const bool interpreted = VM_DescribeRunningCode(running);
    const RunningEvent event = Run_DescribeEvent(running.self);
    int action = 1; // an event is one action
    if (running.script.starts_with("zvl_Object")) action = TrailingNumber(running.script);

    const ErrorPlace place = interpreted ? PlaceOfInterpretedCode(running) : PlaceOfCompiledCode();
    std::string report = ReportHead(event, action, text);
    if (interpreted) report += "\n" + place.text;
    if (!event.caller.empty()) report += " for an instance of " + event.caller + "\n";
    report.resize(std::min(report.size(), LONGEST_REPORT));

    RValue exception = {};
    WZZVLException_Create(exception, text.c_str(), report.c_str(), place.script.c_str(), place.line,
                          Frame_Texts());
    throw WZZVLException(exception);
}

void Error_SaveFiles() {
    if (std::exchange(FilesAreSaved, true)) return;
    try {
        Runner_SaveFiles();
    } catch (const std::exception& failure) { // memory has run out
        DebugConsole.Output("%s\n", failure.what());
    }
}

void Error_Show(const char* text, bool abort) {
    if (ErrorAborting) return;
    if (!Debug_IsEvaluating()) OutputConsole.Output("ERROR!!! :: %s\n", text); // the dialog may stay for long
    abort = abort || GameOptions_AbortOnError;
    if (ErrorDialogsEnabled && Host_DialogsAllowed()) {
        const bool chosen = Error_FormatDialogText(text, !abort);
        abort = abort || chosen;
    }
    Run_ClearInput();
    ErrorLast = text;
    ErrorOccurred = true;
    if (abort) {
        ErrorAborting = true;
        Run_EndAfterError();
    }
}

std::string Error_LayOutText(const char* text) {
    std::string result = "\r\n___________________________________________\r\n";
    for (const char* at = text; *at; ++at) {
        if (*at == '\t') {
            result += "       ";
        } else if (*at == '\n' || *at == '\r') {
            result += "\r\n";
            if (at[1] == '\n' || at[1] == '\r') ++at;
        } else {
            result += *at;
        }
    }
    return result;
}

bool Error_FormatDialogText(const char* text, bool allowIgnore) {
    ErrorFormRecord record{Error_LayOutText(text), allowIgnore};
    if (Debug_IsConnected()) {
        Debug_ShowError(record.text);
        return false;
    }
    return ErrorDialog_Show(record);
}
