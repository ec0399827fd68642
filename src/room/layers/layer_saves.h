// A layer in a saved game. Its entry holds backgrounds, tilemaps, sprites and tiles, kind by kind. How they
// and the instances stand among each other follows at the end of the save, with the room's arrangement.
// Sequences, particle systems, effects and methods are not saved.
#pragma once

#include <algorithm>
#include <deque>
#include <map>
#include <memory>

#include "data/save_stream.h"
#include "room/layers/layers.h"

// A layer that is in its room, and the elements that wait for their places on it.
struct SavedLayer {
    RoomLayer* layer;
    std::map<int32_t, std::deque<std::unique_ptr<LayerElement>>> elementsByType;
};

// What decides an order in the running game, in a save by numbers from 0: another run counts differently. All
// that a run gives are outside of them.
class SavedOrder {
  public:
    explicit SavedOrder(std::vector<int64_t> all) : sorted(std::move(all)) { std::ranges::sort(sorted); }
    int32_t NumberOf(int64_t one) const {
        return static_cast<int32_t>(std::ranges::lower_bound(sorted, one) - sorted.begin());
    }

  private:
    std::vector<int64_t> sorted;
};

void Layer_WriteToSave(RoomLayer& layer, SaveWriter& writer);
SavedLayer Layer_ReadFromSave(CRoom& room, SaveReader& reader);

void Layer_WriteArrangement(RoomLayer& layer, SaveWriter& writer);
// The elements of instances stay unbound until the room starts.
void Layer_ReadArrangement(CRoom& room, SavedLayer& saved, SaveReader& reader);

// Ids that come from a save must leave room for those that follow them.
constexpr int32_t HIGHEST_SAVED_ID = INT32_MAX - (1 << 24);
