#include "system/extensions/library_calls.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <sstream>
#include <type_traits>
#include <vector>

#include "core/consoles.h"
#include "data/structures/ds_maps.h"
#include "files/disk_paths.h"
#include "files/load_save.h"
#include "host/os/libraries.h"
#include "network/async_events.h"
#include "script/builtin_row.h"
#include "value/arguments.h"

bool LibraryCallsSkipped = false;

// --- libraries ---------------------------------------------------------------------------------------------

namespace {

// By path. Never destroyed: a library's threads may go on while the process ends.
std::map<std::string, HostLibrary>& Libraries = *new std::map<std::string, HostLibrary>;

// A name that is no file of the game is left to the system's own search.
std::string Resolve(const std::string& name) {
    const std::string path = LoadSave_FindFile(name.c_str());
    return path.empty() ? name : path;
}

// The same library, as the tools that build for several processors name it, or as this system does. Only the
// game's own files: the system has libraries of many names.
bool OpenUnderOtherName(HostLibrary& library, const std::string& name, std::string& problem) {
    constexpr std::pair<const char*, const char*> FORMS[] = {
        {"lib", ".dll"},    {"", "_x64.dll"},      {"lib", "_x64.dll"}, {"", "_arm.dll"}, {"lib", "_arm.dll"},
        {"", "_arm64.dll"}, {"lib", "_arm64.dll"}, {"", ".so"},         {"lib", ".so"}};
    const std::string file = Path_GetFileName(name), folder = name.substr(0, name.size() - file.size());
    const size_t dot = file.find('.');
    return dot != file.npos && std::ranges::any_of(FORMS, [&](const auto& form) {
               const std::string path =
                   LoadSave_FindFile((folder + form.first + file.substr(0, dot) + form.second).c_str());
               std::string reason;
               if (path.empty() || library.Open(path, reason)) return !path.empty();
               problem += "; " + reason; // one of them is the file that was meant
               return false;
           });
}

} // namespace

const HostLibrary* DLL_Load(const char* name) {
    constexpr size_t LONGEST_PATH = 1023;
    const std::string path = Resolve(name);
    const auto [entry, isNew] = Libraries.try_emplace(path);
    HostLibrary& library = entry->second;
    std::string problem = "that is no name of a library"; // the empty one would open this program itself
    const bool isName = !path.empty() && path.size() <= LONGEST_PATH;
    if (!isNew || (isName && (library.Open(path, problem) || OpenUnderOtherName(library, name, problem))))
        return &library;
    Libraries.erase(entry);
    constexpr int NOT_FOUND = 126, BAD_FORMAT = 193; // the codes that makers of extensions know
    OutputConsole.Output("LoadLibraryW %s failed with error code %d\n", path.c_str(),
                         LoadSave_CanOpen(path) ? BAD_FORMAT : NOT_FOUND);
    DebugConsole.Output("The system says: %s\n", problem.c_str());
    return nullptr;
}

// --- functions ---------------------------------------------------------------------------------------------

namespace {

struct Export {
    void* address = nullptr; // null also once the library is freed
    bool takesValues = false;
};

struct LibraryFunction {
    std::string path, symbol;
    Export found;
    LibrarySignature signature;
};
std::vector<LibraryFunction> Functions;

// By its plain name, with the size of its arguments, or as C++ names a function with a built-in's parameters.
Export FindExport(const HostLibrary& library, const std::string& name, int argumentBytes) {
    for (const std::string& plain : {name, "_" + name + "@" + std::to_string(argumentBytes)})
        if (void* address = library.Find(plain.c_str())) return {address, false};
    const std::string decorated = "_Z" + std::to_string(name.size()) + name + "R6RValueP9CInstanceS2_iPS_";
    return {library.Find(decorated.c_str()), true};
}

bool CanBeCalled(const char* symbol, const LibrarySignature& signature) {
    if (signature.argumentCount > DLL_MOST_ARGUMENTS)
        DebugConsole.Output(
            "ERROR :: DLL_Define :: function %s has too many parameters (limit 16) - has %d\n", symbol,
            signature.argumentCount);
    else if (signature.argumentCount > DLL_MOST_MIXED_ARGUMENTS && signature.argumentIsText.any())
        DebugConsole.Output(
            "ERROR :: DLL_Define :: function %s has more than 4 parameters and they are not all numbers\n",
            symbol);
    else
        return true;
    return false;
}

// Older libraries get no interface record, only what it takes to post an event.
void HandOverCallbacks(void* address) {
    using Register = void (*)(decltype(&AsyncEvent_Post), decltype(&DsMap_CreateFromArguments),
                              decltype(&DsMap_AddReal), decltype(&DsMap_AddString));
    reinterpret_cast<Register>(address)(AsyncEvent_Post, DsMap_CreateFromArguments, DsMap_AddReal,
                                        DsMap_AddString);
}

} // namespace

