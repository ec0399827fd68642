// The script objects that a saved frame refers to, by their indices. They are not copied but kept alive, and
// a load gives them back what they held. So each stays the same object for everybody who shares it (a global,
// a method that is bound to it, a weak reference), and whatever else it is, such as what its constructor made
// it, needs no saving.
#pragma once

#include <vector>

#include "script/kept_value.h"
#include "value/objects/script_object.h"
#include "value/ref_array.h"

class SavedObjects {
  public:
    SavedObjects();
    ~SavedObjects();

    int32_t Count() const { return objects->length; }
    WZObjectBase& operator[](int32_t index) const { return *objects->items[index].object; }
    int32_t Add(WZObjectBase& object); // its index
    void RestoreArrayOwners() const;   // last: whoever lets go of an array can become its owner

    // Of those whose variables are saved, as they come. Game code can ask for the names of variables, so
    // their order must return too.
    std::vector<VariableMap::KeptLayout> layouts;

  private:
    KeptValue kept; // an array of them all, for the collector
    RefDynamicArrayOfRValue* objects;
    struct ArrayOwner {
        RefDynamicArrayOfRValue* array;
        int64_t owner;
    };
    std::vector<ArrayOwner> arrayOwners;
};
