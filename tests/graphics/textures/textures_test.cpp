#include "graphics/textures/textures.h"

#include <gmock/gmock.h>

#include "graphics/builtin_tables.h"
#include "graphics/drawing/textured_quads.h"
#include "graphics/images/bitmaps.h"
#include "graphics/images/builtin_images.h"
#include "graphics/images/image_blocks.h"
#include "graphics/loaded_pictures.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_pixels.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"
#include "support/runtime_error.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class Textures : public RecordedDrawing {
  protected:
    void TearDown() override {
        TexturePages_Init();
        TextureGroup_Init();
        TextureDebugMessageLevel = 0;
        RecordedDrawing::TearDown();
    }
    static ScopedValue Call(std::string_view name, const auto&... arguments) {
        return CallBuiltin(Texture_Builtins(), name, arguments...);
    }
    const GpuTextureDescription& Description(int id) {
        return *recorder->DescriptionOf(GR_Texture_GetTexture(id)->gpu->texture);
    }
};

int MakeTexture(int width, int height, uint32_t colour = 0xFFFFFFFF) {
    const std::vector<uint32_t> pixels(size_t(width) * size_t(height), colour);
    return GR_Texture_CreateFromMemory(width, height, pixels.data(), pixels.size() * 4);
}

// --- the table --------------------------------------------------------------------------------------------

TEST_F(Textures, ArePaddedAndTheirIdsUsedAgain) {
    std::vector<uint32_t> pixels(100 * 60);
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = uint32_t(i);
    int id = GR_Texture_CreateFromMemory(100, 60, pixels.data(), pixels.size() * 4);
    const TextureD3D& texture = *GR_Texture_GetTexture(id);
    EXPECT_EQ(texture.width, 128);
    EXPECT_EQ(texture.height, 64);
    EXPECT_EQ(Call("texture_get_width", Real(id)).real, 0.78125);
    EXPECT_EQ(Call("texture_get_height", Real(id)).real, 0.9375);
    EXPECT_EQ(Call("texture_get_width", Real(12345)).real, 1);
    auto at = [&](int x, int y) { return reinterpret_cast<uint32_t*>(texture.pixels.get())[128 * y + x]; };
    EXPECT_EQ(at(100, 7), pixels[799]) << "the last column once more";
    EXPECT_EQ(at(5, 60), pixels[5905]) << "the last row once more";
    EXPECT_EQ(at(100, 60), pixels.back());

    int next = MakeTexture(1, 1);
    GR_Texture_Free(id);
    EXPECT_FALSE(GR_Texture_Exists(id));
    EXPECT_EQ(MakeTexture(2, 2), id);
    EXPECT_NE(next, id);

    const uint8_t alpha[] = {0, 128, 255, 7};
    CBitmap32 bitmap(3, 1, 0x123456);
    EXPECT_EQ(GR_Texture_GetEntry(GR_Texture_CreateFromAlpha(4, 1, alpha))->width, 4);
    EXPECT_EQ(GR_Texture_GetEntry(GR_Texture_CreateFromBitmap32(&bitmap))->texelWidth, 0.25f);
    EXPECT_EQ(GR_Texture_CreateFromBitmap32(nullptr), -1);
    EXPECT_EQ(GR_Texture_CreateFromMemory(4, 4, alpha, 4), -1) << "neither pixels nor an encoded picture";
    EXPECT_EQ(GR_Texture_Create(40000, 10, true), -1);
}

TEST_F(Textures, TellDevelopersWhatComesAndGoes) {
    int id = MakeTexture(5, 5);
    Call("texture_debug_messages", Real(2));
    testing::internal::CaptureStdout();
    EXPECT_FALSE(Call("texture_is_ready", Real(id)).real);
    Call("texture_prefetch", Real(id));
    EXPECT_TRUE(Call("texture_is_ready", Real(id)).real);
    Call("texture_flush", Real(id));
    EXPECT_FALSE(Call("texture_is_ready", Real(id)).real);
    std::string number = std::to_string(id);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Texture unpacked - Group: None, Texture ID: " + number +
                  ", Width: 8, Height 8\nTexture flushed - Group: None, Texture ID: " + number +
                  ", Width: 8, Height 8\n");
}

