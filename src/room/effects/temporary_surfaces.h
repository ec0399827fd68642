// The surfaces that filters draw through. They are needed for a moment in every frame, so they are kept for
// the next one, and go when a whole frame has not asked for them.
#pragma once

int FX_AcquireTempSurface(int width, int height); // a surface id, -1 when none can be made
void FX_ReleaseTempSurface(int surface);
void FX_AgeTempSurfaces(); // once a frame
void FX_FreeTempSurfaces();
