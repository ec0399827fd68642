// What compiled games call directly, without the detour through values.
#pragma once

void DirectCall_draw_set_font(int font);
void DirectCall_draw_set_halign(int alignment);