TEST_F(Textures, GlobalScaleTakesPowersOfTwo) {
    for (int wrong : {3, 0, -4})
        EXPECT_EQ(ErrorOf(Texture_Builtins(), "texture_global_scale", Real(wrong)),
                  "texture global scale needs to be a positive power of 2 integer (i.e. 1, 2, 4, 8....)");
    Call("texture_global_scale", Real(4));
    EXPECT_EQ(TextureGlobalScale, 4);
    TextureGlobalScale = 1;
}

// --- on the device ----------------------------------------------------------------------------------------

TEST_F(Textures, MipLevelsFollowTheStageThatDraws) {
    int id = MakeTexture(64, 64);
    TextureD3D* texture = GR_Texture_GetTexture(id);
    auto levelsWith = [&](int mode) {
        TextureD3D_EnsureGPU(texture, false, mode);
        return Description(id).levels;
    };
    EXPECT_EQ(levelsWith(0), 1);
    EXPECT_EQ(levelsWith(1), 7);
    EXPECT_EQ(levelsWith(2), 1) << "it is not marked";
    texture->flags |= TEXTURE_HAS_MIPS;
    texture->mipRequest = 2;
    EXPECT_EQ(levelsWith(2), 3);
    EXPECT_EQ(levelsWith(-1), 3) << "whatever there is will do";

    TextureD3D* dot = GR_Texture_GetTexture(MakeTexture(1, 1));
    TextureD3D_EnsureGPU(dot, false, 1);
    recorder->ClearRecord();
    TextureD3D_EnsureGPU(dot, false, 1);
    EXPECT_THAT(recorder->calls, testing::IsEmpty()) << "one texel has all the levels that it can have";
}

TEST_F(Textures, WhatIsDrawnIntoIsNeitherFreedNorDrawn) {
    int surface = GR_Surface_Create(16, 16), id = GR_Surface_GetTexture(surface);
    GR_Surface_SetTarget(0, surface);
    EXPECT_EQ(ErrorOf([&] { GR_Texture_Free(id); }),
              "Cannot free this surface - call surface_reset_target before calling surface_free\n");
    EXPECT_TRUE(GR_Texture_Exists(id));
    testing::internal::CaptureStdout();
    GR_SetTexture(0, GR_Texture_GetTexture(id));
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Trying to set texture that is also bound as depth buffer - bailing...\n");
    GR_Surface_ResetTarget();
}

TEST_F(Textures, OneTooLargeIsToldOnce) {
    std::vector<uint8_t> block =
        packer::EncodeImageBlock(packer::Picture(16500, 1), packer::ImageFormat::raw);
    int id = GR_Texture_CreateFromEncoded(block.data(), block.size(), "picture");
    testing::internal::CaptureStdout();
    for (int i = 0; i < 3; ++i)
        TextureD3D_Prefetch(GR_Texture_GetTexture(id));
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Attempting to create a texture of size 16500 x 1 in SetupD3DTexture, this is bigger than the "
              "maximum allowable dimension (16384)\n\n");
}

TEST_F(Textures, FlushingAllKeepsWhatIsNowhereElse) {
    int surface = GR_Surface_Create(4, 4);
    GR_Surface_SetTarget(0, surface);
    GR_Draw_Clear(0xFF112233);
    auto drawWithoutTexture = [] {
        GR_Draw_PrimitiveBegin(POINT_LIST, -1);
        GR_Draw_Vertex(1, 1);
        GR_Draw_PrimitiveEnd();
        VertexBuilder_Flush();
    };
    drawWithoutTexture();
    CallBuiltin(GpuState_Builtins(), "draw_texture_flush");
    drawWithoutTexture();
    auto draws = TakeDraws();
    EXPECT_EQ(draws.at(1).targets, draws.at(0).targets);
    EXPECT_EQ(draws[1].textures, draws[0].textures);
    GR_Surface_ResetTarget();
    TextureD3D* picture = GR_Texture_GetTexture(GR_Surface_GetTexture(surface));
    EXPECT_EQ(GR_Texture_ReadPixels(picture, 0, 0, 1, 1)[0], 0xFF112233);
}

