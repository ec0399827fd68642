#include "runner/saves/saved_references.h"

#include "value/collector/collector.h"
#include "value/objects/script_object.h"
#include "value/ref_array.h"

void SavedReferences::Write(SaveWriter& writer) {
    writer.Count(writer.Objects().size());
    for (WZObjectBase* object : writer.Objects()) {
        const CInstance* instance = Object_AsInstance(object);
        writer(instance ? instance->id : 0);
    }
}

void SavedReferences::Read(SaveReader& reader) {
    if (!reader.Has(SaveLayout::arranged)) return;
    ids.resize(reader.ReadCount(sizeof(int32_t)));
    if (std::ssize(ids) != reader.ObjectCount()) reader.Fail("not every object is accounted for");
    for (int32_t& id : ids)
        reader(id);
}

void SavedReferences::AddInstances(const std::vector<SavedInstance>& instances) {
    for (const SavedInstance& saved : instances)
        if (saved.instance) instancesById[saved.id] = saved.instance;
}

// One that had gone before the game was saved leaves its id, of which game code can still ask whether there
// is such an instance.
RValue SavedReferences::Find(int64_t number) const {
    const int32_t id = number <= std::ssize(ids) ? ids[number - 1] : 0;
    if (id == 0) return RValue::Undefined();
    const auto found = instancesById.find(id);
    return found != instancesById.end() ? RValue::Object(found->second) : RValue::Real(id);
}

// A function is part of what the game can do, not of what has happened: where one stands it stays.
bool SavedReferences::Resolve(RValue& value, const RValue* present) const {
    if (value.kind == VALUE_ARRAY) {
        const auto* before = present && present->kind == VALUE_ARRAY ? present->array : nullptr;
        const OwnerScope owner(value.array);
        for (int index = 0; index < value.array->length; ++index)
            Resolve(value.array->items[index],
                    before && index < before->length ? &before->items[index] : nullptr);
    } else if (const int64_t number = SavedObject_Number(value)) {
        RValue_Assign(value, Find(number));
        if (value.kind == VALUE_UNDEFINED && present && RValue_GetMethod(*present))
            RValue_Assign(value, *present);
        return value.kind != VALUE_UNDEFINED;
    }
    return true;
}
