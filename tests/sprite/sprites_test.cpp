// Sprites on their way out of the data file.
#include <cstring>
#include <functional>

#include <gmock/gmock.h>

#include "core/game_format.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "packer/data_writer.h"
#include "skeleton/skeleton_sprite.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/skeleton_payload.h"
#include "sprite/sprite_maker.h"
#include "sprite/vector/vector_sprites.h"
#include "support/packed_game.h"

using packer::DataWriter;
using testing::ElementsAre;

namespace {

class Sprites : public testing::Test {
  protected:
    ~Sprites() override {
        Sprite_FreeAll();
        LayersEnabled = false;
    }

    void Load(const packer::GameBuilder& game) {
        LayersEnabled = game.layers;
        packed = game.Pack();
        LoadChunk();
    }
    // A file whose first sprite is written by hand, behind its name.
    template<class Write> const CSprite* LoadRecord(bool layers, Write write) {
        LayersEnabled = layers;
        DataWriter writer;
        writer.Chunk("SPRT", [&] {
            writer.List(std::vector<int>{0}, [&](int) {
                writer.Text("by hand");
                write(writer);
            });
        });
        packed = writer.Finish();
        LoadChunk();
        return Sprite_Get(0);
    }
    void LoadChunk() {
        const ByteReader file(packed, "game");
        ByteReader at = file;
        for (at.Seek(8); at.ReadText(4) != "SPRT";)
            at.Skip(at.ReadUInt32());
        const uint32_t length = at.ReadUInt32();
        ASSERT_TRUE(Sprite_Load(file.Range(at.Position(), length, "SPRT"), file));
    }

    std::vector<uint8_t> packed;
};

// All records begin alike.
void WriteHead(DataWriter& writer, int frames, int width = 9, int height = 2) {
    for (int value : {width, height, 1, 7, 1, 0}) // the box: left, right, bottom, top
        writer.Int32(value);
    for (int value : {1, 0, 0, 0, 1, 4, 5}) // transparent, smooth, preload, box mode, precise, origin
        writer.Int32(value);
    writer.Int32(frames);
}

void WriteMasks(DataWriter& writer, int count) {
    writer.Int32(count);
    for (int i = 0; i < count; ++i)
        for (uint8_t byte : {0x80, 0x80, 0x01, 0x00})
            writer.Byte(byte);
}
const Rows MASK = {"#.......#", ".......#."};

constexpr int EXTENDED = -1;
enum { BITMAP, VECTOR, SKELETON };

} // namespace

TEST_F(Sprites, ComeAsTheyWerePacked) {
    packer::GameBuilder game;
    game.sprites = {
        {.name = "spr_ball",
         .frames = {packer::DrawPicture({".........#", "..#......."}),
                    packer::DrawPicture({"#.........", ".........."})},
         .originX = 5,
         .originY = 1,
         .collision = packer::CollisionShape::precise,
         .speed = 12,
         .speedPerGameFrame = true,
         .nineSlice =
             packer::NineSlice{.left = 1, .top = 2, .right = 3, .bottom = 4, .tileModes = {0, 1, 2, 3, 4}}},
        {.name = "spr_wall",
         .frames = {packer::DrawPicture({"##", "##", "##"})},
         .collision = packer::CollisionShape::rotatedRectangle,
         .boxMode = packer::BoxMode::manual,
         .box = {0, 1, 1, 2}}};
    for (bool layers : {true, false}) {
        game.layers = layers;
        Load(game);
        ASSERT_EQ(Sprite_Count(), 2);
        EXPECT_EQ(Sprite_Find("spr_wall"), 1);
        EXPECT_EQ(Sprite_Find("spr_none"), -1);

        CSprite& ball = *Sprite_Get(0);
        EXPECT_STREQ(ball.name, "spr_ball");
        EXPECT_THAT((std::vector{ball.frameCount, ball.width, ball.height, ball.xOrigin, ball.yOrigin,
                                 ball.cullRadius}),
                    ElementsAre(2, 10, 2, 5, 1, 6));
        EXPECT_THAT((std::vector{ball.bbox.left, ball.bbox.top, ball.bbox.right, ball.bbox.bottom}),
                    ElementsAre(0, 0, 9, 1));
        EXPECT_TRUE(ball.precise);
        EXPECT_EQ(ball.playbackSpeed, layers ? 12 : 30);
        EXPECT_EQ(ball.playbackSpeedType, layers ? SPEED_PER_GAME_FRAME : SPEED_PER_SECOND);
        ball.UnpackMasks();
        ASSERT_EQ(ball.masks.count, 2);
        EXPECT_EQ(MaskRows(ball, 0), (Rows{".........#", "..#......."}));
        EXPECT_EQ(MaskRows(ball, 1), (Rows{"#.........", ".........."}));
        ASSERT_EQ(ball.nineSlice != nullptr, layers);
        if (layers) {
            EXPECT_EQ(ball.nineSlice->bottom, 4);
            EXPECT_THAT(ball.nineSlice->tileModes, ElementsAre(0, 1, 2, 3, 4));
        }

        const CSprite& wall = *Sprite_Get(1);
        EXPECT_TRUE(wall.rotatedMask && !wall.precise);
        EXPECT_EQ(wall.bboxMode, BBOX_MANUAL);
        EXPECT_THAT((std::vector{wall.bbox.left, wall.bbox.top, wall.bbox.right, wall.bbox.bottom}),
                    ElementsAre(0, 1, 1, 2));
    }
}