// --- texture pages ----------------------------------------------------------------------------------------

TEST_F(Textures, PagesAndTheirPicturesComeFromTheDataFile) {
    packer::Picture dot(6, 5);
    dot.At(2, 3) = dot.At(3, 3) = 0xFF112233;
    LoadedPictures pictures({{"the_dot", dot}, {"sheet", packer::Picture(250, 250, 0xFF0000FF), false}});
    const TPageEntry* entry = EmbeddedImage_Find("dot", true);
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(EmbeddedImage_Find("dot"), nullptr);
    EXPECT_EQ(entry->xOffset, 2);
    EXPECT_EQ(entry->yOffset, 3);
    EXPECT_EQ(entry->fullWidth, 6);
    ASSERT_TRUE(GR_Texture_Exists(entry->texture));
    EXPECT_NE(entry->texture, pictures["sheet"]->texture);

    // To game code the entry's address is a texture. Other numbers are none, wherever they point.
    auto handle = reinterpret_cast<int64_t>(entry);
    EXPECT_EQ(Texture_FromHandle(handle), entry->texture);
    EXPECT_EQ(Texture_FromHandle(handle + 2), -1);
    EXPECT_EQ(Texture_FromHandle(entry->texture), entry->texture);
    EXPECT_EQ(Texture_FromHandle(16384), -1);
    double width = GR_Texture_GetTexture(entry->texture)->width;
    EXPECT_THAT(
        RealsOf(Call("texture_get_uvs", ScopedValue::Owning(RValue::Ptr(const_cast<TPageEntry*>(entry))))),
        ElementsAre(entry->x / width, entry->y / width, (entry->x + 2) / width, (entry->y + 1) / width, 2, 3,
                    2 / 6.0, 1 / 5.0));
    EXPECT_THAT(RealsOf(Call("texture_get_uvs", Real(entry->texture))), ElementsAre(0, 0, 1, 1, 0, 0, 1, 1));

    OwnedPageEntry own = TexturePage_NewEntry();
    auto ownHandle = reinterpret_cast<int64_t>(own.get());
    TexturePages_Init();
    EXPECT_EQ(TexturePage_FindEntry(handle), nullptr) << "the next game has none of the last one's";
    EXPECT_NE(TexturePage_FindEntry(ownHandle), nullptr);
    own.reset();
    EXPECT_EQ(TexturePage_FindEntry(ownHandle), nullptr);
}

TEST_F(Textures, DamagedRecordsLeaveEmptySlots) {
    packer::DataWriter writer;
    std::vector<uint8_t> picture = packer::EncodePng(packer::Picture(4, 4));
    auto entry = writer.NewPlace(), block = writer.NewPlace();
    writer.Chunk("TPAG", [&] {
        writer.UInt32(2);
        writer.Offset(entry);
        writer.UInt32(0x7FFFFFFF);
        writer.Mark(entry);
        for (int i = 0; i < 11; ++i)
            writer.Int16(4); // the last one names the page
    });
    writer.Chunk("TXTR", [&] {
        writer.UInt32(4);
        auto first = writer.OffsetToLater(), second = writer.OffsetToLater();
        writer.UInt32(0xFFFFFFF0);
        auto withoutLength = writer.OffsetToLater();
        for (auto [record, mips, length] : {std::tuple(first, 2u, uint32_t(picture.size())),
                                            {second, 0u, 1u << 30},
                                            {withoutLength, 0u, 0u}}) {
            writer.Mark(record);
            writer.UInt32(0);
            writer.UInt32(mips);
            writer.UInt32(length);
            writer.Offset(block);
        }
        writer.Mark(block);
        writer.Bytes(picture.data(), picture.size());
    });
    PackedGame game(writer.Finish());
    testing::internal::CaptureStdout();
    EXPECT_TRUE(TexturePages_LoadEntries(game.Chunk("TPAG"), game.File()));
    EXPECT_TRUE(Texture_Load(game.Chunk("TXTR"), game.File()));
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::AllOf(HasSubstr("A picture's place on its texture page is lost"),
                               HasSubstr("Texture page 1 is lost"), HasSubstr("Texture page 2 is lost"),
                               HasSubstr("what!!!!\n")));
    EXPECT_EQ(GR_Texture_GetTexture(TexturePage_GetTexture(0))->mipRequest, 2);
    EXPECT_EQ(TexturePage_GetTexture(1), -1);
    EXPECT_EQ(TexturePage_GetTexture(2), -1);
    EXPECT_EQ(GR_Texture_GetTexture(TexturePage_GetTexture(3))->width, 4) << "a picture knows its own end";
    EXPECT_EQ(TexturePage_At(game.File(), 0), nullptr);
}

