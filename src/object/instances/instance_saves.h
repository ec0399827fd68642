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

    // It was saved during the stage in which it ended.
    bool IsDead() const { return flags & (INSTANCE_DEAD | INSTANCE_DESTROY_RAN | INSTANCE_CLEANED_UP); }
};

void CInstance_Serialise(CInstance& instance, SaveWriter& writer);
SavedInstance CInstance_ReadSaved(SaveReader& reader);
// The new instance is in no list and on no layer yet.
CInstance* CInstance_Deserialise(const SavedInstance& saved);

// Gives an instance, or the global object, a variable of a save.
void Variable_Restore(WZObjectBase& holder, const SavedVariable& variable);
