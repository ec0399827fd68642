// Encoded pictures, as the data file packs its texture pages and the program its own images. The first four
// bytes tell the form: "RAW " for plain pixels, a PNG file, "fioq" for the engine's own compact form, "2zoq"
// for the same packed with bzip2. Making a texture reads only the head; the pixels are unpacked when the
// texture is first used.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "graphics/images/image_files.h"

class TextureD3D;

// A new record that refers to the block, which must outlive it. Null when the block is none of the four
// forms. `mayShrink`: the global texture scale applies. The log calls a damaged one by the name.
TextureD3D* Texture_Decode(const uint8_t* block, size_t size, bool mayShrink, const std::string& name);

// The pixels of a "fioq" or "2zoq" block. None when it is damaged or cut, which is said in the log.
ImagePixels Texture_DecodeCompact(const uint8_t* block, size_t size);

struct ImageBlockPixels {
    std::unique_ptr<uint32_t[]> owned; // when they had to be unpacked
    const void* pixels = nullptr;      // null when the block holds no picture
    int width = 0, height = 0;
};
ImageBlockPixels ImageBlock_Decode(const uint8_t* block, uint32_t size, bool mayShrink);
