#include "system/extensions/extension_packages.h"

#include <cstring>
#include <unordered_map>

#include "core/byte_reader.h"
#include "core/start_value.h"
#include "host/os/libraries.h"
#include "object/instances/engine_instances.h"
#include "object/record_allowance.h"
#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/scripts.h"
#include "script/upcalls.h"
#include "system/extensions/library_calls.h"
#include "system/extensions/runner_interface.h"
#include "value/random.h"
#include "value/scoped_value.h"

IniFile ExtensionOptions;
const StartValue OptionsAtStart(ExtensionOptions);

namespace {

struct CExtensionFunction {
    const char* name;
    int32_t id; // negative: game code cannot call it
    const char* symbol;
    LibrarySignature signature;
};

struct CExtensionFile {
    const char* name;
    const char* finaliser; // empty for none
    const char* initialiser;
    std::vector<CExtensionFunction> functions;

    bool IsScript() const {
        const char* ending = std::strrchr(name, '.');
        return ending && std::string_view(ending).starts_with(".zvl");
    }
};

struct CExtensionPackage {
    const char* name;
    std::vector<CExtensionFile> files;

    bool IsBuiltIn() const { return std::strcmp(name, "WuzuGames") == 0; } // the engine has its functions
    const CExtensionFunction* FindFunction(const char* wanted) const {
        for (const CExtensionFile& file : files)
            for (const CExtensionFunction& function : file.functions)
                if (std::strcmp(function.name, wanted) == 0) return &function;
        return nullptr;
    }
};

std::vector<CExtensionPackage> Packages;
std::unordered_map<int32_t, int> LibraryFunctions; // by id: what DLL_Define has answered

} // namespace

// --- the data file -----------------------------------------------------------------------------------------

namespace {

class PackageReader {
  public:
    explicit PackageReader(const ByteReader& file) : file(file), allowance(file) {}

    // A count and as many offsets, of which 0 leads to nothing.
    template<class Item> std::vector<Item> List(ByteReader& record, Item (PackageReader::*read)(ByteReader)) {
        std::vector<Item> items;
        if (ByteReader(record).ReadInt32() < 0) return items;
        for (int32_t left = allowance.ReadCount(record, sizeof(uint32_t)); left > 0; --left)
            if (const uint32_t offset = record.ReadUInt32()) items.push_back((this->*read)(file.At(offset)));
        return items;
    }

    CExtensionPackage Package(ByteReader record) {
        Random_Int(999); // a game's chance with a fixed seed counts on this draw, once made for a name
        const char* name = Text(record);
        record.Skip(2 * sizeof(uint32_t)); // texts for the tools
        return {name, List(record, &PackageReader::File)};
    }

  private:
    const char* Text(ByteReader& record) const {
        const uint32_t offset = record.ReadUInt32();
        return offset ? file.TextAt(offset) : "";
    }

    CExtensionFile File(ByteReader record) {
        CExtensionFile result = {Text(record), Text(record), Text(record)};
        record.Skip(sizeof(int32_t)); // its kind, which its name tells as well
        result.functions = List(record, &PackageReader::Function);
        return result;
    }

    CExtensionFunction Function(ByteReader record) {
        constexpr int32_t TEXT = 1;
        CExtensionFunction function = {Text(record), record.ReadInt32()};
        if (function.id > INT32_MAX - FIRST_EXTENSION_ID) record.Fail("a function's id is too large");
        record.Skip(sizeof(int32_t)); // a calling convention, of which this machine has only one
        LibrarySignature& signature = function.signature;
        signature.resultIsText = record.ReadInt32() == TEXT;
        function.symbol = Text(record);
        signature.argumentCount = record.ReadInt32();
        for (int argument = 0; argument < std::min(signature.argumentCount, DLL_MOST_ARGUMENTS); ++argument)
            signature.argumentIsText[argument] = record.ReadInt32() == TEXT;
        return function;
    }

    const ByteReader& file;
    RecordAllowance allowance;
};

} // namespace

bool Extension_Load(ByteReader chunk, const ByteReader& file) {
    Packages = PackageReader(file).List(chunk, &PackageReader::Package);
    return true;
}

void Extension_FreeAll() {
    Packages.clear();
    LibraryFunctions.clear();
    DLL_ForgetFunctions();
}

// --- binding and calling -----------------------------------------------------------------------------------

namespace {

// void WZExtensionInitialise(const WZRunnerInterface*, size_t), whatever it answers.
void HandOverInterface(const HostLibrary& library) {
    void* address = library.Find("_Z21WZExtensionInitialisePK17WZRunnerInterfacem");
    if (!address) return;
    const WZRunnerInterface record = RunnerInterface_Make();
    reinterpret_cast<void (*)(const WZRunnerInterface*, size_t)>(address)(&record, sizeof record);
}

void Bind(const CExtensionFile& file) {
    const HostLibrary* library = DLL_Load(file.name);
    for (const CExtensionFunction& function : file.functions)
        if (function.id >= 0)
            LibraryFunctions[function.id] =
                library ? DLL_Define(file.name, function.symbol, function.signature) : -1;
    if (library) HandOverInterface(*library);
}

} // namespace

bool Extension_Prepare() {
    for (const CExtensionPackage& package : Packages)
        for (const CExtensionFile& file : package.files)
            if (!package.IsBuiltIn() && !file.IsScript()) Bind(file);
    return true;
}

int Extension_FindFunctionId(const char* name) {
    for (const CExtensionPackage& package : Packages)
        if (const CExtensionFunction* function = package.FindFunction(name); function && function->id >= 0)
            return function->id;
    return -1;
}

void Extension_CallFunction(CInstance* self, CInstance* other, int id, int argc, RValue* args,
                            RValue& result) {
    if (const auto bound = LibraryFunctions.find(id); bound != LibraryFunctions.end())
        DLL_Call(self, other, bound->second, argc, args, result);
}

// --- start and end of a game -------------------------------------------------------------------------------

namespace {

// A script of the game, else a function of the package. False when there is neither.
bool RunByName(const CExtensionPackage& package, const char* name) {
    const EngineInstanceScope caller;
    ScopedValue result;
    if (const int script = Script_FindIndex(("zvl_Script_" + std::string(name)).c_str()); script >= 0) {
        ArgumentList none = {0, nullptr};
        return Script_Perform(script, caller.instance, caller.instance, 0, result, none);
    }
    const CExtensionFunction* function = package.FindFunction(name);
    if (function) Extension_CallFunction(caller.instance, caller.instance, function->id, 0, nullptr, result);
    return function != nullptr;
}

bool RunAll(const char* CExtensionFile::*which, const char* purpose) {
    for (const CExtensionPackage& package : Packages) {
        for (const CExtensionFile& file : package.files) {
            const char* name = file.*which;
            if (!*name || RunByName(package, name)) continue;
            Error_Raise("Could not locate %s function %s", purpose, name);
            return false;
        }
    }
    return true;
}

} // namespace

bool Extension_RunInitialisers() { return RunAll(&CExtensionFile::initialiser, "initialization"); }
bool Extension_RunFinalisers() { return RunAll(&CExtensionFile::finaliser, "finalization"); }
