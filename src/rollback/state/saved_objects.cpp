#include "rollback/state/saved_objects.h"

#include "value/scoped_value.h"

SavedObjects::SavedObjects() {
    const ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    kept.Set(array);
    objects = array.array;
}

// Some frames later the collector would find the array, and by then there would be many.
SavedObjects::~SavedObjects() { objects->Clear(); }

int32_t SavedObjects::Add(WZObjectBase& object) {
    if (object.objectKind == OBJECT_ARRAY) {
        auto& array = static_cast<RefDynamicArrayOfRValue&>(object);
        arrayOwners.push_back({&array, array.owner});
    }
    objects->Push(RValue::Object(&object)); // arrays too: this is no holder that would make them shared
    return Count() - 1;
}

void SavedObjects::RestoreArrayOwners() const {
    for (const auto& [array, owner] : arrayOwners)
        array->owner = owner;
}
