// Game code asks for instances by number, one after the other, and how many there are before each one. So a
// list remembers how many of its instances count, and where the last search ended; the next one goes on from
// there. Whoever changes the list, or whether an instance counts, tells it.
#pragma once

#include <cstdint>

#include "core/check.h"

class CInstance;
class RoomInstanceList;

// `List` tells how its places are linked:
//     using Place                              a pointer to one
//     Next, Previous (Place)                   null past the ends
//     Counts(Place)                            whether what stands there has a number
//     GetRank(Place)                           never falls along the list
template<class List> class InstanceNumbers {
  public:
    using Place = typename List::Place;
    using Rank = decltype(List::GetRank(Place()));

    int32_t Count(Place first) {
        if (count < 0) count = CountAgain(first);
        constexpr int32_t FEW = 100; // for the check, which would make loops over a crowd very slow
        CHECK_RULE(count > FEW || count == CountAgain(first),
                   "a list is told of every change of its instances");
        return count;
    }

    int32_t KnownCount() const { return count; } // -1 until somebody has asked

    // From 0. Null when there are fewer.
    Place Find(Place first, int32_t wanted) {
        if (wanted < 0 || wanted >= Count(first)) return nullptr;
        if (!last || wanted < number / 2) Remember(first, 0);
        while (last && number > wanted) {
            last = List::Previous(last);
            number -= last && List::Counts(last);
        }
        while (last && (number < wanted || !List::Counts(last))) {
            number += List::Counts(last);
            last = List::Next(last);
        }
        if (last) rank = List::GetRank(last);
        return last;
    }

    // It stands behind all others of its rank.
    void Join(Place place) {
        if (!List::Counts(place)) return;
        if (count >= 0) ++count;
        if (last && List::GetRank(place) < rank) ++number;
    }
    void Leave(Place place) { // is about to
        if (List::Counts(place)) Change(place, -1);
        if (place == last) Remember(List::Next(place), number);
    }
    // Something has begun to count, or no longer does.
    void Change(Place place, int32_t by) {
        if (count >= 0) count += by;
        if (!last || place == last) return;
        if (const Rank changed = List::GetRank(place); changed < rank)
            number += by;
        else if (!(changed > rank))
            last = nullptr; // it may stand on either side
    }
    void Forget() { *this = {}; }

  private:
    static int32_t CountAgain(Place first) {
        int32_t counted = 0;
        for (Place place = first; place; place = List::Next(place))
            counted += List::Counts(place);
        return counted;
    }
    void Remember(Place place, int32_t countBefore) {
        last = place;
        number = countBefore;
        if (place) rank = List::GetRank(place);
    }

    int32_t count = -1;
    Place last = nullptr; // null when it is unknown
    int32_t number = 0;   // how many that count stand before it
    Rank rank = 0;        // of `last`
};

// For the instances of the current room, which are asked for in the same way.
void RoomNumbers_Join(const RoomInstanceList& list, CInstance* instance); // has joined it by depth
void RoomNumbers_Leave(const RoomInstanceList& list, CInstance* instance);

// Around every change of the flags that tell whether an instance lives.
class LifeChange {
  public:
    explicit LifeChange(CInstance& instance);
    ~LifeChange();
    LifeChange(const LifeChange&) = delete;
    LifeChange& operator=(const LifeChange&) = delete;

  private:
    CInstance& instance;
    const bool wasAlive;
};
