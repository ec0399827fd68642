// Sharp pictures are read a trace to the right and below of where their texture coordinates say, or rounding
// would choose between two texels (see the built-in shaders). The shader works that out for each pixel, which
// is dear where the processor draws: there, it is added to the corners' coordinates instead.
#pragma once

struct TexturedVertex;
class TextureD3D;

// Copies a triangle list with that added. False when the shader must see to it, as in a view with perspective
// or for a picture that is turned by 45 degrees, where it is unclear which way to go; all vertices are to be
// copied again then.
bool TexelNudge_CopyCorners(TexturedVertex* out, const TexturedVertex* vertices, int count,
                            const TextureD3D* texture);
