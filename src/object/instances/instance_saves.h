// An instance in a saved game. Reading only checks its block and takes it apart; the instance is made later,
// once the whole save has turned out to be sound.
#pragma once

#include <vector>

#include "data/save_stream.h"
#include "object/instance.h"

struct SavedVariable {
    int32_t id; // as the game that was saved knew it
    ScopedValue value;
};

struct SavedInstance {
    int32_t id = 0;
    uint32_t flags = 0;
    int32_t object = 0;
    ByteReader fields; // from the sprite to the layer
    std::vector<SavedVariable> variables;
    CInstance* instance = nullptr; // that it becomes

    // It was saved during the stage in which it ended. With its room all clean up, and may save the game
    // there.
    bool IsDead() const { return flags & (INSTANCE_DEAD | INSTANCE_DESTROY_RAN); }
};

void CInstance_Serialise(CInstance& instance, SaveWriter& writer);
SavedInstance CInstance_ReadSaved(SaveReader& reader);
// It becomes the running game's instance of its id if that is of the same object: lists, methods and timers
// may know that one. Null for none: then it becomes a new one.
void CInstance_Choose(SavedInstance& saved, CInstance* running);
// The chosen instance is in no list and on no layer yet.
void CInstance_Deserialise(const SavedInstance& saved);

// Gives an instance, or the global object, a variable of a save.
void Variable_Restore(WZObjectBase& holder, const SavedVariable& variable);
