// Gathers the pictures of a game on a few large ones, the texture pages. Everything that shows a picture
// refers to its entry, which tells where on which page it lies.
#pragma once

#include <vector>

#include "packer/data_writer.h"
#include "packer/image_blocks.h"
#include "packer/picture.h"

namespace packer {

class TexturePages {
  public:
    TexturePages(DataWriter& writer, int largestSide, ImageFormat format)
        : writer(writer), largestSide(largestSide), format(format) {}

    // The place of the entry that will be written for the picture. Trimmed pictures leave their transparent
    // margin behind; the entry remembers how wide it was. Pixels that are free along all edges of a picture
    // count as room between it and its neighbours.
    DataWriter::Place Add(const Picture& picture, bool trimmed = false, int freeEdge = 0);

    void WriteEntries(); // chunk TPAG
    void WritePages();   // chunk TXTR, which the engine reads after it

  private:
    struct Entry {
        DataWriter::Place place;
        Picture picture; // what goes onto the page
        int offsetX, offsetY, fullWidth, fullHeight;
        int margin; // around it on the page
        int x = 0, y = 0, page = -1;

        int RoomAcross() const { return picture.width + 2 * margin; }
        int RoomDown() const { return picture.height + 2 * margin; }
    };

    void Arrange();
    bool TryPage(const std::vector<Entry*>& waiting, int side, bool partly);
    void Draw(const Entry& entry);

    DataWriter& writer;
    int largestSide;
    ImageFormat format;
    std::vector<Entry> entries;
    std::vector<Picture> pages;
};

} // namespace packer
