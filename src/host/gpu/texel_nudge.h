// At half a pixel, the centres of pixels lie on the edges of a sharp picture's texels, and rounding would
// choose the side. The left and upper edges of a triangle belong to it, so the texel to the right and below
// is the one to take: pictures are read a trace further that way. Corners are rounded to a 256th of a pixel.
// Half of that always reaches the right texel, and never one beside the picture. When a picture lies askew,
// hardly any centre lies on an edge, but many lie so close to one that they would be read from beyond it.
#pragma once

#include <string_view>

// What a shader adds to texture coordinates, to four at once.
constexpr std::string_view GPU_TEXEL_NUDGE = R"(
vec4 TexelNudge(vec4 place) {
    vec4 right = dFdx(place), down = dFdy(place);
    vec4 less = min(abs(right), abs(down)), more = max(abs(right), abs(down));
    return mix(vec4(0.0), (right + down) / 512.0, lessThanEqual(less, more / 256.0));
})";
