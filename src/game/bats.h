// What the ball shares with the bats: how things behave at the top and bottom of the room.
#pragma once

class EventFrame;

bool CrossesTopOrBottom(EventFrame& event);
// Back to where the sprite's origin lies inside the room.
void PutBackInside(EventFrame& event);
