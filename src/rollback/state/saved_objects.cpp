#include "rollback/state/saved_objects.h"

#include <algorithm>
#include <utility>

#include "value/scoped_value.h"

SavedObjects::SavedObjects() {
    const ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    kept.Set(array);
    objects = array.array;
}

// Some frames later the collector would find the array, and by then there would be many.
SavedObjects::~SavedObjects() { objects->Clear(); }

// --- the order of variables --------------------------------------------------------------------------------

namespace {

constexpr int32_t NO_ID = INT32_MIN;

// Fills them in anew, in this order. Those that it has keep their values.
void Rearrange(WZObjectBase& holder, std::span<const int32_t> ids) {
    std::vector<RValue> values;
    for (const int32_t id : ids) {
        RValue* cell = holder.FindVar(id);
        values.push_back(cell ? std::exchange(*cell, RValue::Unset()) : RValue::Unset());
    }
    holder.variables.Clear(nullptr);
    for (size_t index = 0; index < ids.size(); ++index)
        holder.AddVar(ids[index], VariableNaming::computed) = values[index];
}

void CloseGaps(WZObjectBase& holder) {
    if (!holder.Variables()) return;
    int32_t places = 0;
    holder.variables.VisitCells([&](const RValue&) { ++places; });
    if (places == holder.variables.Count()) return;
    std::vector<int32_t> ids(places, NO_ID);
    for (const VariableMap::Entry& variable : holder.variables) {
        uint32_t place = 0;
        if (holder.variables.FindAgain(variable.key, place)) ids[place] = variable.key;
    }
    std::erase(ids, NO_ID);
    Rearrange(holder, ids);
}

} // namespace

void SavedObjects::KeepVariables(WZObjectBase& holder, std::span<const int32_t> ids) {
    const auto isThere = [&](int32_t id) { return holder.FindVar(id) != nullptr; };
    const int32_t present = holder.Variables() ? holder.Variables()->Count() : 0;
    if (present == std::ssize(ids) && std::ranges::all_of(ids, isThere)) return;
    std::vector<int32_t> order(ids.size(), NO_ID), missing;
    for (const int32_t id : ids) {
        uint32_t place = 0;
        if (holder.variables.FindAgain(id, place) && place < order.size())
            order[place] = id;
        else
            missing.push_back(id);
    }
    for (auto next = missing.begin(); int32_t & id : order)
        if (id == NO_ID) id = *next++;
    Rearrange(holder, order);
}

// --- the objects -------------------------------------------------------------------------------------------

int32_t SavedObjects::Add(WZObjectBase& object) {
    CloseGaps(object);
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
