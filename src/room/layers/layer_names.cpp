#include "room/layers/layer_names.h"

#include <algorithm>
#include <strings.h>

#include "core/check.h"
#include "room/layers/layers.h"

bool LayerNames::Order::operator()(const Place& first, const Place& second) const {
    const int order = strcasecmp(first.name, second.name);
    return order ? order < 0 : first.depth < second.depth;
}

void LayerNames::AddLast(RoomLayer& layer) {
    if (!layer.name.empty()) layers.emplace(Place{layer.name.c_str(), layer.depth}, &layer);
}

void LayerNames::AddFirst(RoomLayer& layer) {
    const Place place{layer.name.c_str(), layer.depth};
    if (!layer.name.empty()) layers.emplace_hint(layers.lower_bound(place), place, &layer);
}

void LayerNames::Remove(const RoomLayer& layer) {
    if (layer.name.empty()) return;
    const auto [first, last] = layers.equal_range({layer.name.c_str(), layer.depth});
    const auto found = std::find_if(first, last, [&](const auto& entry) { return entry.second == &layer; });
    CHECK_RULE(found != last, "a layer keeps its name and depth while it can be found by them");
    layers.erase(found);
}

RoomLayer* LayerNames::Find(const char* name) const {
    const auto found = layers.lower_bound({name, INT32_MIN});
    return found != layers.end() && strcasecmp(found->first.name, name) == 0 ? found->second : nullptr;
}