TEST_F(Textures, ADamagedPictureIsCalledByItsName) {
    const uint8_t cutOff[] = {'R', 'A', 'W', ' '};
    testing::internal::CaptureStdout();
    GR_Texture_CreateFromEncoded(cutOff, sizeof cutOff, "splash.png");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "an error occured: splash.png is damaged\n");
}

TEST_F(Textures, ManyPagesComeAsTheyWouldOneByOne) {
    std::vector<NamedPicture> list;
    for (uint32_t number = 0; number < 8; ++number) { // each fills a page
        packer::Picture picture(250, 250);
        for (uint32_t& pixel : picture.pixels)
            pixel = 0xFF000000 | (uint32_t(&pixel - picture.pixels.data()) * (number + 1) * 2654435761 >> 8);
        list.push_back({std::to_string(number), picture});
    }
    const LoadedPictures pictures(list);
    std::vector<TextureD3D*> pages;
    for (const NamedPicture& picture : list)
        pages.push_back(GR_Texture_GetTexture(pictures[picture.name.c_str()]->texture));
    const_cast<uint8_t*>(pages[3]->block)[pages[3]->blockSize / 2] ^= 0xFF;
    pages.push_back(pages[5]); // nobody needs it twice
    TextureD3D_Prefetch(pages[6]);

    Call("texture_debug_messages", Real(2));
    const auto prefetch = [&](const auto& action) {
        testing::internal::CaptureStdout();
        recorder->ClearRecord();
        action();
        std::vector<std::vector<uint32_t>> pixels;
        for (TextureD3D* page : pages)
            if (page->gpu)
                GR_Device()->ReadTexture(page->gpu->texture, {0, 0, page->width, page->height},
                                         pixels.emplace_back(page->width * page->height).data(),
                                         page->width * 4);
        const auto uploads = std::ranges::count_if(
            recorder->calls, [](const std::string& call) { return call.starts_with("write texture"); });
        std::ranges::for_each(pages, TextureD3D_Flush);
        TextureD3D_Prefetch(pages[6]);
        return std::tuple(testing::internal::GetCapturedStdout(), pixels, uploads);
    };
    const auto oneByOne = prefetch([&] { std::ranges::for_each(pages, TextureD3D_Prefetch); });
    EXPECT_THAT(std::get<0>(oneByOne), HasSubstr("a PNG error occured"));
    EXPECT_EQ(std::get<2>(oneByOne), 6);
    EXPECT_EQ(prefetch([&] { TextureD3D_PrefetchAll(pages); }), oneByOne);
}

