#include "graphics/vertex_buffers/vertex_buffers.h"

#include "support/pictured_game.h"
#include "support/shader_listings.h"
#include "system/machine/release_mode.h"

namespace {

packer::GameBuilder LittleGame() {
    packer::GameBuilder game;
    game.sprites = {{.name = "spr_picture", .frames = {ColourfulPicture()}}};
    game.shaders = {GreyShader("sh_grey")};
    game.rooms = {{.name = "room", .width = 64, .height = 64}};
    return game;
}

Value MakeFormat(std::initializer_list<std::string> elements) {
    Call("vertex_format_begin");
    for (const std::string& element : elements)
        Call(("vertex_format_add_" + element).c_str());
    return Call("vertex_format_end");
}

// With position and colour; x counts the vertices.
void Fill(const Value& buffer, const Value& format, int count) {
    Call("vertex_begin", {buffer, format});
    for (int i = 0; i < count; ++i) {
        Call("vertex_position", {buffer, i, 0});
        Call("vertex_colour", {buffer, 0x0000FF, 0.5});
    }
    Call("vertex_end", {buffer});
}

class VertexBuffers : public testing::Test {
  protected:
    void SetUp() override {
        game.Frames(1);
        recorder.recording = true;
    }
    void TearDown() override {
        Code_SetReleaseMode(true);
        EXPECT_EQ(recorder.mistakes, std::vector<std::string>());
    }
    // The numbers of vertices of the draws that come of it.
    std::vector<int> Submit(int kind) {
        recorder.draws.clear();
        Call("vertex_submit", {buffer, kind, -1});
        VertexBuilder_Flush();
        std::vector<int> counts;
        for (const GpuRecordedDraw& draw : recorder.draws)
            counts.push_back(draw.vertexCount);
        return counts;
    }