TEST_F(Sprites, AreFoundUntilTheyAreDeleted) {
    packer::GameBuilder game;
    for (const char* name : {"spr_a", "spr_b", "spr_a"})
        game.sprites.push_back({.name = name, .frames = {packer::DrawPicture({"#"})}});
    Load(game);
    EXPECT_TRUE(Sprite_Delete(0));
    EXPECT_FALSE(Sprite_Delete(0));
    EXPECT_FALSE(Sprite_Delete(3));
    EXPECT_EQ(Sprite_Get(0), nullptr);
    EXPECT_STREQ(Sprite_GetName(0), "<undefined>");
    EXPECT_EQ(Sprite_Count(), 2);
    EXPECT_EQ(Sprite_Find("spr_a"), 2) << "another one has the same name";
    EXPECT_TRUE(Sprite_Delete(2));
    EXPECT_EQ(Sprite_Find("spr_a"), -1);
}

TEST_F(Sprites, AreReadFromEveryShapeOfRecord) {
    struct Case {
        const char* name;
        bool layers;
        std::function<void(DataWriter&)> write;
        int frames; // -1: the record is refused
        int masks;
    };
    const Case cases[] = {
        {"the oldest form", false,
         [](DataWriter& writer) {
             WriteHead(writer, 2);
             writer.Zeros(8);
             WriteMasks(writer, 1);
         },
         2, 1},
        {"with the frames counted behind the head", true,
         [](DataWriter& writer) {
             WriteHead(writer, 0);
             writer.Int32(3);
             writer.Zeros(12);
             WriteMasks(writer, 3);
         },
         3, 3},
        {"a later form in an older game", false,
         [](DataWriter& writer) {
             WriteHead(writer, EXTENDED);
             writer.Int32(1);
             writer.Int32(BITMAP);
             WriteMasks(writer, 0);
         },
         0, 0},
        {"the first of the later forms", true,
         [](DataWriter& writer) {
             WriteHead(writer, EXTENDED);
             writer.Int32(1);
             writer.Int32(BITMAP);
             writer.Zeros(8);
             writer.Int32(1);
             writer.Zeros(4);
             WriteMasks(writer, 1);
         },
         1, 1},
        {"more masks than the file has", false,
         [](DataWriter& writer) {
             WriteHead(writer, 0);
             writer.Int32(1000);
         },
         -1, 0},
        {"more frames than the file has", false, [](DataWriter& writer) { WriteHead(writer, 1000000); }, -1,
         0},
        {"a negative size", false,
         [](DataWriter& writer) {
             WriteHead(writer, 0, -9, 2);
             WriteMasks(writer, 0);
         },
         -1, 0},
        {"an unknown kind", true,
         [](DataWriter& writer) {
             WriteHead(writer, EXTENDED);
             writer.Int32(1);
             writer.Int32(3);
             writer.Zeros(100);
         },
         -1, 0},
    };
    for (const Case& test : cases) {
        CSprite* sprite = const_cast<CSprite*>(LoadRecord(test.layers, test.write));
        ASSERT_EQ(sprite != nullptr, test.frames >= 0) << test.name;
        if (!sprite) continue;
        EXPECT_EQ(sprite->frameCount, test.frames) << test.name;
        sprite->UnpackMasks();
        ASSERT_EQ(sprite->masks.count, test.masks) << test.name;
        if (test.masks == 0) continue;
        EXPECT_EQ(MaskRows(*sprite, test.masks - 1), MASK) << test.name;
    }
}

