#include "script/scripts.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/byte_reader.h"
#include "core/consoles.h"
#include "core/scoped_change.h"
#include "script/argument_block.h"
#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/game_code.h"
#include "script/methods.h"
#include "script/reports/running_part.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "value/scoped_value.h"

std::vector<std::unique_ptr<CScript>> script_detail::Scripts;
using script_detail::Scripts;

namespace {

constexpr char SCRIPT_PREFIX[] = "zvl_Script_";

// The last script of each name. Loading asks for every function that the game calls.
std::unordered_map<std::string_view, int> IndexByName;
// Run once. They stay, since the functions that they declare may be called later.
std::vector<std::unique_ptr<CCode>> GlobalInitCode, GameEndCode;

void RunForTheGame(std::vector<std::unique_ptr<CCode>>& kept, int32_t codeIndex) {
    const RunningPart part("a global script");
    kept.push_back(std::make_unique<CCode>(codeIndex));
    ScopedValue result;
    Code_RunChecked(GlobalObject, GlobalObject, kept.back().get(), result);
}

void ForgetScripts() {
    IndexByName.clear();
    Scripts.clear();
}

int IndexOf(int script) { return script >= FIRST_SCRIPT_ID ? script - FIRST_SCRIPT_ID : script; }

} // namespace

CScript::CScript(const char* name) : name(name ? name : "") {}
CScript::~CScript() = default;

bool CScript::Prepare() {
    if (Game_IsCompiled()) {
        const uint32_t entry = codeIndex & ~CODE_CONSTRUCTOR;
        if (entry >= static_cast<uint32_t>(LinkRecord.codeEntryCount)) return false;
        compiled = &LinkRecord.events[entry];
        return true;
    }
    if (!GameCode.hasBytecode) return false;
    code = std::make_unique<CCode>(codeIndex);
    return true;
}

// --- the table ---------------------------------------------------------------------------------------------

void Script_Init() {
    if (!Scripts.empty())
        DebugConsole.Output("Script_Init called with Script_Main_number %d\n", Script_Count());
    ForgetScripts();
}

bool Script_Load(ByteReader chunk, const ByteReader& file) {
    ForgetScripts();
    Scripts.resize(chunk.ReadCount(4));
    for (std::unique_ptr<CScript>& script : Scripts) {
        const uint32_t offset = chunk.ReadUInt32();
        if (offset == 0) continue;
        ByteReader record = file;
        record.Seek(offset);
        const uint32_t nameOffset = record.ReadUInt32();
        script = std::make_unique<CScript>(nameOffset ? file.TextAt(nameOffset) : "");
        script->codeIndex = record.ReadUInt32();
        IndexByName[script->name] = static_cast<int>(&script - Scripts.data());
    }
    return true;
}

bool Script_Prepare() {
    Method_PreparePrototype();
    for (const std::unique_ptr<CScript>& script : Scripts) {
        if (script && !script->Prepare()) {
            Error_Raise("COMPILATION ERROR in Script: %s\n%s", script->name.c_str(), "");
            return false;
        }
    }
    Debug_WaitForConnection();
    for (int32_t codeIndex : GameCode.globalScripts) {
        if (Run_IsEnding()) break;
        RunForTheGame(GlobalInitCode, codeIndex);
    }
    return true;
}

void Script_RunGameEndCode() {
    for (int32_t codeIndex : std::exchange(GameCode.gameEndScripts, {}))
        RunForTheGame(GameEndCode, codeIndex);
}

void Script_Free() {
    DebugConsole.Output("Script_Free called with %d and global %d\n", Script_Count(),
                        static_cast<int>(GlobalInitCode.size()));
    ForgetScripts();
    GlobalInitCode.clear();
    GameEndCode.clear();
}

bool Script_Exists(int script) { return Script_Get(IndexOf(script)) != nullptr; }

int Script_FindIndex(const char* storedName) {
    const auto found = IndexByName.find(storedName);
    return found != IndexByName.end() ? found->second : -1;
}

int Script_FindByName(const char* name) {
    const std::string storedName = std::string(SCRIPT_PREFIX) + name;
    const int index = std::max(Script_FindIndex(storedName.c_str()), Script_FindIndex(name));
    return index >= 0 ? FIRST_SCRIPT_ID + index : -1;
}

CScript* Script_FindByCompiledFunction(CompiledRoutine routine) {
    for (const std::unique_ptr<CScript>& script : Scripts)
        if (script && script->compiled &&
            reinterpret_cast<CompiledRoutine>(script->compiled->function) == routine)
            return script.get();
    return nullptr;
}

CScript* Script_FindByCodeIndex(int codeIndex) {
    for (const std::unique_ptr<CScript>& script : Scripts)
        if (script && script->code && script->code->index == codeIndex) return script.get();
    return nullptr;
}

const char* Script_BareName(const char* storedName) {
    const size_t prefix = sizeof SCRIPT_PREFIX - 1;
    return std::strncmp(storedName, SCRIPT_PREFIX, prefix) == 0 ? storedName + prefix : storedName;
}

const char* Script_GetName(int script) {
    const CScript* found = Script_Get(IndexOf(script));
    return found ? Script_BareName(found->name.c_str()) : "<undefined>";
}

// --- performing --------------------------------------------------------------------------------------------

bool Script_Perform(int scriptOrId, WZObjectBase* self, WZObjectBase* other, int argc, RValue& result,
                    ArgumentList& arguments) {
    const CScript* script = Script_Get(IndexOf(scriptOrId));
    if (!script) return false;
    const ScopedChange area(VM_ArgumentArea, arguments.values);
    const ScopedChange count(VM_ArgumentCount, argc);
    if (script->compiled) {
        ArgumentPointers pointers(argc, arguments.values);
        auto routine = reinterpret_cast<CompiledRoutine>(script->compiled->function);
        routine(Object_AsCaller(self), Object_AsCaller(other), result, argc, pointers.Values());
        return true;
    }
    const bool hasCode = script->code && script->code->buffer && script->code->buffer->size > 0;
    if (!hasCode) return true;
    Code_RunChecked(self, other, script->code.get(), result);
    for (int index = 0; index < arguments.count; ++index)
        RValue_Release(arguments.values[index]);
    return true;
}
