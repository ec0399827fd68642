// Who knows whom in a saved game. Of a struct or a function in a variable a save tells no more than that
// there was one, and it reads as undefined afterwards. Instances are there again after the load: at the end
// of the save stand their ids, one for each object in the variables, in the order in which those were
// written.
#pragma once

#include <unordered_map>
#include <vector>

#include "object/instances/instance_saves.h"

class SavedReferences {
  public:
    static void Write(SaveWriter& writer);
    void Read(SaveReader& reader); // the first saves have none

    // Those of one room. Rooms can have instances of the same ids: the ones that were added last are meant.
    void AddInstances(const std::vector<SavedInstance>& instances);
    // Puts the instances into the value of a variable, which holds `present` until now, or null for nothing.
    // False when the value was itself an object that is lost.
    bool Resolve(RValue& value, const RValue* present) const;

  private:
    RValue Find(int64_t number) const;

    std::vector<int32_t> ids; // 0 for what was no instance
    std::unordered_map<int32_t, CInstance*> instancesById;
};
