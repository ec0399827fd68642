#include "packer/picture.h"

#include <gmock/gmock.h>

using testing::ElementsAreArray;

namespace {

struct Edge {
    const char* what;
    std::vector<uint32_t> before, after;
};

TEST(Picture, GivesEmptyPixelsTheColourBesideThem) {
    constexpr uint32_t WHITE = 0xFFFFFFFF, EMPTY_WHITE = 0xFFFFFF, BLACK = 0xFF000000;
    const Edge cases[] = {
        {"black", {WHITE, 0, 0, 0}, {WHITE, EMPTY_WHITE, 0, 0}},
        {"of several colours", {WHITE, 0x10, 0x2000, BLACK}, {WHITE, EMPTY_WHITE, 0, BLACK}},
        {"white", {BLACK, EMPTY_WHITE, EMPTY_WHITE}, {BLACK, 0, EMPTY_WHITE}},
        {"with colours multiplied by their alpha", {WHITE, 0x80404040, 0}, {WHITE, 0x80404040, 0}},
    };
    for (const Edge& edge : cases) {
        packer::Picture picture(int(edge.before.size()), 1);
        picture.pixels = edge.before;
        packer::FillClearEdges(picture);
        EXPECT_THAT(picture.pixels, ElementsAreArray(edge.after)) << edge.what;
    }
}

} // namespace
