// Textures that game code draws into, by their ids.
#pragma once

void GR_Surface_FreeAll();
