#include "sequence/playback/playing.h"

void Playing::Run(const HeadTravel& travel) {
    const bool isLoop = sequence.loopmode == PLAY_LOOP;
    if (!travel.wrapped || (!isLoop && sequence.loopmode != PLAY_BACK_AND_FORTH))
        return Add({travel.from, travel.to});
    const float ahead = travel.direction > 0 ? sequence.length : 0, behind = sequence.length - ahead;
    Add({travel.from, isLoop ? ahead : behind});
    Add({behind, travel.to});
}

void Playing::Add(HeadLeg leg) {
    const HeadLeg* last = count > 0 ? &legs[count - 1] : nullptr;
    const bool isOneWithLast = last && last->to == leg.from && (last->from == last->to || leg.from == leg.to);
    if (isOneWithLast) leg.from = last->from;
    if (isOneWithLast || count == legs.size()) --count;
    legs[count++] = leg;
}

int Playing::Way() const {
    int way = 0;
    for (const HeadLeg& leg : Legs())
        if (leg.from != leg.to) way = leg.from < leg.to ? 1 : -1;
    return way;
}

bool Playing::BeganAnew() const {
    const auto isGap = [](const HeadLeg& leg, const HeadLeg& next) { return leg.to != next.from; };
    return std::ranges::adjacent_find(Legs(), isGap) != Legs().end();
}
