// The script objects that a saved frame refers to, by their indices. They are not copied but kept alive, and
// a load gives them back what they held. So each stays the same object for everybody who shares it (a global,
// a method that is bound to it, a weak reference), and whatever else it is, such as what its constructor made
// it, needs no saving.
#pragma once

#include <span>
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
    // Game code can ask for the names of variables, so their order matters. An object that is added loses the
    // gaps that removed ones have left; a load then knows where they were, and puts them there again.
    static void KeepVariables(WZObjectBase& holder, std::span<const int32_t> ids); // just these
    void RestoreArrayOwners() const; // last: whoever lets go of an array can become its owner

  private:
    KeptValue kept; // an array of them all, for the collector
    RefDynamicArrayOfRValue* objects;
    struct ArrayOwner {
        RefDynamicArrayOfRValue* array;
        int64_t owner;
    };
    std::vector<ArrayOwner> arrayOwners;
};
