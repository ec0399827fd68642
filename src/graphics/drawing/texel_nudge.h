// Sharp pictures are read a trace to the right and below of where their texture coordinates say, or rounding
// would choose between two texels (see the built-in shaders). The shader works that out for each pixel, which
// is dear where the processor draws: there, it is added to the corners' coordinates instead.
#pragma once

#include <vector>

struct TexturedVertex;
class TextureD3D;

struct TexelRun { // part of a triangle list, to be drawn on its own
    int count;
    bool isNudged; // or the shader must see to it
};

// Copies a triangle list with that added. It is left to the shader in a view with perspective, and for
// pictures that are turned by 45 degrees, where it is unclear which way to go.
std::vector<TexelRun> TexelNudge_Copy(TexturedVertex* out, const TexturedVertex* vertices, int count,
                                      const TextureD3D* texture);
