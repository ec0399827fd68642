// Pictures as data files and players' folders may hold them, damaged in every way.
#include "graphics/images/image_blocks.h"
#include "packer/image_blocks.h"
#include "script/errors.h"
#include "seeds.h"

std::vector<Seed> MakeSeeds() {
    using enum packer::ImageFormat;
    std::vector<Seed> seeds;
    for (const packer::ImageFormat format : {png, raw, compact, packedCompact})
        seeds.push_back(packer::EncodeImageBlock(packer::DrawPicture({"##.r", ".yy4", "rrrr"}), format));
    return seeds;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ImageBlock_Decode(data, uint32_t(size), false);
    try {
        ReadImage(data, size);
    } catch (const WZZVLException&) {
        // What libjpeg gives up on is a runtime error.
    }
    return 0;
}
