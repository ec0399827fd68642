// Sharp pictures are read a trace beside their texture coordinates (see host/gpu/texel_nudge.h). The shader
// works that out for each pixel, which is dear where the processor draws: there, it is added to the corners'
// coordinates instead.
#pragma once

struct TexturedVertex;

// Copies a triangle list with that added. False when it is left to the shader: in a view with perspective, it
// differs from pixel to pixel.
bool TexelNudge_Copy(TexturedVertex* out, const TexturedVertex* vertices, int count);
