// Bodies that lie still fall asleep until one that is awake touches them. To the library a static body is
// never awake: whoever rests on one, hangs from it or is in its way has to be woken when game code moves it.
#pragma once

#include <box2d/box2d.h>

struct BoundFixture;

// Whom the body touches or holds where it is,
void Sleepers_WakeAround(const b2Body& body);
// or only one of its fixtures.
void Sleepers_WakeAround(const b2Body& body, const BoundFixture& fixture);
// Two that have come near each other.
void Sleepers_WakeOfPair(b2Fixture& first, b2Fixture& second);
