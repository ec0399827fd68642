// What the data file says about its texture pages beyond their pictures: groups, which game code loads and
// drops together, and a few pictures that the engine itself looks up by name.
#pragma once

#include <string>
#include <vector>

#include "core/byte_reader.h"

struct TPageEntry;

struct TextureGroup {
    std::string name;
    std::vector<int> textures; // texture ids: first the pages', then those of the skeletons
    std::vector<int> sprites, skeletonSprites, fonts, tilesets;
    std::vector<int> pages; // by their numbers in the data file
};

const TextureGroup* TextureGroup_Find(const char* name);   // null when there is none
const TextureGroup* TextureGroup_OfTexture(int textureId); // the first that holds it, or null

// The picture's place on its page, or null. `substring`: the first whose name contains the text.
const TPageEntry* EmbeddedImage_Find(const char* name, bool substring = false);

// --- loading ---
void TextureGroup_Init(); // forgets the last game's groups and embedded images
bool TextureGroup_Load(ByteReader chunk, const ByteReader& file);  // TGIN
bool EmbeddedImage_Load(ByteReader chunk, const ByteReader& file); // EMBI
void TextureGroup_ResolveTextures();                               // page numbers become texture ids
