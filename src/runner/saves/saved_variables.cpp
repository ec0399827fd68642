#include "runner/saves/saved_variables.h"

#include <set>
#include <stdexcept>

#include "room/live_room.h"
#include "script/scripts.h"
#include "script/variable_names.h"
#include "script/variables.h"

namespace {

constexpr size_t NUMBER = 4;

void WriteGlobal(SaveWriter& writer, int32_t id) {
    const RValue* cell = GlobalObject->FindVar(id);
    writer.Value(cell ? *cell : RValue::Unset());
}

void NoteUndeclared(const WZObjectBase& holder, std::set<int32_t>& ids) {
    if (!holder.Variables()) return;
    for (const VariableMap::Entry& variable : *holder.Variables())
        if (!Code_Variable_IsDeclared(variable.key)) ids.insert(variable.key);
}

[[noreturn]] void RefuseOtherVersion() { throw std::runtime_error("Save game format has changed"); }

void ReadDeclaredNames(SaveReader& reader, SavedVariables& saved) {
    if (!reader.Has(SaveLayout::resumed)) return;
    for (int32_t slot = 0; slot < Code_Variable_CountDeclared(); ++slot) {
        const int32_t id = FIRST_NAMED_VARIABLE + slot;
        std::string name;
        reader(name);
        if (name == Code_Variable_GetName(id)) continue;
        if (!Code_Variable_IsDeclared(Code_Variable_Lookup(name.c_str()))) RefuseOtherVersion();
        saved.names.emplace(id, std::move(name));
    }
}

// Game code cannot list what the engine keeps among the globals.
bool IsEnginesOwn(const RValue& cell) {
    return cell.kind == VALUE_OBJECT && cell.object && !(cell.flags & PROPERTY_ENUMERABLE) &&
           (cell.object == ObjectContainer || RValue_GetMethod(cell));
}

// Of a struct or a function that the save has lost. The game's functions are globals too: one that has not
// run yet in this run is made when it is first called, as long as nothing stands in its place.
bool StaysAsItIs(const RValue* cell, int32_t id) {
    if (cell && cell->kind != VALUE_UNSET) return cell->kind == VALUE_OBJECT;
    return Script_FindByName(Code_Variable_GetName(id)) != -1;
}

void RestoreMarks(const SavedVariables& saved) {
    Temp_ArrayInit();
    for (size_t slot = 0; slot < saved.marks.size(); ++slot) {
        if (!saved.marks[slot]) continue;
        const int32_t place = saved.Translate(FIRST_NAMED_VARIABLE + int32_t(slot)) - FIRST_NAMED_VARIABLE;
        if (place >= 0 && place < GLOBAL_MARK_COUNT) GlobalVariableMarks[place] = 1;
    }
}

} // namespace

bool SavedVariables::Knows(int32_t id) const { return Code_Variable_IsDeclared(id) || names.contains(id); }

int32_t SavedVariables::Translate(int32_t id) const {
    const auto name = names.find(id);
    return name != names.end() ? Code_Variable_FindAlloc(name->second.c_str()) : id;
}

void SavedVariables::Translate(std::vector<SavedVariable>& variables) const {
    for (SavedVariable& variable : variables)
        variable.id = Translate(variable.id);
}

void GameSave_WriteGlobals(SaveWriter& writer) {
    const int32_t count = Code_Variable_CountDeclared();
    writer(count);
    for (int32_t slot = 0; slot < count; ++slot)
        WriteGlobal(writer, FIRST_NAMED_VARIABLE + slot);
    writer(GLOBAL_MARK_COUNT);
    for (uint8_t mark : GlobalVariableMarks)
        writer(mark != 0);
}

void GameSave_ReadGlobals(SaveReader& reader, SavedVariables& saved) {
    const int32_t count = reader.ReadInt32();
    if (count != Code_Variable_CountDeclared()) RefuseOtherVersion();
    for (int32_t slot = 0; slot < count; ++slot)
        saved.globals.push_back({FIRST_NAMED_VARIABLE + slot, reader.Value()});
    saved.marks.resize(reader.ReadCount(NUMBER));
    for (uint8_t& mark : saved.marks)
        mark = reader.ReadInt32() > 0;
}

void GameSave_WriteNames(SaveWriter& writer) {
    for (int32_t slot = 0; slot < Code_Variable_CountDeclared(); ++slot)
        writer.Added(SaveLayout::resumed, std::string(Code_Variable_GetName(FIRST_NAMED_VARIABLE + slot)));
    std::set<int32_t> ids;
    NoteUndeclared(*GlobalObject, ids);
    for (const std::unique_ptr<CRoom>& room : LiveRoomSlots)
        if (room)
            for (const RoomInstanceList* list : {&room->active, &room->deactivated})
                for (const CInstance* instance : *list)
                    NoteUndeclared(*instance, ids);
    writer.Count(ids.size());
    for (int32_t id : ids) {
        writer(id, std::string(Code_Variable_GetName(id)));
        WriteGlobal(writer, id);
    }
}

void GameSave_ReadNames(SaveReader& reader, SavedVariables& saved) {
    ReadDeclaredNames(reader, saved);
    for (int32_t left = reader.ReadCount(2 * NUMBER); left > 0; --left) {
        const int32_t id = reader.ReadInt32();
        if (saved.Knows(id)) reader.Fail("a variable has two names");
        reader(saved.names[id]);
        saved.globals.push_back({id, reader.Value()});
    }
}

void GameSave_RestoreGlobals(SavedVariables& saved, const SavedReferences& references) {
    saved.Translate(saved.globals);
    std::set<int32_t> newcomers; // that the game has made since
    NoteUndeclared(*GlobalObject, newcomers);
    for (const SavedVariable& global : saved.globals)
        newcomers.erase(global.id);
    for (int32_t id : newcomers)
        saved.globals.push_back({id, ScopedValue::Owning(RValue::Unset())});

    for (SavedVariable& global : saved.globals) {
        const RValue* cell = GlobalObject->FindVar(global.id);
        const bool isLost = !references.Resolve(global.value, cell);
        if (cell && IsEnginesOwn(*cell)) continue;
        if (!isLost || !StaysAsItIs(cell, global.id)) Variable_Restore(*GlobalObject, global);
    }
    RestoreMarks(saved);
}
