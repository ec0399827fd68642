// Draws what a view shows of the current room, from the greatest depth to the smallest, and runs the draw
// events, layer by layer.
#pragma once

#include <cstdint>

#include "graphics/view/view.h"

// One view: clears what the room wants cleared, then "draw begin", all layers, "draw end".
void DrawTheRoom(const CullRectangle& area);

void Layer_DrawRoomLayers();
// Any other draw event. A layer's scripts and its effect run as well.
void Layer_PerformDrawEvent(const CullRectangle& area, int32_t type, int32_t subtype);
// The same for the event before all views. With `clearFirst`, the first instance that answers it finds the
// display cleared; true when that has happened.
bool Layer_PerformPreDrawEvent(const CullRectangle& area, int32_t type, int32_t subtype, bool clearFirst);
