// Surfaces: textures that game code draws into and then draws, copies, reads back or saves. They are named by
// ids, which are never used twice. A stack remembers where drawing went before a surface became the target,
// with its viewport and view. All surfaces vanish when the display is reset or the device is lost; game code
// makes them again.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

class IBitmap;
class TextureD3D;
struct GpuRect;

extern int NextSurfaceId;

struct SurfaceEntry {
    int id = -1;
    int texture = -1; // texture id; -1 while it is remade
    int width = 0, height = 0;
    bool isLayer = false; // see RenderState_SetTargetIsLayer
};

// `id` -1 takes a new id, any other gives an existing surface a new texture. Answers the id, -1 on failure.
int GR_Surface_Create(int width, int height, int id = -1);
void GR_Surface_Free(int id, bool force = false); // the application surface goes only with `force`
void GR_Surface_FreeAll();
bool GR_Surface_Resize(int id, int width, int height); // its picture is lost

bool GR_Surface_Exists(int id);
SurfaceEntry* GR_Surface_Get(int id); // null when there is none
int GR_Surface_GetWidth(int id);      // -1 when there is none
int GR_Surface_GetHeight(int id);
int GR_Surface_GetTexture(int id); // texture id, -1 when there is none
int Surface_LiveCount();
std::vector<SurfaceEntry> GR_Surface_List();
extern bool NewSurfacesHaveDepth;

// --- drawing into them ---
constexpr int SURFACE_TARGETS = 4;
// Target 0 pushes what was drawn into before; the further ones (1 to 3) only add to it.
bool GR_Surface_SetTarget(int target, int id);
bool GR_Surface_ResetTarget();
int GR_Surface_GetTarget();
int GR_Surface_GetTargetExt(int target); // -1 for none
bool GR_Surface_IsOnStack(int id);
int GR_Surface_StackDepth(); // 0: drawing goes to the window

// --- drawing them; see textured_quads.h, but angles are degrees here ---
void GR_Surface_Draw(int id, float x, float y);
void GR_Surface_DrawExt(int id, float x, float y, float scaleX, float scaleY, float angle, uint32_t colour,
                        float alpha);
void GR_Surface_DrawStretched(int id, float x, float y, float width, float height, uint32_t colour,
                              float alpha);
bool GR_Surface_DrawPart(int id, float left, float top, float width, float height, float x, float y,
                         float scaleX, float scaleY, uint32_t colour, float alpha);
void GR_Surface_DrawGeneral(int id, float left, float top, float width, float height, float x, float y,
                            float scaleX, float scaleY, float angle, uint32_t colour1, uint32_t colour2,
                            uint32_t colour3, uint32_t colour4, float alpha);
void GR_Surface_DrawTiled(int id, float x, float y, float scaleX, float scaleY, bool across, bool down,
                          float left, float top, float width, float height, uint32_t colour, float alpha);

// The same as drawing it without blending, at a hundredth of the price on a software renderer. False, with
// nothing done, where something else would come out: in a view that scales or turns, with a shader of the
// game's own or with some colours left out.
bool GR_Surface_CopyToView(int id, int x, int y);

// Fills a surface of the part's size. The other one may be the current target.
void GR_Surface_TakePart(int id, int from, const GpuRect& part);

// --- their pixels ---
// What lies outside the surface is transparent. Null when there is no such surface.
std::unique_ptr<IBitmap> GR_Surface_GrabPixels(int id, int x, int y, int width, int height);
// Into the current target, which `destination` is.
void GR_CopyTextureRect(TextureD3D* destination, float x, float y, TextureD3D* source, float sourceX,
                        float sourceY, float width, float height);
