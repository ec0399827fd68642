#include "packer/chunks/texture_pages.h"

#include <algorithm>
#include <limits>

namespace packer {

namespace {

// The edge pixels are repeated around each picture, so that smooth drawing never mixes in a neighbour.
constexpr int MARGIN = 2;
constexpr int SMALLEST_SIDE = 64;

} // namespace

DataWriter::Place TexturePages::Add(const Picture& picture, bool trimmed, int freeEdge) {
    if (picture.width < 1 || picture.height < 1) throw PackError("A picture without pixels cannot be packed");
    if (std::max(picture.width, picture.height) > std::numeric_limits<int16_t>::max())
        throw PackError("A picture of " + std::to_string(picture.width) + " x " +
                        std::to_string(picture.height) + " pixels is too large");
    PictureBounds part{0, 0, picture.width - 1, picture.height - 1};
    if (trimmed) {
        part = VisibleBounds(picture);
        if (part.Empty()) part = {0, 0, 0, 0};
    }
    const DataWriter::Place place = writer.NewPlace();
    entries.push_back(
        {place, picture.Part(part.left, part.top, part.right - part.left + 1, part.bottom - part.top + 1),
         part.left, part.top, picture.width, picture.height, MARGIN - freeEdge});
    return place;
}

void TexturePages::WriteEntries() {
    Arrange();
    writer.Chunk("TPAG", [&] {
        writer.UInt32(static_cast<uint32_t>(entries.size()));
        for (const Entry& entry : entries)
            writer.Offset(entry.place);
        for (const Entry& entry : entries) {
            writer.Align();
            writer.Mark(entry.place);
            const int width = entry.picture.width, height = entry.picture.height;
            for (int value : {entry.x, entry.y, width, height, entry.offsetX, entry.offsetY, width, height,
                              entry.fullWidth, entry.fullHeight, entry.page})
                writer.Int16(static_cast<int16_t>(value));
        }
    });
}

void TexturePages::WritePages() {
    writer.Chunk("TXTR", [&] {
        std::vector<DataWriter::Place> blocks;
        std::vector<std::vector<uint8_t>> contents;
        for (const Picture& page : pages)
            contents.push_back(EncodeImageBlock(page, format));
        writer.List(contents, [&](const std::vector<uint8_t>& content) {
            writer.UInt32(0);
            writer.UInt32(0);
            writer.UInt32(static_cast<uint32_t>(content.size()));
            blocks.push_back(writer.OffsetToLater());
        });
        for (size_t i = 0; i < contents.size(); ++i) {
            writer.Align();
            writer.Mark(blocks[i]);
            writer.Bytes(contents[i].data(), contents[i].size());
        }
    });
}

// Tall pictures first, so that each row of a page holds pictures of about one height.
void TexturePages::Arrange() {
    std::vector<Entry*> waiting;
    for (Entry& entry : entries)
        waiting.push_back(&entry);
    std::ranges::stable_sort(waiting, std::greater(), [](const Entry* entry) { return entry->RoomDown(); });

    while (!waiting.empty()) {
        int side = SMALLEST_SIDE;
        while (side < largestSide && !TryPage(waiting, side, false))
            side *= 2;
        if (side >= largestSide) TryPage(waiting, largestSide, true);
        std::erase_if(waiting, [&](Entry* entry) { return entry->page >= 0; });
    }
}

// Places the pictures row by row on a new page; with `partly` those that find room, otherwise all or none.
bool TexturePages::TryPage(const std::vector<Entry*>& waiting, int side, bool partly) {
    const int page = static_cast<int>(pages.size());
    int width = side, height = side;
    if (partly) {
        // A picture larger than a page gets one to its own measure.
        width = std::max(width, waiting[0]->RoomAcross());
        height = std::max(height, waiting[0]->RoomDown());
    }
    std::vector<Entry*> placed;
    int x = 0, top = 0, bottom = 0;
    for (Entry* entry : waiting) {
        if (x + entry->RoomAcross() > width) {
            x = 0;
            top = bottom;
        }
        if (entry->RoomAcross() > width || top + entry->RoomDown() > height) {
            if (partly) continue;
            return false;
        }
        entry->x = x + entry->margin;
        entry->y = top + entry->margin;
        x += entry->RoomAcross();
        bottom = std::max(bottom, top + entry->RoomDown());
        placed.push_back(entry);
    }
    pages.emplace_back(width, height);
    for (Entry* entry : placed) {
        entry->page = page;
        Draw(*entry);
    }
    return true;
}

void TexturePages::Draw(const Entry& entry) {
    const Picture& picture = entry.picture;
    for (int y = -entry.margin; y < picture.height + entry.margin; ++y)
        for (int x = -entry.margin; x < picture.width + entry.margin; ++x)
            pages[entry.page].At(entry.x + x, entry.y + y) =
                picture.At(std::clamp(x, 0, picture.width - 1), std::clamp(y, 0, picture.height - 1));
}

} // namespace packer
