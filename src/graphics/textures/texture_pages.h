// Texture pages: the large pictures of the data file on which the packer has gathered all small ones, and the
// entries that say where on them each small one lies. Sprites, fonts, backgrounds and tilesets draw from
// entries. Game code gets the address of an entry as a "texture" and hands it back, so every entry in use is
// known here and no other address is ever followed.
#pragma once

#include <cstdint>
#include <memory>

#include "core/byte_reader.h"

// A picture on a texture page, trimmed of its transparent margins.
struct TPageEntry {
    int16_t x = 0, y = 0, sourceWidth = 0, sourceHeight = 0; // on the page
    int16_t xOffset = 0, yOffset = 0;                        // where that lies in the whole picture
    int16_t targetWidth = 0, targetHeight = 0;               // what it covers there
    int16_t fullWidth = 0, fullHeight = 0;                   // of the whole picture
    int32_t texture = -1;                                    // texture id
};

// The entry at an offset of the data file, for readers of resources. It lives until the next game is loaded.
// Null for offset 0, and for an offset beyond the file, which is said in the log.
TPageEntry* TexturePage_At(const ByteReader& file, uint32_t offset);

// An entry of the caller's own, for pictures that are made while the game runs.
struct PageEntryDeleter {
    void operator()(TPageEntry* entry) const;
};
using OwnedPageEntry = std::unique_ptr<TPageEntry, PageEntryDeleter>;
OwnedPageEntry TexturePage_NewEntry();

// Null unless the value is the address of an entry that exists.
const TPageEntry* TexturePage_FindEntry(int64_t handle);

// --- loading ---
void TexturePages_Init(); // forgets what the last game had; before any resource is read
bool TexturePages_LoadEntries(ByteReader chunk, const ByteReader& file); // TPAG
bool Texture_Load(ByteReader chunk, const ByteReader& file);             // TXTR
// The texture id of a page by its number in the data file; -1 when there is none, or not yet.
int TexturePage_GetTexture(int64_t page);
