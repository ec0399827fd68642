// The table of all textures. Sprites, fonts, backgrounds and surfaces name their pictures by texture id, an
// index into it; texture-page entries cut rectangles out of a page. An id that names nothing is harmless
// everywhere.
#pragma once

#include <cstddef>
#include <cstdint>

class TextureD3D;

struct TextureEntry {
    TextureD3D* texture = nullptr;
    int16_t width = 0, height = 0;         // of the picture, without padding
    float texelWidth = 0, texelHeight = 0; // 1 / the padded size
    bool valid = false;
};

// A picture on a texture page, trimmed of its transparent margins. Stands in the data file in this form.
struct TPageEntry {
    int16_t x = 0, y = 0, sourceWidth = 0, sourceHeight = 0; // on the page
    int16_t xOffset = 0, yOffset = 0;                        // where that lies in the whole picture
    int16_t targetWidth = 0, targetHeight = 0;               // what it covers there
    int16_t fullWidth = 0, fullHeight = 0;                   // of the whole picture
    int16_t texture = -1;                                    // in the file the page, then the texture id
};
static_assert(sizeof(TPageEntry) == 22);

int GR_Texture_CreateFromMemory(int width, int height, const void* data, size_t size); // -1 on failure
bool GR_Texture_Exists(int id);
TextureEntry* GR_Texture_GetEntry(int id); // null when there is none
TextureD3D* GR_Texture_GetTexture(int id); // the same
void GR_Texture_Free(int id);
void GR_Texture_FlushAll(bool force); // the device's copies; they come back on the next use
void GR_Texture_ResetTable();
void GR_Texture_FreeAll();

// What game code hands around as a texture is a texture id or the address of a page entry. Null unless the
// value is the address of an entry that exists.
const TPageEntry* TexturePage_FindEntry(int64_t handle);
