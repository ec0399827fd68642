// Pictures as data files and players' folders may hold them, damaged in every way.
#include "graphics/images/image_blocks.h"
#include "packer/image_blocks.h"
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
    ReadImage(data, size);
    return 0;
}
