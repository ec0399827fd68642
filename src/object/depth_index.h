// Finds places in a linked list that is sorted by depth without walking it: it knows the last item of each
// depth. Rooms keep one for their instances and one for their layers. Whoever changes the list tells the
// index.
#pragma once

#include <iterator>
#include <map>
#include <utility>

template<class Depth, class Item> class DepthIndex {
  public:
    // Null when there is none.
    Item* LastBelow(Depth depth) const { return Before(lastOfDepth.lower_bound(depth)); }

    // For an item that joins after or before all of its depth. Answers the one that it must follow, null for
    // the head of the list.
    Item* AddLast(Depth depth, Item* item) {
        const auto place = lastOfDepth.lower_bound(depth);
        if (place != lastOfDepth.end() && place->first == depth) return std::exchange(place->second, item);
        return Before(lastOfDepth.emplace_hint(place, depth, item));
    }
    Item* AddFirst(Depth depth, Item* item) { return Before(lastOfDepth.try_emplace(depth, item).first); }

    // The last one of a depth leaves. `heir` stands before it at the same depth; null when it was alone.
    void RemoveLast(Depth depth, Item* heir) {
        const auto place = lastOfDepth.find(depth);
        if (place == lastOfDepth.end()) return;
        if (heir)
            place->second = heir;
        else
            lastOfDepth.erase(place);
    }

  private:
    using Map = std::map<Depth, Item*>;
    Item* Before(typename Map::const_iterator place) const {
        return place == lastOfDepth.begin() ? nullptr : std::prev(place)->second;
    }

    Map lastOfDepth;
};
