// Parts of file names, and the environment.
#include <string>
#include <string_view>

#include "files/builtin_tables.h"
#include "files/disk_paths.h"
#include "files/load_save.h"
#include "host/os/process.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"

namespace {

using Text = std::string_view; // ends in a zero byte

// A text that must have been given.
struct GivenPath : Text {
    static GivenPath FromArgument(const RValue* args, int index) {
        const RValue& value = args[index];
        const uint32_t kind = RValue_GetKind(value);
        if (kind != VALUE_UNDEFINED && !(kind == VALUE_STRING && !value.string))
            return {Arg_GetString(args, index)};
        Error_Raise("null string passed to %s", Function_CurrentName());
        return {""};
    }
};

// Of a name alone: the folder in which the file stands, if there is one.
std::string FolderOf(Text path, bool withSeparator) {
    std::string folder = Path_GetDirectory(path, withSeparator);
    return folder.empty() ? Path_GetDirectory(LoadSave_FindFile(path.data()), withSeparator) : folder;
}
std::string FolderWithSeparator(const GivenPath& path) { return FolderOf(path, true); }
std::string Folder(const GivenPath& path) { return FolderOf(path, false); }

std::string ChangeExtension(Text path, Text extension) {
    const size_t dot = Path_FindExtension(path);
    std::string name(path.substr(0, dot));
    if (dot == path.npos && !extension.empty() && extension[0] != '.') name += '.';
    return name.append(extension);
}

std::string GetEnvironment(Text name) { return Host_GetEnvironment(name.data()).value_or(""); }

constexpr BuiltinRow TABLE[] = {
    {"filename_name", PlainRoutine<Path_GetFileName>, 1},
    {"filename_path", PlainRoutine<FolderWithSeparator>, 1},
    {"filename_dir", PlainRoutine<Folder>, 1},
    {"filename_drive", PlainRoutine<Path_GetDrive>, 1},
    {"filename_ext", PlainRoutine<Path_GetExtension>, 1},
    {"filename_change_ext", PlainRoutine<ChangeExtension>, 2},
    {"environment_get_variable", PlainRoutine<GetEnvironment>, 1},
};

} // namespace

BuiltinTable FileName_Builtins() { return TABLE; }
