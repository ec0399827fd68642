#include "graphics/images/image_blocks.h"

#include <bzlib.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "core/consoles.h"
#include "graphics/images/image_sizes.h"
#include "graphics/textures/texture_objects.h"

namespace {

constexpr uint32_t RAW_MAGIC = 0x20574152, PNG_MAGIC = 0x474E5089;        // "RAW ", 89 "PNG"
constexpr uint32_t COMPACT_MAGIC = 0x716F6966, PACKED_MAGIC = 0x716F7A32; // "fioq", "2zoq"
constexpr size_t RAW_HEAD = 16, COMPACT_HEAD = 12;

template<class Number> Number NumberAt(const uint8_t* bytes) {
    Number number;
    std::memcpy(&number, bytes, sizeof number);
    return number;
}

uint32_t MagicOf(const uint8_t* block, size_t size) {
    return block && size >= sizeof(uint32_t) ? NumberAt<uint32_t>(block) : 0;
}

struct BlockHead {
    int width = 0, height = 0;
    int format = TEXTURE_RGBA8;
};

// False when a picture of that size cannot be in the block.
bool ReadRawHead(const uint8_t* block, size_t size, BlockHead& head) {
    if (size < RAW_HEAD) return false;
    uint32_t width = NumberAt<uint32_t>(block + 4), height = NumberAt<uint32_t>(block + 8);
    head.format = NumberAt<uint32_t>(block + 12) == 1 ? TEXTURE_RGB565 : TEXTURE_RGBA8;
    size_t pixels = (size - RAW_HEAD) / (head.format == TEXTURE_RGB565 ? 2 : 4);
    if (!width || !height || width > pixels / height) return false;
    head.width = int(width);
    head.height = int(height);
    return true;
}

bool Texture_ReadCompactHeader(const uint8_t* block, size_t size, BlockHead& head) {
    if (size < COMPACT_HEAD) return false;
    head.width = NumberAt<uint16_t>(block + 4);
    head.height = NumberAt<uint16_t>(block + 6);
    return head.width && head.height;
}

bool ReadHead(uint32_t magic, const uint8_t* block, size_t size, BlockHead& head) {
    if (magic == RAW_MAGIC) return ReadRawHead(block, size, head);
    if (magic == PNG_MAGIC) return ReadPNG_GetSize(block, size, head.width, head.height);
    return Texture_ReadCompactHeader(block, size, head);
}

} // namespace

TextureD3D* Texture_Decode(const uint8_t* block, size_t size, bool mayShrink, const std::string& name) {
    uint32_t magic = MagicOf(block, size);
    if (magic != RAW_MAGIC && magic != PNG_MAGIC && magic != COMPACT_MAGIC && magic != PACKED_MAGIC)
        return nullptr;
    BlockHead head;
    if (!ReadHead(magic, block, size, head)) {
        OutputConsole.Output("an error occured: %s is damaged\n", name.c_str());
        head = {1, 1}; // the record stays, though it will never get a picture
    }
    auto record = new TextureD3D(head.width, head.height, 0);
    record->format = head.format;
    record->block = block;
    record->blockSize = uint32_t(size);
    if (magic != RAW_MAGIC && !mayShrink) record->flags |= TEXTURE_KEEPS_SIZE;
    return record;
}

// --- the compact form -------------------------------------------------------------------------------------

namespace {

// Codes that end too early read as zeros, which the decoder notices before it trusts them.
struct CodeStream {
    const uint8_t* next;
    const uint8_t* end;
    bool ranOut = false;

