#include "graphics/shaders/shaders.h"

#include <gmock/gmock.h>

#include "graphics/drawing/vertex_batcher.h"
#include "support/packed_game.h"
#include "support/pictured_game.h"
#include "support/shader_listings.h"

namespace {

using testing::HasSubstr;

enum Shaders { GREY, BLUR, PALETTE, LIT, UNIFORMS, ROW_MAJOR, COMPLAINING, MISSING, INCOMPATIBLE };

const char* const UNIFORM_LIST = R"(
    uniform _scalar, float, cb0[0].y
    uniform pair, float2, cb0[0].z
    uniform whole, int3, cb0[1]
    uniform flag, bool, cb0[1].w
    uniform weights, float[4], cb0[2]
    uniform points, int2[2], cb0[6]
    uniform colours, float4[2], cb0[8]
    uniform turn, float4x4, cb0[10]
    uniform couple, float[2], cb0[14]
    uniform overhanging, float4[2], cb0[15])";

// One directional light, as the engine hands it over.
const std::string LIT_VERTEX_STAGE = R"(vs_4_0
    uniform zv_Matrices, float4x4[5], cb0[0]
    uniform zv_AmbientColour, float4, cb1[0]
    uniform zv_LightingEnabled, bool, cb1[1]
    uniform zv_Lights_Direction, float4[8], cb1[2]
    uniform zv_Lights_Colour, float4[8], cb1[10]
    dcl_constantbuffer cb0[20]
    dcl_constantbuffer cb1[18]
    dcl_input v0.xyzw, POSITION0
    dcl_input v1.xyz, NORMAL0
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    dcl_temps 2
    dp4 o0.x, v0.xyzw, cb0[16].xyzw
    dp4 o0.y, v0.xyzw, cb0[17].xyzw
    dp4 o0.z, v0.xyzw, cb0[18].xyzw
    dp4 o0.w, v0.xyzw, cb0[19].xyzw
    mov r0.xyzw, cb1[0].xyzw
    mov r1.x, l(0)
    loop
      ige r1.y, r1.x, l(8)
      breakc_nz r1.y
      dp3_sat r1.y, v1.xyzx, cb1[r1.x + 2].xyzx
      mad r0.xyz, r1.yyyy, cb1[r1.x + 10].xyzx, r0.xyzx
      iadd r1.x, r1.x, l(1)
    endloop
    movc o1.xyz, cb1[1].xxxx, r0.xyzx, l(1.0)
    mov o1.w, l(1.0)
    ret)";

packer::GameBuilder GameWithShaders() {
    packer::GameBuilder game;
    game.sprites = {{.name = "spr_picture", .frames = {ColourfulPicture()}}};
    game.shaders = {
        GreyShader("sh_grey"),
        SpriteShader("sh_blur", "uniform step, float2, cb0[0]\nuniform weights, float[5], cb0[1]", R"(
            mov r0.xyzw, l(0.0)
            mov r1.x, l(0)
            mad r2.xy, cb0[0].xyxx, l(-2.0), v2.xyxx
            loop
              ige r1.y, r1.x, l(5)
              breakc_nz r1.y
              sample_l r3.xyzw, r2.xyxx, t0.xyzw, s0, l(0.0)
              mad r0.xyzw, r3.xyzw, cb0[r1.x + 1].xxxx, r0.xyzw
              add r2.xy, r2.xyxx, cb0[0].xyxx
              iadd r1.x, r1.x, l(1)
            endloop)"),
        SpriteShader("sh_palette",
                     "uniform area, float4, cb0[0]\ndcl_sampler s1, sampler__palette\ndcl_resource t1", R"(
            mad r1.xy, r0.yxxx, cb0[0].zwzz, cb0[0].xyxx
            sample r0.xyzw, r1.xyxx, t1.xyzw, s1)"),
        {.name = "sh_lit",
         .vertex = LIT_VERTEX_STAGE,
         .pixel = "ps_4_0\ndcl_input_ps v1.xyzw, linear\ndcl_output o0.xyzw\nmov o0.xyzw, v1.xyzw\nret"},
        SpriteShader("sh_uniforms", UNIFORM_LIST, ""),
        SpriteShader("sh_rows", UNIFORM_LIST, ""),
        {.name = "sh_complaining", .pixel = "line 3: 100%s wrong"},
        {.name = "sh_missing"},
        SpriteShader("sh_incompatible", "", "emit"),
    };
    game.shaders[ROW_MAJOR].columnMajor = false;
    game.rooms = {{.name = "room", .width = 64, .height = 64}};
    return game;
}

