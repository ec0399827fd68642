// The table of all textures. Sprites, fonts, backgrounds and surfaces name their pictures by texture id, an
// index into it; texture-page entries (texture_pages.h) cut rectangles out of a page. An id that names
// nothing is harmless everywhere.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "graphics/textures/texture_pages.h"

class CBitmap32;
class TextureD3D;

struct TextureEntry {
    TextureD3D* texture = nullptr;
    int16_t width = 0, height = 0;         // of the picture, without padding
    float texelWidth = 0, texelHeight = 0; // 1 / the padded size
    bool valid = false;                    // else the slot is free
};

// --- new textures; each answers the id, -1 on failure ---
// A block is an encoded picture, see image_blocks.h. This one refers to the caller's bytes, which must
// outlive the texture; `mayShrink` lets the global texture scale apply. The log calls a damaged one by its
// name.
int GR_Texture_CreateFromTXTR(const uint8_t* block, size_t size, bool mayShrink, const std::string& name);
// These keep copies. Data of exactly width x height x 4 bytes are pixels, anything else is a block.
int GR_Texture_CreateFromMemory(int width, int height, const void* data, size_t size);
int GR_Texture_CreateFromEncoded(const uint8_t* block, size_t size, const std::string& name);
int GR_Texture_CreateFromAlpha(int width, int height, const uint8_t* alpha); // white, one byte a pixel
int GR_Texture_CreateFromBitmap32(const CBitmap32* bitmap);                  // null gives -1
// Empty. A target is drawn into; any other texture has pixels in memory to be filled (TextureD3D::pixels).
int GR_Texture_Create(int width, int height, bool target);
int GR_Texture_AddTexture(TextureD3D* texture, int width, int height); // takes the record over

// --- by id ---
bool GR_Texture_Exists(int id);
TextureEntry* GR_Texture_GetEntry(int id); // null when there is none; stays good until the table is freed
TextureD3D* GR_Texture_GetTexture(int id); // the same
void GR_Texture_Free(int id);              // not while it is drawn into
// The part of the padded texture that the picture covers; 1 when there is none.
float GR_Texture_GetUMax(int id);
float GR_Texture_GetVMax(int id);

// --- all of them ---
int GR_Texture_TableSize();           // free slots included
void GR_Texture_FlushAll(bool force); // the device's copies; they come back on the next use
void GR_Texture_ResetTable();
void GR_Texture_FreeAll(); // surfaces included

// What game code hands around as a texture is a texture id or the address of a page entry. Answers the id, -1
// for a value that names no texture.
int Texture_FromHandle(int64_t handle);

extern int TextureGlobalScale;       // pages of the data file are made smaller by this power of two
extern int TextureDebugMessageLevel; // 0 none, 1 for textures of groups, 2 for all
