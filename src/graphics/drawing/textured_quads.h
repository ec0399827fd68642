// Draws pictures: a whole texture by its id (GR_Texture_*), or what a texture-page entry cuts out of a page
// (GR_TPE_*), with the margins that the packer trimmed away put back. Everything only writes into the batch,
// at the current depth. Angles are radians, counter-clockwise; colours are 0xBBGGRR and multiply the picture.
//
// Each answers false, and draws nothing, when there is no such texture. Callers report that in their own
// words.
#pragma once

#include <cstdint>

#include "graphics/textures/texture_pages.h"

class TextureD3D;

// In white, with the draw alpha.
bool GR_Texture_Draw(int texture, float x, float y);
bool GR_TPE_Draw(const TPageEntry* entry, float x, float y);

// The origin, a point of the unscaled picture, comes to lie at (x, y); the picture turns around it.
bool GR_Texture_DrawExt(int texture, float originX, float originY, float x, float y, float scaleX,
                        float scaleY, float angle, uint32_t colour, float alpha);
bool GR_TPE_DrawExt(const TPageEntry* entry, float originX, float originY, float x, float y, float scaleX,
                    float scaleY, float angle, uint32_t colour, float alpha);

// A rectangle of the picture, its upper left corner at (x, y), turned around that corner.
bool GR_Texture_DrawPart(int texture, float left, float top, float width, float height, float x, float y,
                         float scaleX, float scaleY, float angle, uint32_t colour, float alpha);
bool GR_TPE_DrawPart(const TPageEntry* entry, float left, float top, float width, float height, float x,
                     float y, float scaleX, float scaleY, float angle, uint32_t colour, float alpha);

// The same with a colour for each corner, clockwise from the upper left.
bool GR_Texture_DrawGeneral(int texture, float left, float top, float width, float height, float x, float y,
                            float scaleX, float scaleY, float angle, uint32_t colour1, uint32_t colour2,
                            uint32_t colour3, uint32_t colour4, float alpha);
bool GR_TPE_DrawGeneral(const TPageEntry* entry, float left, float top, float width, float height, float x,
                        float y, float scaleX, float scaleY, float angle, uint32_t colour1, uint32_t colour2,
                        uint32_t colour3, uint32_t colour4, float alpha);

// Stretched between four points, clockwise from the upper left; without the trimmed margins.
bool GR_TPE_DrawPos(const TPageEntry* entry, float x1, float y1, float x2, float y2, float x3, float y3,
                    float x4, float y4, uint32_t colour, float alpha);

// Repeated across, down or both, with one copy at (x, y). A texture fills the rectangle given, an entry what
// is visible of the room.
bool GR_Texture_DrawTiled(int texture, float originX, float originY, float x, float y, float scaleX,
                          float scaleY, bool across, bool down, float left, float top, float width,
                          float height, uint32_t colour, float alpha);
bool GR_TPE_DrawTiled(const TPageEntry* entry, float originX, float originY, float x, float y, float scaleX,
                      float scaleY, bool across, bool down, uint32_t colour, float alpha);

// Four free corners, clockwise from the upper left; (left, top) to (right, bottom) in texture coordinates;
// colour words with alpha.
bool GR_EmitTexturedQuad(TextureD3D* texture, float x1, float y1, float x2, float y2, float x3, float y3,
                         float x4, float y4, float left, float top, float right, float bottom, uint32_t word1,
                         uint32_t word2, uint32_t word3, uint32_t word4);