Value Uniform(int shader, const char* name) { return Call("shader_get_uniform", {shader, name}); }
void DrawSprite(double x, double y = 0) { Call("draw_sprite", {0, 0, x, y}); }

// Half a ball, as a frozen model without colours.
Value MakeBall() {
    for (const char* step :
         {"vertex_format_begin", "vertex_format_add_position_3d", "vertex_format_add_normal"})
        Call(step);
    const Value format = Call("vertex_format_end"), ball = Call("vertex_create_buffer");
    Call("vertex_begin", {ball, format});
    for (int patch = 0; patch < 64; ++patch)
        for (int corner : {0, 1, 2, 1, 2, 3}) {
            const double across = (patch % 8 + corner % 2) * M_PI / 8,
                         down = (patch / 8 + corner / 2) * M_PI / 8;
            const double x = cos(across) * sin(down), y = cos(down), z = -sin(across) * sin(down);
            Call("vertex_position_3d", {ball, x, y, z});
            Call("vertex_normal", {ball, x, y, z});
        }
    Call("vertex_end", {ball});
    Call("vertex_freeze", {ball});
    return ball;
}

void DrawWithPalette(double x) {
    const auto [left, top, right, bottom] = PicturedGame::SpriteCorners();
    Call("shader_set", {int(PALETTE)});
    Call("shader_set_uniform_f",
         {Uniform(PALETTE, "area"), left, top, (right - left) * 0.99, (bottom - top) * 0.99});
    Call("texture_set_stage",
         {Call("shader_get_sampler_index", {int(PALETTE), "palette"}), PicturedGame::SpriteTexture()});
    Call("draw_texture_flush"); // the palette must outlive it, although the sprite brings its page back first
    DrawSprite(x);
}

TEST(Shaders, DrawTheSamePicturesAfterARestartAndALostDevice) {
    PicturedGame game(GameWithShaders());
    const Value ball = MakeBall();
    auto draw = [&] {
        DrawSprite(0);
        Call("shader_set", {int(GREY)});
        DrawSprite(32);
        Call("shader_set", {int(BLUR)});
        Call("shader_set_uniform_f",
             {Uniform(BLUR, "step"), Call("texture_get_texel_width", {game.SpriteTexture()}), 0});
        Call("shader_set_uniform_f_array", {Uniform(BLUR, "weights"), ArrayOf({0.15, 0.2, 0.3, 0.2, 0.15})});
        DrawSprite(64);
        DrawWithPalette(96);

        Call("draw_set_lighting", {true});
        Call("draw_light_define_ambient", {0x402020});
        for (int light : {2, 5})
            Call("draw_light_define_direction", {light, light == 2 ? 1 : -1, 1, 1, 0x00C0FF});
        Call("draw_light_enable", {2, true});
        Call("shader_set", {int(LIT)});
        Call("matrix_set", {2, Call("matrix_build", {144, 16, 0, 0, 0, 0, 15, 15, 15})});
        Call("vertex_submit", {ball, 4, -1});
        Call("matrix_set", {2, Call("matrix_build_identity")});
        Call("shader_reset");
        Call("draw_set_lighting", {false});
        DrawSprite(160); // the built-in shaders get their constants back
    };
    EXPECT_TRUE(MatchesStored(game.Drawn(192, 32, draw), "shaders"));
    Call("game_restart");
    game.Frames(2);
    EXPECT_TRUE(MatchesStored(game.Drawn(192, 32, draw), "shaders"));
    GR_D3D_RecreateDevice();
    game.Frames(1);
    EXPECT_TRUE(MatchesStored(game.Drawn(192, 32, draw), "shaders"));
}

TEST(Shaders, ShowEachTexelOnceAtHalfAPixel) {
    packer::GameBuilder described = GameWithShaders();
    described.shaders = {SpriteShader("sh_plain", "", "")};
    PicturedGame game(described);
    auto draw = [&](int shader) {
        return game.Drawn(640, 480, [=] {
            Call("shader_set", {shader});
            for (int place = 0; place < 221; ++place)
                Call("draw_sprite_ext", {0, 0, place % 17 * 35 + 33.5, place / 17 * 34 + 1.5,
                                         place % 2 ? 1 : -1, 1, 0, 0xFFFFFF, 1});
            Call("shader_reset");
        });
    };
    EXPECT_TRUE(draw(0).pixels == draw(-1).pixels);
}

