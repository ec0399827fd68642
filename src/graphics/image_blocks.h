// The pictures of texture pages, as the data file packs them: plain pixels, PNG, and the engine's own compact
// form.
#pragma once

#include <cstdint>
#include <memory>

struct ImageBlockPixels {
    std::unique_ptr<uint8_t[]> owned; // when they had to be unpacked
    const void* pixels = nullptr;     // null when the block holds no picture
    int width = 0, height = 0;
};
// `mayShrink`: the global texture scale applies.
ImageBlockPixels ImageBlock_Decode(const uint8_t* block, uint32_t size, bool mayShrink);
