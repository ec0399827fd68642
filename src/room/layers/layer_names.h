// Finds the layers of a room by name. The room's row is no place to look: thousands of the layers in it can
// be made for a depth and have no name at all.
#pragma once

#include <cstdint>
#include <map>

class RoomLayer;

// Whoever changes the room's row of layers tells it. A layer that is in here keeps its name, and leaves
// before its depth changes.
class LayerNames {
  public:
    // After or before all layers of the same depth, as it joins the row. Nameless ones are left out.
    void AddLast(RoomLayer& layer);
    void AddFirst(RoomLayer& layer);
    void Remove(const RoomLayer& layer);
    // Whatever the case of its letters; of several, the first in the room's row. Null when there is none.
    RoomLayer* Find(const char* name) const;

  private:
    struct Place {
        const char* name; // the layer's own
        int32_t depth;
    };
    struct Order {
        bool operator()(const Place& first, const Place& second) const;
    };
    std::multimap<Place, RoomLayer*, Order> layers;
};