    uint32_t Next() {
        if (next < end) return *next++;
        ranOut = true;
        return 0;
    }
};

// The lowest `bits` of a number as a difference in one byte: 0x1F of five bits is -1, so 0xFF.
constexpr uint32_t Difference(uint32_t number, int bits) {
    uint32_t sign = 1u << (bits - 1);
    return (((number & (2 * sign - 1)) ^ sign) - sign) & 0xFF;
}

// Adds each byte to its counterpart, without carrying into the next.
constexpr uint32_t AddBytes(uint32_t pixel, uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha = 0) {
    uint32_t added = alpha << 24 | blue << 16 | green << 8 | red;
    constexpr uint32_t TOPS = 0x80808080;
    return ((pixel & ~TOPS) + (added & ~TOPS)) ^ ((pixel ^ added) & TOPS);
}

uint32_t ReadChange(CodeStream& codes, uint32_t code, uint32_t pixel) {
    if (code < 0xC0)
        return AddBytes(pixel, Difference(code >> 4, 2), Difference(code >> 2, 2), Difference(code, 2));
    if (code < 0xE0) {
        uint32_t more = codes.Next();
        return AddBytes(pixel, Difference(code, 5), Difference(more >> 4, 4), Difference(more, 4));
    }
    if (code < 0xF0) {
        uint32_t all = code << 16 | codes.Next() << 8;
        all |= codes.Next();
        return AddBytes(pixel, Difference(all >> 15, 5), Difference(all >> 10, 5), Difference(all >> 5, 5),
                        Difference(all, 5));
    }
    for (int channel = 0; channel < 4; ++channel)
        if (code & (8u >> channel)) pixel = (pixel & ~(0xFFu << 8 * channel)) | codes.Next() << 8 * channel;
    return pixel;
}

bool DecodeStream(CodeStream codes, uint32_t* out, uint32_t* end) {
    std::array<uint32_t, 64> seen{};
    uint32_t pixel = 0xFF000000;
    while (out < end) {
        uint32_t code = codes.Next();
        size_t run = 1;
        if (code < 0x40) {
            pixel = seen[code];
        } else if (code < 0x60) {
            run = (code & 31) + 1;
        } else if (code < 0x80) {
            run = ((code & 31) << 8 | codes.Next()) + 33;
        } else {
            pixel = ReadChange(codes, code, pixel);
            seen[(pixel ^ pixel >> 8 ^ pixel >> 16 ^ pixel >> 24) & 63] = pixel;
        }
        if (codes.ranOut) return false;
        run = std::min(run, size_t(end - out));
        out = std::fill_n(out, run, pixel);
    }
    return true;
}

// The size that the block claims is only a limit: memory is taken as the data come out.
std::vector<uint8_t> Unpack(const uint8_t* data, size_t size, size_t limit) {
    bz_stream stream{};
    if (BZ2_bzDecompressInit(&stream, 0, 0) != BZ_OK) return {};
    std::unique_ptr<bz_stream, int (*)(bz_stream*)> end(&stream, BZ2_bzDecompressEnd);
    stream.next_in = reinterpret_cast<char*>(const_cast<uint8_t*>(data));
    stream.avail_in = unsigned(size);
    std::vector<uint8_t> unpacked;
    int result = BZ_OK;
    for (size_t done = 0; result == BZ_OK && done < limit;) {
        unpacked.resize(std::min(limit, std::max<size_t>(1 << 16, 2 * done)));
        stream.next_out = reinterpret_cast<char*>(unpacked.data() + done);
        stream.avail_out = unsigned(unpacked.size() - done);
        result = BZ2_bzDecompress(&stream);
        size_t now = unpacked.size() - stream.avail_out;
        if (now == done && result == BZ_OK) break; // the data ended
        done = now;
    }
    if (result != BZ_STREAM_END) return {};
    unpacked.resize(unpacked.size() - stream.avail_out);
    return unpacked;
}

ImagePixels DecodeCompact(const uint8_t* block, size_t size) {
    BlockHead head;
    if (MagicOf(block, size) != COMPACT_MAGIC || !Texture_ReadCompactHeader(block, size, head) ||
        !Image_IsPlausible(head.width, head.height, size))
        return {};
    size_t count = size_t(head.width) * size_t(head.height);
    ImagePixels image{std::make_unique_for_overwrite<uint32_t[]>(count), head.width, head.height};
    if (!DecodeStream({block + COMPACT_HEAD, block + size}, image.pixels.get(), image.pixels.get() + count))
        return {};
    return image;
}

} // namespace

ImagePixels Texture_DecodeCompact(const uint8_t* block, size_t size) {
    ImagePixels image;
    if (MagicOf(block, size) == PACKED_MAGIC && size > COMPACT_HEAD) {
        std::vector<uint8_t> unpacked =
            Unpack(block + COMPACT_HEAD, size - COMPACT_HEAD, NumberAt<uint32_t>(block + 8));
        image = DecodeCompact(unpacked.data(), unpacked.size());
    } else {
        image = DecodeCompact(block, size);
    }
    if (!image) OutputConsole.Output("A compact picture is damaged\n");
    return image;
}

// --- all forms --------------------------------------------------------------------------------------------

ImageBlockPixels ImageBlock_Decode(const uint8_t* block, uint32_t size, bool mayShrink) {
    uint32_t magic = MagicOf(block, size);
    if (magic == RAW_MAGIC) {
        BlockHead head;
        if (!ReadRawHead(block, size, head)) return {};
        return {nullptr, block + RAW_HEAD, head.width, head.height};
    }
    ImagePixels image;
    if (magic == PNG_MAGIC) image = ReadImageToRGBA(block, size, mayShrink);
    if (magic == COMPACT_MAGIC || magic == PACKED_MAGIC) image = Texture_DecodeCompact(block, size);
    const uint32_t* pixels = image.pixels.get();
    return {std::move(image.pixels), pixels, image.width, image.height};
}
