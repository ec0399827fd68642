// Where a picture lies on its texture page, in the form that game code gets for its own vertices and shaders.
#pragma once

#include <array>
#include <cstdint>

// Left, top, right and bottom on the page, the margins that were trimmed at the left and the top, and the
// shares of width and height that are left. The whole texture when the handle is no page entry.
std::array<double, 8> TexturePage_GetUVs(int64_t handle);
