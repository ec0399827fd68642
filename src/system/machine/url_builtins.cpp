// How game code shows the player a web page, or one of its own files, outside the game.
#include <algorithm>

#include "core/consoles.h"
#include "core/text/text_encodings.h"
#include "files/load_save.h"
#include "host/desktop/opener.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "system/builtin_tables.h"

namespace {

// Games join addresses as carelessly as paths. Only behind a colon may two slashes stay.
std::string TidySlashes(std::string_view url) {
    std::string tidy;
    for (char character : url) {
        const bool isSlash = character == '/' || character == '\\';
        if (!isSlash || !tidy.ends_with('/') || tidy.ends_with(":/")) tidy += isSlash ? '/' : character;
    }
    return tidy;
}

int OpenURL(const std::string& url) {
    if (Host_OpenUrl(url)) return 0;
    DebugConsole.Output("OpenURL: ShellExecute failed.\n");
    return 1;
}

// A file is reached by its name alone, which keeps it in the sandbox.
void Open(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(0);
    if (argc != 1) return Error_Raise("Illegal argument count");
    if (RValue_GetKind(args[0]) != VALUE_STRING) return Error_Raise("Illegal argument type");
    const std::string text = RValue_GetText(args[0]);
    if (const size_t colon = text.find(':'); colon == text.npos || colon == 1) {
        const std::string path = LoadSave_FindFile(text.c_str());
        if (path.empty())
            return Error_Raise("Protocol missing from URL. Should start with http, https, mailto etc or "
                               "reference a saved or included file.");
        result = RValue::Real(OpenURL(Host_FileUrl(path)));
    } else if (text[0] == '/' || text[0] == '\\' || text[0] == '.' ||
               UTF8_CompareNoCase(text.substr(0, colon).c_str(), "file") == 0) { // the opener takes paths too
        Error_Raise("file URI protocol not support.");
    } else {
        result = RValue::Real(OpenURL(TidySlashes(text)));
    }
}

// The further arguments choose a browser's window, where the game runs in one.
void OpenWithOptions(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    Open(result, self, other, std::min(argc, 1), args);
}

std::string_view GetDomain() { return "localhost"; }

constexpr BuiltinRow ROWS[] = {
    {"url_open", Open, 1},
    {"Wuzu_OpenURL", Open, 1},
    {"url_open_ext", OpenWithOptions, 2},
    {"Wuzu_OpenURL_ext", OpenWithOptions, 2},
    {"url_open_full", OpenWithOptions, 3},
    {"Wuzu_OpenURL_full", OpenWithOptions, 3},
    {"url_get_domain", PlainRoutine<GetDomain>, 1},
};

} // namespace

BuiltinTable Url_Builtins() { return ROWS; }