namespace {

void WriteMatrix(DataWriter& writer, float x, float y) {
    for (float number : {1.0f, 0.0f, x, 0.0f, 1.0f, y, 0.0f, 0.0f, 1.0f})
        writer.Float(number);
}

void WriteBounds(DataWriter& writer, int left, int right, int top, int bottom) {
    for (int side : {left, right, top, bottom}) // in twentieths of a pixel
        writer.Int32(side * 20);
}

// A picture with a palette and a triangle that is filled with it, and with a gradient, in one frame.
void WriteVectorData(DataWriter& writer, bool withMasks) {
    writer.UInt32(0x80000003);
    writer.Int32(5); // version
    writer.Bytes("tab", 3);
    writer.Byte(0);

    writer.Int32(2);
    for (int value : {2, 70, 5, 2, 1}) // a bitmap with the id 70, with a palette, 2 x 1
        writer.Int32(value);
    for (int length : {4, 0, 8})
        writer.Int32(length);
    for (uint8_t byte : {1, 0, 0, 0, 0x10, 0x20, 0x30, 0xFF, 0x40, 0x50, 0x60, 0x80})
        writer.Byte(byte);

    for (int value : {1, 71, 0, 0, 0, 0, 1, 2, 1, 1}) // a shape of one group: two fills, a line, a subshape
        writer.Int32(value);
    for (int value : {3, 0, 70})
        writer.Int32(value);
    WriteMatrix(writer, 0, 0);
    writer.Int32(2);
    writer.Int32(0);
    WriteMatrix(writer, 0, 0);
    writer.Int32(2);
    for (uint32_t value : {0u, 0xFF000000u, 128u, 0xFF0000FFu})
        writer.UInt32(value);
    writer.UInt32(0xFF00FF00); // the line's colour
    for (int value : {0, 1, -1, 3, 0, 1, 0, 0, 1, 3})
        writer.Int32(value);
    for (float value : {0.0f, 0.0f, 100.0f, 0.0f, 0.0f, 100.0f})
        writer.Float(value);
    for (int value : {0, 1, 2, 1, 2})
        writer.Int32(value);
    for (float value : {-1.0f, -1.0f, 1.0f, -1.0f, -1.0f, 1.0f})
        writer.Float(value);

    writer.Int32(0); // the timeline
    writer.Int32(1);
    WriteBounds(writer, 0, 6, 0, 5);
    for (int value : {withMasks ? 1 : 0, 4, 3})
        writer.Int32(value);
    writer.Int32(1);
    WriteBounds(writer, 1, 6, 2, 5);
    for (int value : {1, 1, 7, 0, 256, 256, 256, 256, 0, 0, 0, 0})
        writer.Int32(value);
    WriteBounds(writer, 0, 5, 0, 5);
    WriteMatrix(writer, 40, 60);
    if (!withMasks) return;
    writer.Int32(3);
    for (uint8_t run : {4, 0x82, 3, 0}) // five empty pixels, three solid ones, four empty ones
        writer.Byte(run);
}

} // namespace

TEST_F(Sprites, HoldVectorShapes) {
    for (bool withMasks : {true, false}) {
        const CSprite* sprite = LoadRecord(true, [&](DataWriter& writer) {
            WriteHead(writer, EXTENDED);
            writer.Int32(1);
            writer.Int32(VECTOR);
            writer.Zeros(8);
            writer.Int32(1);
            WriteVectorData(writer, withMasks);
        });
        ASSERT_TRUE(sprite && sprite->vector);
        EXPECT_THAT((std::vector{sprite->frameCount, sprite->width, sprite->height, sprite->xOrigin}),
                    withMasks ? ElementsAre(1, 4, 3, 4) : ElementsAre(1, 6, 5, 4));
        EXPECT_EQ(sprite->bbox.right, 6);
        ASSERT_EQ(sprite->masks.count, withMasks);
        if (withMasks) {
            EXPECT_EQ(MaskRows(*sprite, 0), (Rows{"....", ".###", "...."}));
        }

        const std::vector<VectorItem>& items = sprite->vector->items;
        ASSERT_EQ(items.size(), 2u);
        const VectorStyleGroup& group = items[1].groups.at(0);
        EXPECT_EQ(group.fills.at(0).bitmapItem, 0);
        EXPECT_EQ(group.lineColours.at(0), 0xFF00FF00);
        const VectorMesh& area = group.subshapes.at(0).area;
        EXPECT_EQ(area.points.at(2).y, 100);
        EXPECT_EQ(area.triangles.at(0)[2], 2);
        EXPECT_EQ(area.fringeOffsets.at(1).x, 1);
        EXPECT_EQ(sprite->vector->timeline.frames.at(0).objects.at(0).matrix[5], 60);
        EXPECT_EQ(sprite->GetFrameBounds(0).top, 2);

        const auto pixel = [](const VectorTexture& texture, int index) {
            const TextureD3D* record = GR_Texture_GetTexture(texture.Id());
            return record ? reinterpret_cast<const uint32_t*>(record->pixels.get())[index] : 0;
        };
        EXPECT_EQ(pixel(items[0].texture, 0), 0x80405060);
        EXPECT_EQ(pixel(items[0].texture, 1), 0xFF102030);
        EXPECT_EQ(pixel(group.fills[1].ramp, 64), 0xFE00007F) << "each channel is rounded down twice";
        EXPECT_EQ(pixel(group.fills[1].ramp, 200), 0xFF0000FF);
    }
}

