// The forms in which a data file stores the pixels of a texture page.
#pragma once

#include <cstdint>
#include <vector>

#include "packer/picture.h"

namespace packer {

enum class ImageFormat {
    png,
    raw,           // pixels as they are
    compact,       // the engine's own format: larger than PNG, much quicker to read
    packedCompact, // the same, compressed with bzip2
};

std::vector<uint8_t> EncodeImageBlock(const Picture& picture, ImageFormat format);

} // namespace packer
