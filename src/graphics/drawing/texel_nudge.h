// Sharp pictures are read a trace further in than their coordinates say, or rounding would choose between two
// texels (see the built-in shaders). The shader finds out for each pixel which way that is, and a processor
// that draws the picture itself feels it: there, the corners of triangles are moved instead.
#pragma once

struct TexturedVertex;
class TextureD3D;

// Copies a triangle list with its corners moved, as far as it can be told which way: not in a view with
// perspective, nor for a picture that is turned by 45 degrees. False when the shader must see to it; all
// vertices are to be copied again then.
bool TexelNudge_CopyCorners(TexturedVertex* out, const TexturedVertex* vertices, int count,
                            const TextureD3D* texture);
