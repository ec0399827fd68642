// Messages, questions, prompts and the choice of files, as game code asks for them.
#include <cstdlib>

#include "core/consoles.h"
#include "core/text/text_encodings.h"
#include "debug/debugger.h"
#include "input/input_state.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "system/builtin_tables.h"
#include "system/dialogs/dialogs.h"
#include "system/upcalls.h"
#include "value/text/any_text.h"

namespace {

// While the game stands still.
struct ModalScope {
    ModalScope() { Debug_StartThread(); }
    ~ModalScope() {
        Debug_StopThread();
        Run_ClearInput();
    }
};

// As the player is to read it. What he may change comes back to the game, and stays as it is.
std::string Readable(std::string text) {
    Str_LengthChars(text.data());
    return text.c_str(); // it may have become shorter
}

// --- modal ---

void ShowMessage(const AnyText& text) {
    Debug_PostEvent(DEBUG_EVENT_USER, "Show modal dialog");
    const ModalScope scope;
    Runner_ShowMessage(Readable(text).c_str());
}

bool ShowQuestion(const AnyText& text) {
    Debug_PostEvent(DEBUG_EVENT_USER, "Show modal dialog");
    const ModalScope scope;
    return Question_Show(Readable(text));
}

std::optional<std::string> Prompt(const RValue* args) {
    const std::string prompt = Readable(Arg_GetString(args, 0)), initial = AnyText::FromArgument(args, 1);
    const ModalScope scope;
    return InputQuery_Show(prompt, initial);
}
void GetInteger(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (const auto entry = Prompt(args)) result = RValue::Real(std::atof(entry->c_str()));
}
void GetString(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::String(Prompt(args).value_or("").c_str());
}

template<std::string (*Choose)(const FileDialog&)>
std::string GetFileIn(std::string_view filter, std::string_view name, std::string_view folder,
                      std::string_view title) {
    const ModalScope scope;
    return Choose({filter.data(), name.data(), folder.data(), title.data()});
}
template<auto Choose> std::string GetFile(std::string_view filter, std::string_view name) {
    return GetFileIn<Choose>(filter, name, "", "");
}

// The error may leave as an exception, so the debugger is told first.
void ShowError(std::string_view text) {
    Debug_PostEvent(DEBUG_EVENT_USER, "Show error");
    Error_Raise("%s", text.data());
}

void ShowInfo() {
    DebugConsole.Output("show_info(str) not supported\n");
    IO_Clear();
}
double LoadInfo() {
    DebugConsole.Output("load_info(str) not supported\n");
    return 0;
}

// --- asynchronous ---

template<DialogKind Kind> int ShowAsync(const AnyText& text) {
    const int id = DialogAsync_Start(Kind, Readable(text));
    IO_Clear();
    return id;
}
int PromptAsync(std::string_view prompt, const AnyText& initial) {
    return DialogAsync_Start(DialogKind::input, Readable(prompt.data()), initial);
}
int LoginAsync(std::string_view userName, std::string_view password) {
    return DialogAsync_Start(DialogKind::login, userName.data(), password.data());
}

constexpr BuiltinRow ROWS[] = {
    {"show_message", PlainRoutine<ShowMessage>, 1},
    {"show_question", PlainRoutine<ShowQuestion>, 1},
    {"get_integer", GetInteger, 2},
    {"get_string", GetString, 2},
    {"get_open_filename", PlainRoutine<GetFile<FileDialog_Open>>, 2},
    {"get_save_filename", PlainRoutine<GetFile<FileDialog_Save>>, 2},
    {"get_open_filename_ext", PlainRoutine<GetFileIn<FileDialog_Open>>, 4},
    {"get_save_filename_ext", PlainRoutine<GetFileIn<FileDialog_Save>>, 4},
    {"show_error", PlainRoutine<ShowError>, 2},
    {"show_info", PlainRoutine<ShowInfo>, 0},
    {"load_info", PlainRoutine<LoadInfo>, 1},
    {"show_message_async", PlainRoutine<ShowAsync<DialogKind::message>>, 1},
    {"show_question_async", PlainRoutine<ShowAsync<DialogKind::question>>, 1},
    {"get_integer_async", PlainRoutine<PromptAsync>, 2},
    {"get_string_async", PlainRoutine<PromptAsync>, 2},
    {"get_login_async", PlainRoutine<LoginAsync>, 2},
};

} // namespace

BuiltinTable Dialog_Builtins() { return ROWS; }
