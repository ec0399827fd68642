// One sequence that plays, the outermost or one within another, and how its head ran within this step. Its
// two places alone do not tell: it may have turned at an end, or a loop may have begun anew, in a nested
// sequence even several times. Sounds and the messages of sprites go by this.
#pragma once

#include <array>
#include <span>

#include "sequence/sequences.h"

// A piece of the way without a turn.
struct HeadLeg {
    float from, to;
};

class Playing {
  public:
    explicit Playing(CSequence& sequence) : sequence(sequence) {}
    void Run(const HeadTravel& travel); // at least once

    std::span<const HeadLeg> Legs() const { return {legs.data(), count}; }
    float Head() const { return legs[count - 1].to; }
    int Way() const;        // 1: forwards, -1: backwards, 0: the head rests
    bool BeganAnew() const; // a loop did

    CSequence& sequence;

  private:
    void Add(HeadLeg leg);

    std::array<HeadLeg, 4> legs{}; // when there are more, the last one takes the place of the one before
    size_t count = 0;
};