int DLL_Define(const char* name, const char* symbol, const LibrarySignature& signature) {
    const HostLibrary* library = CanBeCalled(symbol, signature) ? DLL_Load(name) : nullptr;
    if (!library) return -1;
    const int argumentBytes =
        8 * std::max(signature.argumentCount, 0) - 4 * int(signature.argumentIsText.count());
    const LibraryFunction function = {Resolve(name), symbol, FindExport(*library, symbol, argumentBytes),
                                      signature};
    if (!function.found.address) return -1;
    const auto index =
        std::ranges::find_if(Functions,
                             [&](const LibraryFunction& known) {
                                 return known.path == function.path && known.symbol == function.symbol;
                             }) -
        Functions.begin();
    if (index == std::ssize(Functions)) Functions.emplace_back();
    Functions[index] = function;
    if (std::strstr(symbol, "RegisterCallbacks") && !function.found.takesValues)
        HandOverCallbacks(function.found.address);
    return int(index);
}

void DLL_Free(const char* name) {
    const std::string path = Resolve(name);
    for (LibraryFunction& function : Functions)
        if (function.path == path) function.found = {};
    Libraries.erase(path);
}

void DLL_ForgetFunctions() { Functions.clear(); }

// --- calls -------------------------------------------------------------------------------------------------

namespace {

double NumberIn(const RValue* args, int index) {
    return RValue_IsNumeric(args[index]) ? Arg_GetReal(args, index) : 0;
}

// A pointer passes for a text: that is how libraries get at the bytes of a buffer.
const char* TextIn(const RValue& value) {
    if (RValue_GetKind(value) == VALUE_PTR) return static_cast<const char*>(value.pointer);
    return RValue_GetKind(value) == VALUE_STRING && value.string ? value.string->Text() : nullptr;
}

// Takes one argument after the other, which makes the compiler write a call of every shape that is allowed.
template<class Answer, class... Taken>
Answer CallWith(void* address, const LibrarySignature& signature, const RValue* args, Taken... taken) {
    constexpr int NEXT = sizeof...(Taken);
    constexpr bool MAY_MIX = NEXT < DLL_MOST_MIXED_ARGUMENTS;
    if constexpr (MAY_MIX)
        if (signature.argumentIsText[NEXT])
            return CallWith<Answer>(address, signature, args, taken..., TextIn(args[NEXT]));
    if constexpr (MAY_MIX || (NEXT < DLL_MOST_ARGUMENTS && (std::is_same_v<Taken, double> && ...)))
        if (NEXT < signature.argumentCount)
            return CallWith<Answer>(address, signature, args, taken..., NumberIn(args, NEXT));
    return reinterpret_cast<Answer (*)(Taken...)>(address)(taken...);
}

} // namespace

void DLL_Call(CInstance* self, CInstance* other, int index, int argc, RValue* args, RValue& result) {
    RValue_Assign(result, RValue::Real(0));
    if (index < 0 || index >= std::ssize(Functions) || !Functions[index].found.address) return;
    const auto [address, takesValues] = Functions[index].found;
    if (takesValues) return reinterpret_cast<BuiltinRoutine>(address)(result, self, other, argc, args);
    const LibrarySignature signature = Functions[index].signature;
    if (argc != signature.argumentCount || LibraryCallsSkipped) return;
    result = signature.resultIsText ? RValue::String(CallWith<const char*>(address, signature, args))
                                    : RValue::Real(CallWith<double>(address, signature, args));
}

void Extension_PreGraphicsInit(const std::string& libraries, const char* symbol, const char* argument) {
    std::istringstream names(libraries);
    for (std::string name; std::getline(names, name, '|');) {
        if (name.empty() || LoadSave_FindFile(name.c_str()).empty()) continue;
        const HostLibrary* library = DLL_Load(name.c_str());
        const Export found = library ? FindExport(*library, symbol, 4) : Export();
        if (found.address && !found.takesValues)
            reinterpret_cast<void (*)(const char*)>(found.address)(argument);
        return;
    }
    DebugConsole.Output("Failed to initialized extension, tried files: %s.\n", libraries.c_str());
}
