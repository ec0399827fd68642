// The order in which arrays, lists and grids sort their values. Comparing two at a time would leave a mixed
// table unsorted: "10" comes before "9" but after 9.5, and what cannot be compared answers always alike.
//
// Numbers stand in front by their value, and with them the texts that are numbers; then come the other texts,
// and at the end, in the order that they had, the values that compare with neither (undefined, NaN, arrays,
// structs). But where all numbers are the same, as the 0 of places that were never filled, every text is a
// name, "007" too, and names or numbers stand in front, whichever did before.
#pragma once

#include <span>
#include <vector>

#include "value/rvalue.h"

// Equal values keep their order, whichever way they are sorted. Numbers are equal when they are no further
// apart than `tolerance`. Moves the values bit by bit.
void Sort_Values(std::span<RValue> values, bool ascending, double tolerance);
// Where the values stand now that belong in the first place, the second ...
std::vector<int> Sort_GetOrder(std::span<const RValue> values, bool ascending, double tolerance);
