// Reads the data of vector sprites, from the data file or from a file of their own.
#pragma once

#include "core/byte_reader.h"
#include "sprite/sprite_masks.h"
#include "sprite/vector/vector_sprites.h"

// Versions of the data that brought something new.
enum VectorDataVersion {
    VECTOR_DEFAULT = 4,
    VECTOR_AREA_FRINGES = 5,
    VECTOR_LINE_FRINGES = 6,
    VECTOR_PAGES = 8
};

struct VectorData {
    int32_t version = VECTOR_DEFAULT;
    std::span<const uint8_t> jpegTables; // shared by the pictures
    VectorPicture picture;
    SpriteMasks masks; // none when the sprite collides by its box
};
VectorData VectorData_Read(ByteReader data);
void SkipPadding(ByteReader& reader, size_t length); // behind so many bytes, up to a whole word

// --- pictures and gradients (vector_pictures.cpp) ---
VectorTexture Gradient_MakeRamp(const std::vector<GradientStop>& stops, bool radial);
// Reads the pixels that stand in the data and gives the item its texture and size.
void VectorBitmap_Read(VectorItem& item, ByteReader& reader, std::span<const uint8_t> jpegTables);