TEST(Shaders, LeaveNothingOpenBetweenPictures) {
    packer::GameBuilder described = GameWithShaders();
    packer::Picture brick(32, 32);
    for (int y = 8; y < 24; ++y)
        std::fill_n(&brick.At(8, y), 16, 0xFFFFFFFF);
    described.sprites = {{.name = "spr_brick", .frames = {brick}}};
    described.shaders = {SpriteShader("sh_plain", "", "")};
    PicturedGame game(described);
    const auto countOpen = [&](double zoom, double angle, double shift) {
        const Picture picture = game.Drawn(640, 480, [=] {
            Call("shader_set", {0});
            Call("matrix_set",
                 {2, Call("matrix_build", {320.25 - shift, 240.25 - shift, 0, 0, 0, angle, zoom, zoom, 1})});
            for (int place = 0; place < 60 * 60; ++place)
                Call("draw_sprite_part", {0, 0, 8, 8, 16, 16, place % 60 * 16 - 480, place / 60 * 16 - 480});
            Call("matrix_set", {2, Call("matrix_build_identity")});
            Call("shader_reset");
        });
        return std::ranges::count(picture.pixels, 0xFF000000);
    };
    for (int step = 0; step < 20; ++step)
        EXPECT_EQ(countOpen(step % 2 ? 2.998 : 4.7, 0, step * 0.37), 0) << step;
    for (double angle : {10, 33})
        EXPECT_LT(countOpen(1, angle, 0), 60) << angle;
}

class ShaderUniforms : public testing::Test {
  protected:
    // The pixel stage's constants as a draw finds them.
    template<class Number> std::vector<Number> Constants(size_t first, size_t count) {
        DrawSprite(0);
        VertexBuilder_Flush();
        const auto all = Recorder().ConstantsAt<std::array<Number, 64>>(GpuStage::pixel, 0);
        return {&all[first], &all[first + count]};
    }
    static GpuRecorder& Recorder() { return static_cast<GpuRecorder&>(*GR_Device()); }
    void Set(const std::string& how, const char* name, std::vector<Value> values) {
        values.insert(values.begin(), Uniform(int(Call("shader_current").real), name));
        Call(("shader_set_uniform_" + how).c_str(), values);
    }
    void SetUp() override {
        game.Frames(1);
        Call("shader_set", {int(UNIFORMS)});
    }
    void TearDown() override { EXPECT_EQ(Recorder().mistakes, std::vector<std::string>()); }

    PlayedGame game{GameWithShaders()};
};
using Floats = std::vector<float>;

TEST_F(ShaderUniforms, LieWhereTheStageReadsThem) {
    Set("f", "pair", {7, 8});
    Set("f", "pair", {5});
    Set("f", "scalar", {1.5, 2, 3, 4, 5});
    EXPECT_EQ(Constants<float>(0, 4), (Floats{0, 1.5, 5, 0}));
    Set("i", "flag", {true});
    Set("i", "whole", {-1.9, 2, 3, 4});
    EXPECT_EQ(Constants<int>(4, 4), (std::vector{-1, 2, 3, 1}));

    Set("f_array", "weights", {ArrayOf({1, 2, 3})});
    Set("f_array", "weights", {ArrayOf({9, 9, 9, 9, 9})}); // too much
    EXPECT_EQ(Constants<float>(8, 13), (Floats{1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 0}));
    Set("i_array", "points", {ArrayOf({1, 2, 3})});
    Set("i_array", "points", {ArrayOf({9})}); // too little
    EXPECT_EQ(Constants<int>(24, 6), (std::vector{1, 2, 0, 0, 3, 0}));
    Set("f_array", "colours", {ArrayOf({1, 2, 3, 4, 5, 6, 7, 8, 9})});
    EXPECT_EQ(Constants<float>(32, 9), (Floats{1, 2, 3, 4, 5, 6, 7, 8, 0}));

    std::vector<Value> counting;
    for (int i = 0; i < 36; ++i)
        counting.push_back(i);
    Set("matrix_array", "turn", {ArrayOf(counting)});
    EXPECT_EQ(Constants<float>(40, 17), (Floats{0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15, 0}));
    // Zeros fill up to four, but no further than the array reaches.
    Set("f", "couple", {7, 8});
    Set("f", "couple", {9});
    Set("f", "couple", {1, 2, 3}); // too much
    EXPECT_EQ(Constants<float>(56, 5), (Floats{9, 0, 0, 0, 0}));

    Call("shader_set", {int(ROW_MAJOR)});
    Call("matrix_set", {2, Call("matrix_build", {3, 4, 0, 0, 0, 0, 1, 1, 1})});
    Set("matrix", "turn", {});
    EXPECT_EQ(Constants<float>(52, 4), (Floats{3, 4, 0, 1}));
}