TEST_F(Sprites, HaveSkeletonsInEveryVersionOfTheirRecord) {
    const std::string json = R"({"bones": [{"name": "root"}]})", atlas = "one.png\n\ntwo.png";
    const std::vector<uint8_t> png = packer::EncodePng(packer::Picture(4, 2));
    const auto writeTexts = [&](DataWriter& writer) {
        for (const std::string& text : {json, atlas}) {
            SkeletonTextKey key;
            for (char letter : text)
                writer.Byte(uint8_t(letter + key.Next()));
        }
    };
    for (int version : {1, 3, 4}) {
        const CSprite* sprite = LoadRecord(false, [&](DataWriter& writer) {
            WriteHead(writer, EXTENDED);
            for (int value : {1, int(SKELETON), version, 0, int(json.size()), int(atlas.size())})
                writer.Int32(value);
            if (version == 1) {
                for (int value : {int(png.size()), 4, 2})
                    writer.Int32(value);
                writeTexts(writer);
            } else {
                writer.Int32(1);
                writeTexts(writer);
                for (int value : {4, 2, int(png.size())})
                    writer.Int32(value);
            }
            writer.Bytes(png.data(), png.size());
        });
        ASSERT_TRUE(sprite);
        EXPECT_EQ(sprite->frameCount, SKELETON_FRAME_COUNT);
        ASSERT_EQ(sprite->skeleton != nullptr, version <= 3);
        if (!sprite->skeleton) continue;
        ASSERT_EQ(sprite->skeleton->atlas.pages.size(), 2u);
        for (const rig::AtlasPage& page : sprite->skeleton->atlas.pages) { // the last picture serves the rest
            EXPECT_EQ(page.width, 4);
            EXPECT_TRUE(GR_Texture_Exists(page.texture));
        }
    }
}

// Every word of good records in turn becomes something else. The sprite may be lost, but nothing else
// happens.
TEST_F(Sprites, SurviveAnyWrongWord) {
    const auto damage = [this] {
        const std::vector<uint8_t> good = packed;
        const uint32_t size = uint32_t(good.size());
        for (size_t at = 0x10; at + 4 <= good.size(); at += 4)
            for (uint32_t word : {0u, 1u, 0x7FFFFFFFu, 0xFFFFFFFFu, size - 2, uint32_t(at)}) {
                packed = good;
                std::memcpy(&packed[at], &word, sizeof word);
                const ByteReader file(packed, "game");
                try {
                    Sprite_Load(file.Range(0x10, size - 0x10, "SPRT"), file);
                } catch (const DamagedData&) {
                }
                for (int index = 0; index < Sprite_TableSize(); ++index)
                    if (CSprite* sprite = Sprite_Get(index)) sprite->UnpackMasks();
            }
    };
    testing::internal::CaptureStdout(); // each loss is said
    LoadRecord(true, [](DataWriter& writer) {
        WriteHead(writer, EXTENDED);
        writer.Int32(1);
        writer.Int32(VECTOR);
        writer.Zeros(8);
        writer.Int32(1);
        WriteVectorData(writer, true);
    });
    damage();
    LoadRecord(true, [](DataWriter& writer) {
        WriteHead(writer, 0);
        writer.Int32(3);
        writer.Zeros(12);
        WriteMasks(writer, 3);
    });
    damage();
    EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::HasSubstr("Sprite 0 is damaged: "));
}