    PlayedGame game{LittleGame()};
    GpuRecorder& recorder = static_cast<GpuRecorder&>(*GR_Device());
    const Value plain = MakeFormat({"position", "colour"}), buffer = Call("vertex_create_buffer");
};
using Counts = std::vector<int>;

TEST_F(VertexBuffers, BothKindsOfWritersGiveTheSameBytes) {
    Call("vertex_format_begin");
    for (const char* element : {"position", "colour", "normal", "texcoord"})
        Call((std::string("vertex_format_add_") + element).c_str());
    for (int type : {1, 4, 5, 6})
        Call("vertex_format_add_custom", {type, type == 5 ? 2 : 6});
    const Value format = Call("vertex_format_end");
    EXPECT_EQ(VertexFormat_Find(uint32_t(format.real))->inputs.back().index,
              3); // the fourth texture coordinate
    const struct {
        float position[2] = {1, 2};
        uint32_t colour = 0xFF112233;
        float rest[10] = {3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
        uint32_t word = 0x80402010, bytes = 0x04030201;
    } expected;
    for (bool validating : {true, false}) {
        Code_SetReleaseMode(validating);
        const Value small = Call("vertex_create_buffer_ext", {1});
        Call("vertex_begin", {small, format});
        for (int i = 0; i < 50; ++i) {
            Call("vertex_position", {small, 1, 2});
            Call("vertex_colour", {small, 0x112233, 7});
            Call("vertex_normal", {small, 3, 4, 5});
            Call("vertex_texcoord", {small, 6, 7});
            Call("vertex_float1", {small, 8});
            Call("vertex_float4", {small, 9, 10, 11, 12});
            Call("vertex_argb", {small, 0x80402010});
            Call("vertex_ubyte4", {small, 1, 2, 3, 4});
        }
        Call("vertex_end", {small});
        EXPECT_EQ(Show(Call("vertex_get_number", {small})), "50");
        const uint8_t* bytes = VertexBuffer_Get(int(small.real))->data.get();
        EXPECT_EQ(std::memcmp(bytes + 49 * sizeof expected, &expected, sizeof expected), 0);
    }
}

TEST_F(VertexBuffers, LargeListsAreSplitAndFrozenOnesAreNot) {
    Fill(buffer, plain, 20000);
    EXPECT_EQ(Submit(4), (Counts{16383, 3615})); // without the two that make no triangle
    EXPECT_EQ(recorder.draws[1].As<float>()[0], 16383);
    EXPECT_EQ(Submit(2), (Counts{16384, 3616}));
    EXPECT_EQ(Submit(5), Counts{});
    Call("vertex_freeze", {buffer});
    EXPECT_EQ(Submit(5), Counts{20000});
    recorder.LoseDevice();
    game.Frames(3);
    ASSERT_EQ(Submit(1), Counts{20000});
    EXPECT_EQ(recorder.draws[0].As<float>()[3 * 19999], 19999);
}

TEST_F(VertexBuffers, DeletedFormatsLeaveTheDevice) {
    std::vector<GpuInputLayout> layouts;
    for (int i = 0; i < 10; ++i) {
        const Value format = MakeFormat({"position", "colour"});
        Fill(buffer, format, 1);
        ASSERT_EQ(Submit(1), Counts{1});
        layouts.push_back(recorder.draws[0].layout);
        Call("vertex_format_delete", {format});
    }
    layouts.pop_back(); // it goes when the next format is drawn
    for (GpuInputLayout layout : layouts)
        recorder.DestroyInputLayout(layout);
    EXPECT_EQ(std::exchange(recorder.mistakes, {}).size(), layouts.size()) << "all had gone already";
    Fill(buffer, plain, 1);
    EXPECT_EQ(Submit(1), Counts{1});
}

TEST_F(VertexBuffers, NothingIsReadOrWrittenBeyondTheData) {
    const Value wide = MakeFormat({"position_3d", "normal", "colour", "texcoord"}),
                narrow = MakeFormat({"colour"});
    for (bool validating : {true, false}) {
        Code_SetReleaseMode(validating);
        Call("vertex_begin", {buffer, wide});
        Call("vertex_end", {buffer});
        Call("vertex_begin", {buffer, narrow});
        for (int i = 0; i < 9000; ++i)
            Call("vertex_argb", {buffer, i});
        EXPECT_EQ(Submit(1), Counts{1000});
    }
    const Value small = Call("vertex_create_buffer_ext", {260});
    Call("vertex_begin", {small, narrow});
    for (int i = 0; i < 100; ++i)
        Call("vertex_float4", {small, 1, 2, 3, 4});
    EXPECT_GE(Call("vertex_get_buffer_size", {small}).real, 1600);
    Check({{"vertex_position", {99, 1, 2}, "undefined"},
           {"vertex_submit", {99, 4, -1}, "undefined"},
           {"vertex_freeze", {small}, "-1"}});
}

TEST_F(VertexBuffers, MisuseIsAnError) {
    const Value bare = MakeFormat({"position"}), empty = MakeFormat({});
    const std::string builder = "error: VERTEX BUILDER: ";
    Check({
        {"vertex_format_add_color", {}, "error: vertex_format_add_colour(): haven't started a new format."},
        {"vertex_format_add_custom",
         {1, 1},
         "error: vertex_format_add_custom(): haven't started a new format."},
        {"vertex_format_end",
         {},
         "error: vertex_format_end(): Can't end format, you haven't started one yet."},
        {"vertex_format_begin", {}, "-1"},
        {"vertex_format_begin",
         {},
         "error: vertex_format_begin(): Can't start a new format, still creating another one."},
        {"vertex_format_add_custom", {7, 0}, "error: vertex_format_add_custom(): illegal types"},
        {"vertex_format_add_custom", {6, 15}, "error: vertex_format_add_custom(): illegal usage"},
        {"vertex_get_buffer_size", {buffer}, "32768"},
        {"vertex_position", {buffer, 1, 2}, builder + "Must use vertex_begin() before writing to buffer"},
        {"vertex_submit",
         {buffer, 4, -1},
         "error: vertex_submit: Must finish with vertex_end() before submitting."},
        {"vertex_begin", {buffer, empty}, "error: Illegal vertex format specified"},
        {"vertex_begin", {buffer, plain}, "undefined"},
        {"vertex_position", {buffer, 1}, builder + "Illegal argument count"},
        {"vertex_normal", {buffer, 1, 2, 3}, builder + "Vertex format does not contain selected type.\n\n"},
        {"vertex_argb", {buffer, 1}, "undefined"},
        {"vertex_argb",
         {buffer, 1},
         builder + "element already written, must write the whole vertex first\n\n"},
        {"vertex_end", {buffer}, "error: Must finish writing vertex before end."},
        {"vertex_float2", {buffer, 1, 2}, "undefined"},
        {"vertex_get_number", {buffer}, "1"},
        {"vertex_freeze", {buffer}, "error: vertex_freeze: must end the vertex builder first"},
        {"vertex_format_delete", {plain}, "undefined"},
        {"vertex_argb", {buffer, 1}, builder + "vertex format invalid\n\n"},
        {"vertex_end", {buffer}, "undefined"},
        {"vertex_submit", {buffer, 1, -1}, "error: vertex_submit: vertex format invalid"},
        {"vertex_begin", {buffer, bare}, "undefined"},
        {"vertex_position", {buffer, 1, 2}, "undefined"},
        {"vertex_end", {buffer}, "undefined"},
        {"vertex_submit",
         {buffer, 1, -1},
         "error: vertex_submit: vertex format not supported by fixed function emulation (at a minimum you "
         "need "
         "position and colour)"},
        {"shader_set", {0}, "undefined"},
    });
    EXPECT_EQ(Submit(1), Counts{}); // the shader reads more than a position
    Check({
        {"vertex_freeze", {buffer}, "0"},
        {"vertex_submit", {buffer, 6, -1}, "error: vertex_submit: Primitive type error."},
        {"vertex_begin", {buffer, bare}, "error: Illegal vertex buffer specified"},
        {"vertex_delete_buffer", {buffer}, "undefined"},
        {"vertex_delete_buffer", {buffer}, "error: vertex_delete_buffer: Invalid vertex buffer specified"},
        {"vertex_create_buffer", {}, Show(buffer)},
    });
}

TEST_F(VertexBuffers, VerticesGoThroughByteBuffersUnchanged) {
    constexpr int FIXED = 0, GROW = 1, WRAP = 2, FLOAT = 8;
    Fill(buffer, plain, 5);
    const Value all = Call("buffer_create_from_vertex_buffer", {buffer, WRAP, 1});
    const Value tail = Call("buffer_create_from_vertex_buffer_ext", {buffer, FIXED, 1, 3, 100});
    const Value growing = Call("buffer_create", {1, GROW, 1});
    const Value around = Call("vertex_create_buffer_from_buffer_ext", {all, plain, 48, 3}); // 4, 0, 1
    const std::string copying = "error: buffer_copy_from_vertex_buffer: ",
                      making = "error: vertex_create_buffer_from_buffer_ext: ";
    Check({
        {"buffer_get_size", {tail}, "24"},
        {"buffer_peek", {tail, 12, FLOAT}, "4"},
        {"vertex_get_number", {Call("vertex_create_buffer_from_buffer", {all, plain})}, "5"},
        {"buffer_copy_from_vertex_buffer", {around, 0, 3, growing, 4}, "undefined"},
        {"buffer_peek", {growing, 4, FLOAT}, "4"},
        {"buffer_peek", {growing, 28, FLOAT}, "1"},
        {"buffer_copy_from_vertex_buffer",
         {buffer, 5, 1, growing, 0},
         copying + "Specified start vertex out of range."},
        {"buffer_copy_from_vertex_buffer",
         {buffer, 0, 0, growing, 0},
         copying + "Specified number of verts invalid."},
        {"buffer_copy_from_vertex_buffer",
         {buffer, 0, 1, 99, 0},
         copying + "Illegal Destination Buffer Index"},
        {"vertex_freeze", {buffer}, "0"},
        {"buffer_copy_from_vertex_buffer",
         {buffer, 0, 1, growing, 0},
         copying + "Can't copy from frozen vertex buffer."},
        {"vertex_create_buffer_from_buffer_ext",
         {all, plain, 0, -1},
         making + "could not create vertex buffer"},
        {"vertex_create_buffer_from_buffer_ext",
         {all, plain, 0, 0x20000000},
         making + "could not create vertex buffer"},
        {"vertex_create_buffer_from_buffer_ext",
         {all, MakeFormat({}), 0, 1},
         making + "specified vertex format doesn't exist"},
    });
}

TEST(VertexBufferPictures, ChangingAndFrozenBuffersDraw) {
    PicturedGame game(LittleGame());
    const Value format = MakeFormat({"position", "colour", "texcoord"}),
                buffer = Call("vertex_create_buffer");
    const Value texture = game.SpriteTexture();
    const std::array<float, 4> uvs = game.SpriteCorners();
    auto fill = [&](int left, int slant, int colour) {
        Call("vertex_begin", {buffer, format});
        for (int corner = 0; corner < 4; ++corner) {
            const int right = corner % 2, low = corner / 2;
            Call("vertex_position", {buffer, left + 32 * right + slant * low, 32 * low});
            Call("vertex_colour", {buffer, low ? colour : 0xFFFFFF, 1});
            Call("vertex_texcoord", {buffer, uvs[2 * right], uvs[1 + 2 * low]});
        }
        Call("vertex_end", {buffer});
    };
    auto draw = [&] {
        fill(0, 0, 0xFFFFFF);
        Call("vertex_submit", {buffer, 5, texture});
        fill(32, 0, 0x0000FF);
        Call("vertex_submit", {buffer, 5, 123456789}); // which names no texture
        fill(64, 16, 0xFFFFFF);
        Call("vertex_freeze", {buffer});
        Call("shader_set", {0});
        Call("vertex_submit", {buffer, 5, texture});
        Call("shader_reset");
    };
    EXPECT_TRUE(MatchesStored(game.Drawn(112, 32, draw), "vertex_buffers"));
}

} // namespace
