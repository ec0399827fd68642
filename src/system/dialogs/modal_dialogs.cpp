#include "system/dialogs/dialogs.h"

#include <sstream>

#include "core/consoles.h"
#include "core/text/text_encodings.h"
#include "files/disk_paths.h"
#include "files/load_save.h"
#include "files/sandbox.h"
#include "graphics/window/window_services.h"
#include "host/desktop/dialogs.h"
#include "network/buffer_requests.h"

namespace {

bool AsksYes(const std::string& text) {
    BufferAsync_WriteSaves(); // a request to end the program cannot wait for the answer
    return Host_ShowMessage({.caption = Window_GetCaption(), .text = text, .buttons = {"Yes", "No"}}) == 0;
}

} // namespace

bool Question_Show(const std::string& text) {
    const bool yes = AsksYes(text);
    DebugConsole.Output(yes ? "Finished dialog - IDOK\n" : "Finished dialog - IDCANCEL\n");
    return yes;
}

std::string Dialog_FitEntry(const std::string& text) {
    constexpr int MOST_CHARACTERS = 4097, MOST_BYTES = 8193;
    const char *end = text.c_str(), *next = end;
    for (int count = 0; count < MOST_CHARACTERS && *next; ++count) {
        UTF8_Decode(next);
        if (next - text.c_str() > MOST_BYTES) break;
        end = next;
    }
    return {text.c_str(), end};
}

std::optional<std::string> InputQuery_Show(const std::string& prompt, const std::string& initial) {
    const HostAnswer answer =
        Host_Ask({HostQuestionKind::text, Window_GetCaption(), prompt, Dialog_FitEntry(initial)});
    return answer.accepted ? std::optional(Dialog_FitEntry(answer.text)) : std::nullopt;
}

// --- files -------------------------------------------------------------------------------------------------

namespace {

std::vector<HostFileFilter> ReadFilters(const std::string& text) {
    std::vector<HostFileFilter> filters;
    std::istringstream pieces(text);
    for (HostFileFilter filter;
         std::getline(pieces, filter.description, '|') && std::getline(pieces, filter.patterns, '|');) {
        if (filter.patterns == "*.*") filter.patterns = "*"; // here files without an ending are common
        filters.push_back(filter);
    }
    return filters;
}

// Of the first pattern, with its dot. Empty where that allows many.
std::string DefaultExtension(const std::string& filter) {
    const size_t dot = filter.find('.', filter.find('|'));
    if (dot == filter.npos) return "";
    const std::string extension = filter.substr(dot, filter.find_first_of("|;", dot) - dot);
    return extension.find_first_of("*?/\\") == extension.npos ? extension : "";
}

std::string ChooseFile(HostQuestionKind kind, const FileDialog& dialog) {
    const HostAnswer answer = Host_Ask({.kind = kind,
                                        .caption = dialog.title.empty() ? Window_GetCaption() : dialog.title,
                                        .initial = dialog.name,
                                        .folder = dialog.folder,
                                        .filters = ReadFilters(dialog.filter)});
    return answer.accepted ? answer.text : "";
}

} // namespace

std::string FileDialog_Open(const FileDialog& dialog) {
    const std::string path = ChooseFile(HostQuestionKind::openFile, dialog);
    if (!path.empty()) PathList_Add(ReadGrants, path, false);
    return path;
}

std::string FileDialog_Save(const FileDialog& dialog) {
    const std::string typed = ChooseFile(HostQuestionKind::saveFile, dialog);
    if (typed.empty()) return "";
    const bool hasExtension = Path_GetFileName(typed).find('.') != typed.npos;
    const std::string path = hasExtension ? typed : typed + DefaultExtension(dialog.filter);
    // The dialog has only warned of the name as it was typed.
    if (path != typed && LoadSave_CanOpen(path) &&
        !AsksYes(path + " already exists. Do you want to replace it?"))
        return "";
    PathList_Add(WriteGrants, path, false);
    return path;
}