TEST_F(ShaderUniforms, AreSentOnceForADrawAndOutliveTheDevice) {
    Constants<float>(0, 1);
    Recorder().recording = true;
    for (int i = 1; i <= 10; ++i)
        Set("f", "scalar", {i});
    Constants<float>(0, 1);
    Constants<float>(0, 1);
    EXPECT_EQ(std::ranges::count_if(Recorder().calls, [](auto& call) { return call.starts_with("update"); }),
              1);
    Recorder().LoseDevice();
    game.Frames(3);
    EXPECT_EQ(Recorder().openCount, 2);
    EXPECT_EQ(Constants<float>(1, 1), Floats{10});
}

// The built-in shaders draw shapes without a texture, in one draw with sprites.
TEST_F(ShaderUniforms, AShapeBringsItsWhiteTexture) {
    Recorder().recording = true;
    VertexBuilder_Flush();
    Recorder().draws.clear();
    DrawSprite(0);
    Call("draw_rectangle", {0, 0, 5, 5, false});
    VertexBuilder_Flush();
    ASSERT_EQ(Recorder().draws.size(), 2u);
    const GpuRecordedDraw& shape = Recorder().draws[1];
    EXPECT_NE(shape.textures, Recorder().draws[0].textures);
    for (const TexturedVertex& vertex : shape.As<TexturedVertex>())
        EXPECT_EQ(vertex.u, 0);
}

TEST_F(ShaderUniforms, AnswersAndErrors) {
    const std::vector<Value> fifteen(15, 0);
    Check({
        {"shader_current", {}, "4"},
        {"shader_get_name", {1}, "'sh_blur'"},
        {"shader_get_name", {9}, "error: Illegal shader index 9"},
        {"shader_get_uniform", {4, "zv_Matrices"}, "0"},
        {"shader_get_uniform", {4, "overhanging"}, "-1"},
        {"shader_get_uniform", {6, "pair"}, "-1"},
        {"shader_get_uniform", {-1, "pair"}, "error: Illegal shader handle"},
        {"shader_get_sampler_index", {2, "palette"}, "1"},
        {"shader_set_uniform_f", {1000, 1}, "undefined"},
        {"shader_set_uniform_f_array", {1, 5}, "error: Illegal argument type"},
        {"shader_set_uniform_i_array", {1, ArrayOf({})}, "error: Illegal array count"},
        {"shader_set_uniform_matrix_array", {1, ArrayOf(fifteen)}, "error: Illegal array count"},
        {"shader_is_compiled", {0}, "true"},
        {"shader_is_compiled", {6}, "false"},
        {"shader_set", {-2}, "error: Illegal shader handle"},
        {"shader_set", {6}, "error: line 3: 100%s wrong"},
        {"shader_set", {7}, "error: Invalid shader"},
        {"shader_set", {8}, "error: Pixel shader not compatible with this device"},
        {"draw_sprite", {0, 0, 0, 0}, "undefined"},
        {"shader_set", {-1}, "undefined"},
        {"shader_current", {}, "-1"},
        {"texture_get_texel_height", {-1}, "1"},
        {"texture_get_texel_width", {123456789}, "1"},
        {"texture_set_stage", {1, 123456789}, "undefined"},
    });
    try {
        Shader_Set(COMPLAINING);
    } catch (const WZZVLException& error) {
        EXPECT_THAT(RValue_GetText(error.Value().object->GetVarByName("longMessage")),
                    HasSubstr("Fragment Shader compilation\n\nShaderName: sh_complaining"));
    }
}

TEST(Shaders, DamagedRecordsLeaveEmptySlotsAndNothingOutlivesTheGame) {
    packer::GameBuilder described;
    described.shaders = {GreyShader("sh_first"), GreyShader("sh_second")};
    const PackedGame sound(described);
    ByteReader list = sound.Chunk("SHDR");
    list.Skip(4);
    const uint32_t first = list.ReadUInt32(), second = list.ReadUInt32();
    int refused = 0;
    for (size_t place = first; place < second; place += 4) {
        PackedGame damaged = sound;
        std::fill_n(&damaged.bytes[place], 4, 0x7F);
        ASSERT_TRUE(Shader_Load(damaged.Chunk("SHDR"), damaged.File()));
        ASSERT_EQ(Shader_Find("sh_second"), 1);
        refused += !Shader_Exists(0);
    }
    EXPECT_GT(refused, 20);

    { const PlayedGame game(GameWithShaders()); }
    EXPECT_EQ(Shader_Count(), 0);
}

} // namespace