TEST_F(Textures, GroupsAreFoundByName) {
    packer::DataWriter writer;
    writer.Chunk("TGIN", [&] {
        writer.UInt32(1);
        writer.List(std::vector<const char*>{"level", "empty", "bare"}, [&](const char* name) {
            writer.Text(name);
            if (name[0] == 'b') {
                for (int i = 0; i < 5; ++i)
                    writer.NoOffset();
                return;
            }
            std::vector<packer::DataWriter::Place> lists;
            for (int i = 0; i < 5; ++i)
                lists.push_back(writer.OffsetToLater());
            bool full = name[0] == 'l';
            for (int i = 0; i < 5; ++i) {
                writer.Mark(lists[size_t(i)]);
                writer.UInt32(full ? 2 : 0);
                if (!full) continue;
                writer.UInt32(i == 0 ? 0 : uint32_t(10 * i));
                writer.UInt32(i == 0 ? 77 : uint32_t(10 * i + 1)); // there is no page 77
            }
        });
    });
    PackedGame groups(writer.Finish());
    LoadedPictures pictures({{"a", packer::Picture(9, 9)}});
    EXPECT_TRUE(TextureGroup_Load(groups.Chunk("TGIN"), groups.File()));

    int page = pictures["a"]->texture;
    ScopedValue level("level"), empty("empty"), bare("bare"), lost("lost");
    EXPECT_THAT(RealsOf(Call("texturegroup_get_textures", level)), ElementsAre(page));
    EXPECT_THAT(RealsOf(Call("texturegroup_get_sprites", level)), ElementsAre(10, 11));
    EXPECT_THAT(RealsOf(Call("texturegroup_get_fonts", level)), ElementsAre(30, 31));
    EXPECT_THAT(RealsOf(Call("texturegroup_get_tilesets", level)), ElementsAre(40, 41));
    EXPECT_THAT(RealsOf(Call("texturegroup_get_tilesets", lost)), ElementsAre());
    EXPECT_EQ(ErrorOf(Texture_Builtins(), "texturegroup_get_fonts"),
              "texturegroup_get_fonts() - needs the name of the texture group");

    EXPECT_FALSE(Call("texture_is_ready", level).real);
    Call("texture_debug_messages", Real(1));
    testing::internal::CaptureStdout();
    Call("texture_prefetch", level);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                HasSubstr("Texture unpacked - Group: \"level\", Texture ID"));
    EXPECT_TRUE(Call("texture_is_ready", level).real);
    EXPECT_TRUE(Call("texture_is_ready", empty).real);
    EXPECT_TRUE(Call("texture_is_ready", bare).real);
    testing::internal::CaptureStdout();
    EXPECT_FALSE(Call("texture_is_ready", lost).real);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "texture_is_ready(): Texture group lost not found\n");
}

// --- the program's own pictures ---------------------------------------------------------------------------

TEST_F(Textures, TheProgramBringsItsOwnPictures) {
    for (int i = 0; i < BUILTIN_IMAGE_COUNT; ++i) {
        TextureD3D* texture = BuiltinImage_Decode(i);
        ASSERT_NE(texture, nullptr) << i;
        EXPECT_EQ(texture->width, i == BUILTIN_SPLASH ? 1920 : i == BUILTIN_DEBUG_LETTERS ? 256 : 64) << i;
        TextureD3D_Prefetch(texture);
        EXPECT_TRUE(texture->gpu) << i;
        TextureD3D_Free(texture);
    }
    EXPECT_EQ(BuiltinImage_Decode(BUILTIN_IMAGE_COUNT), nullptr);

    // Every visible character has a picture where the tables say.
    auto hasInk = [](const ImageBlockPixels& page, int x, int y, int width, int height) {
        auto pixels = static_cast<const uint32_t*>(page.pixels);
        for (int row = y; row < y + height; ++row)
            for (int column = x; column < x + width; ++column)
                if (pixels[row * page.width + column] >> 24 > 100) return true;
        return false;
    };
    auto block = BuiltinImage_GetBlock(BUILTIN_DEBUG_LETTERS);
    ImageBlockPixels letters = ImageBlock_Decode(block.data(), uint32_t(block.size()), false);
    BuiltinFontPage font = BuiltinImage_GetFontPage();
    ImageBlockPixels page = ImageBlock_Decode(font.block.data(), uint32_t(font.block.size()), false);
    ASSERT_EQ(font.glyphs.size(), 96);
    for (int character = 33; character < 127; ++character) {
        DebugGlyph glyph = BuiltinImage_GetDebugGlyph(character);
        EXPECT_TRUE(hasInk(letters, glyph.x, glyph.y, glyph.width, glyph.height)) << char(character);
        const BuiltinFontGlyph& letter = font.glyphs[size_t(character - 32)];
        EXPECT_EQ(letter.character, character);
        EXPECT_TRUE(hasInk(page, letter.x, letter.y, letter.width, letter.height)) << char(character);
    }
}

} // namespace
