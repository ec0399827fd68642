// The translator and the packer's assembler were written from one reading of the format. So that they cannot
// share a misreading, other people's tools translate the same stages, and both must draw the same pixels.
#include "host/dxbc/dxbc.h"

#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <fstream>
#include <regex>

#include "packer/shaders/shader_assembler.h"
#include "support/offscreen_window.h"
#include "support/picture_compare.h"

namespace {

using Bytes = std::vector<uint8_t>;
using testing::HasSubstr;
constexpr int SIZE = 16;

Bytes Assemble(const std::string& listing) { return packer::AssembleStage(listing).container; }

std::string Translate(const Bytes& container, GpuStage stage) {
    std::string problem;
    const std::string source = Dxbc_Translate(container, stage, problem);
    EXPECT_EQ(problem, "");
    return source;
}

std::string TranslateWithOtherTools(const Bytes& container, GpuStage stage) {
    std::string folder = std::filesystem::temp_directory_path() / "dxbc-XXXXXX";
    EXPECT_TRUE(mkdtemp(folder.data()));
    std::ofstream(folder + "/stage", std::ios::binary)
        .write(reinterpret_cast<const char*>(container.data()), std::streamsize(container.size()));
    const std::string command = "cd '" + folder +
                                "' && vkd3d-compiler -o stage.spv stage && "
                                "spirv-cross --version 450 --no-es --output stage.glsl stage.spv";
    EXPECT_EQ(std::system(command.c_str()), 0) << "./test installs both tools";
    std::string source;
    std::getline(std::ifstream(folder + "/stage.glsl"), source, '\0');
    std::filesystem::remove_all(folder);
    // They number their bindings as they come, and know inputs by their registers.
    const std::string block = stage == GpuStage::pixel ? "14" : "0";
    source =
        std::regex_replace(source, std::regex("binding = [0-9]+, std140"), "binding = " + block + ", std140");
    // One of them hands a coordinate of four components to the other.
    source.insert(source.find('\n') + 1, "#define textureQueryLod(a, b) textureQueryLod(a, (b).xy)\n");
    if (stage == GpuStage::pixel) return source;
    return std::regex_replace(std::regex_replace(source, std::regex("\\bv0\\b"), "POSITION0"),
                              std::regex("\\bv1\\b"), "TEXCOORD0");
}

// A quad in perspective over the whole target.
const std::string PLAIN_VERTEX_STAGE = R"(vs_4_0
    dcl_input v0.xyzw, POSITION0
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    mov o0.xyzw, v0.xyzw
    mov o1.xyzw, v0.xyzw
    ret)";

// Every four pixels are one case: r1 to r4 come from the constants, and the pixels show all bits of r0.
// r5.x is the number of the case.
std::string Showing(const std::string& code, const std::string& declarations = "") {
    return R"(ps_5_0
    dcl_constantbuffer cb0[80]
    dcl_sampler s0, picture
    dcl_resource t0
    dcl_input_ps_siv v0.xyzw, position
    dcl_output o0.xyzw
    )" + declarations +
           R"(
    dcl_temps 8
    ftou r7.xy, v0.xyxx
    ushr r7.z, r7.x, l(2)
    imad r5.x, r7.y, l(4), r7.z
    mov r1.xyzw, cb0[r5.x].xyzw
    mov r2.xyzw, cb0[r5.x + 3].yzwx
    mov r3.xyzw, cb0[r5.x + 7].xyzw
    mov r4.xyzw, cb0[r5.x + 12].wzyx
    mov r0.xyzw, l(1, 2, 3, 4)
    )" + code +
           R"(
    and r7.xy, r7.xxxx, l(1, 2, 0, 0)
    movc r0.xy, r7.yyyy, r0.zwzz, r0.xyxx
    movc r0.x, r7.x, r0.y, r0.x
    ushr r0.xyzw, r0.xxxx, l(0, 8, 16, 24)
    and r0.xyzw, r0.xyzw, l(255)
    utof r0.xyzw, r0.xyzw
    div o0.xyzw, r0.xyzw, l(255.0)
    ret)";
}

enum class Numbers { reals, positive, fractions, integers, small };

class Dxbc : public testing::Test {
  protected:
    void SetUp() override {
        ASSERT_TRUE(device->Open(window.window, SIZE, SIZE));
        target = device->CreateTexture({.width = SIZE, .height = SIZE, .target = true});
        second = device->CreateTexture({.width = SIZE, .height = SIZE, .target = true});
        const GpuTexture depth = device->CreateTexture(
            {.width = SIZE, .height = SIZE, .format = GpuFormat::depth24Stencil8, .target = true});
        device->SetTargets({.colour = {target, second}, .depth = depth});
        device->SetDepthStencilState({.depthTest = true});

        const GpuTexture picture = device->CreateTexture({.width = 16, .height = 8, .levels = 3});
        std::vector<uint32_t> texels(16 * 8);
        for (int level = 0; level < 3; ++level) {
            std::ranges::generate(texels, [&] { return NextBits(); });
            device->WriteTexture(picture, level, {0, 0, 16 >> level, 8 >> level}, texels.data(), 64 >> level);
        }
        device->SetTexture(0, picture);

        // Position, and four bytes. The first vertex is not drawn.
        const float corners[][5] = {
            {}, {-1, 1, 0.25f, 1}, {2, 2, 1, 2}, {-1, -1, 0.25f, 1, 1e-20f}, {2, -2, 1, 2, -3}};
        const GpuBuffer vertices = device->CreateBuffer(GpuBufferKind::vertex, sizeof corners, false);
        device->UpdateBuffer(vertices, corners, sizeof corners);
        device->SetVertexBuffer(vertices, sizeof corners[0], sizeof corners[0]);
        constants = device->CreateBuffer(GpuBufferKind::constant, 80 * 16, false);
        device->SetConstants(GpuStage::vertex, 0, constants);
        device->SetConstants(GpuStage::pixel, 0, constants);
        Fill(Numbers::fractions);
    }
    void TearDown() override { device->Close(); }

    uint32_t NextBits() { return seed = std::rotl(seed * 1664525 + 1013904223, 9); }
    // Some come often, so that there are equal ones, and halves for the rounding.
    uint32_t NextNumber(Numbers kind) {
        const uint32_t bits = NextBits(), edges[] = {0, 1, ~0u, 0x80000000, 0x7FFFFFFF, 0x7FC00001};
        const float real = bits % 2 ? float(bits / 2 % 12) / 2 : float(bits % 6000) / 999;
        if (kind == Numbers::integers) return bits % 3 ? bits : edges[bits / 3 % 6];
        if (kind == Numbers::small) return bits % 4;
        return std::bit_cast<uint32_t>(kind == Numbers::reals      ? real - 3
                                       : kind == Numbers::positive ? real + 0.25f
                                                                   : real / 6.1f);
    }
    void Fill(Numbers kind) {
        std::vector<uint32_t> words(80 * 4);
        std::ranges::generate(words, [&] { return NextNumber(kind); });
        device->UpdateBuffer(constants, words.data(), words.size() * 4);
    }

    // Both targets, one below the other.
    Picture Draw(const std::string& vertex, const std::string& pixel) {
        std::string problem;
        const GpuShader first = device->CreateShader(GpuStage::vertex, vertex, &problem);
        const GpuShader last = device->CreateShader(GpuStage::pixel, pixel, &problem);
        const GpuProgram program = device->CreateProgram(first, last, &problem);
        EXPECT_EQ(problem, "");
        const GpuInputElement elements[] = {{"POSITION", 0, GpuElementType::float4, 0},
                                            {"TEXCOORD", 0, GpuElementType::byte4, 16}};
        device->SetProgram(program);
        device->SetInputLayout(device->CreateInputLayout(program, elements));
        device->ClearColour(0, {1, 0, 1, 1});
        device->ClearColour(1, {1, 0, 1, 1});
        device->ClearDepthStencil(0.75f, 0);
        device->Draw(GpuTopology::TRIANGLE_STRIP, 4);
        Picture picture(SIZE, 2 * SIZE);
        device->ReadTexture(target, {0, 0, SIZE, SIZE}, &picture.At(0, 0), SIZE * 4);
        if (pixel.find("location = 1) out") != std::string::npos)
            device->ReadTexture(second, {0, 0, SIZE, SIZE}, &picture.At(0, SIZE), SIZE * 4);
        return picture;
    }
    Picture DrawOurs(const std::string& pixel, const std::string& vertex = PLAIN_VERTEX_STAGE) {
        return Draw(Translate(Assemble(vertex), GpuStage::vertex),
                    Translate(Assemble(pixel), GpuStage::pixel));
    }
    void ExpectBothAgree(const std::string& pixel, const std::string& vertex = PLAIN_VERTEX_STAGE,
                         int tolerance = 0) {
        static std::map<std::string, std::string> vertexStages;
        if (!vertexStages.contains(vertex))
            vertexStages[vertex] = TranslateWithOtherTools(Assemble(vertex), GpuStage::vertex);
        const Picture ours = DrawOurs(pixel, vertex);
        const Picture theirs =
            Draw(vertexStages[vertex], TranslateWithOtherTools(Assemble(pixel), GpuStage::pixel));
        EXPECT_GT(std::count_if(&ours.pixels[0], &ours.pixels[SIZE * SIZE],
                                [&](uint32_t one) { return one != ours.pixels[0]; }),
                  0)
            << "the stage shows nothing";
        for (size_t i = 0; i < ours.pixels.size(); ++i)
            ASSERT_LE(Pixel_Distance(ours.pixels[i], theirs.pixels[i]), tolerance)
                << "pixel " << i << std::hex << ": " << ours.pixels[i] << ", theirs " << theirs.pixels[i];
    }

    OffscreenWindow window{SIZE, SIZE};
    std::unique_ptr<GpuDevice> device = Gpu_CreateOpenGL();
    GpuTexture target{}, second{};
    GpuBuffer constants{};
    uint32_t seed = 1;
};

TEST_F(Dxbc, ArithmeticIsReadAsOthersReadIt) {
    const std::string one = " r0.xyzw, r1.xyzw", two = one + ", r2.xyzw", three = two + ", r3.xyzw";
    const std::string pair = " r0.xz, r0.yw, r1.xxzz, r2.xxzz";
    const struct {
        Numbers numbers;
        std::string operands;
        std::vector<std::string> names;
    } groups[] = {
        {Numbers::reals,
         one,
         {"mov", "mov_sat", "exp", "frc", "round_ne", "round_ni", "round_pi", "round_z", "ftoi", "f32tof16"}},
        {Numbers::positive, one, {"log", "rsq", "sqrt", "rcp", "ftou"}},
        {Numbers::reals,
         two,
         {"add", "add_sat", "mul", "dp2", "dp3", "dp4", "min", "max", "eq", "ne", "lt", "ge"}},
        {Numbers::positive, two, {"div"}},
        {Numbers::small, three, {"movc"}},
        {Numbers::reals, " r0.yw, -r1.zzxy, |r2.w|, -|r3.xxyy|", {"mad", "movc"}},
        {Numbers::reals, " r0.xz, r0.yw, r1.xxzz", {"sincos"}},
        {Numbers::integers, one, {"mov", "not", "ineg", "itof", "utof", "countbits", "firstbit_lo", "bfrev"}},
        {Numbers::integers,
         two,
         {"and", "or", "xor", "iadd", "imin", "imax", "umin", "umax", "ieq", "ine", "ilt", "ige", "ult",
          "uge"}},
        {Numbers::integers, one + ", l(0, 1, 13, 31)", {"ishl", "ishr", "ushr"}},
        {Numbers::integers, three, {"imad"}},
        {Numbers::integers, one + ", -r2.xyzw", {"iadd"}},
        {Numbers::integers, " null, r0.xyzw, r1.xyzw, r2.xyzw", {"imul"}},
        {Numbers::integers, pair, {"udiv"}},
        {Numbers::small, " r0.xy, r6.xy, r1.xyxx, r2.xyxx, r3.xyxx\nmov r0.zw, r6.xxxy", {"swapc"}},
        {Numbers::integers, " r0.xyzw, l(1, 5, 12, 31), l(31, 0, 9, 1), r1.xyzw", {"ubfe", "ibfe"}},
        {Numbers::integers, " r0.xyzw, l(1, 5, 12, 31), l(31, 0, 9, 1), r1.xyzw, r2.xyzw", {"bfi"}},
        {Numbers::positive, one, {"firstbit_hi", "firstbit_shi"}},
        {Numbers::small, one, {"f16tof32"}},
    };
    for (const auto& group : groups) {
        Fill(group.numbers);
        for (const std::string& name : group.names) {
            SCOPED_TRACE(name + group.operands);
            ExpectBothAgree(Showing(name + group.operands));
        }
    }
}

TEST_F(Dxbc, TexturesAndDerivativesAreReadAsOthersReadThem) {
    const std::string slope = "mul r6.xyzw, v0.xyxy, v0.yxxy\n",
                      place = "mul r6.xy, v0.xyxx, l(0.11, 0.07, 0, 0)\n";
    for (const std::string& code : std::vector<std::string>{
             place + "sample r0.xyzw, r6.xyxx, t0.xyzw, s0",
             place + "sample(2,-3) r0.xzw, r6.xyxx, t0.wzyx, s0",
             place + "sample_b r0.xyzw, r6.xyxx, t0.xyzw, s0, l(1.0)",
             "sample_l(-1,1) r0.xyzw, r1.xyxx, t0.xyzw, s0, l(2.0)",
             "sample_d r0.xyzw, r1.xyxx, t0.xyzw, s0, l(0.125, 0, 0, 0), l(0, 0.05, 0, 0)",
             "and r6.xyzw, r5.xxxx, l(3, 1, 0, 1)\nld(1,2) r0.xyzw, r6.xyzw, t0.yxzw",
             "gather4(1,0) r0.xyzw, r1.xyxx, t0.xyzw, s0.y",
             "and r6.xy, r5.xxxx, l(3, 5, 0, 0)\ngather4_po r0.xyzw, r1.xyxx, r6.xyxx, t0.xywz, s0.z",
             "and r6.x, r5.x, l(1)\nresinfo r0.xyw, r6.x, t0.xyzw",
             "and r6.x, r5.x, l(1)\nresinfo_uint r0.xyz, r6.x, t0.ywxz",
             place + "lod r0.xy, r6.xyxx, t0.xyzw, s0",
             slope + "deriv_rtx r0.xy, r6.xzxx\nderiv_rty r0.zw, r6.xxxw",
             slope + "deriv_rtx_coarse r0.xy, r6.xzxx\nderiv_rty_coarse r0.zw, r6.xxxw",
             slope + "deriv_rtx_fine r0.xy, r6.xzxx\nderiv_rty_fine r0.zw, r6.xxxw",
         }) {
        SCOPED_TRACE(code);
        ExpectBothAgree(Showing(code));
    }
}

TEST_F(Dxbc, FlowAndComputedIndicesAreReadAsOthersReadThem) {
    Fill(Numbers::small);
    const struct {
        std::string code, declarations;
    } cases[] = {
        {"if_nz r1.x\nmov r0.x, l(9)\nelse\nif_z r1.y\nmov r0.y, l(8)\nendif\nendif\nnop"},
        {"discard_nz r1.x\ndiscard_z r1.y"},
        {"mov o0.xyzw, l(0.2)\nretc_z r1.x\nif_z r1.y\nret\nendif"},
        {R"(loop
              iadd r0.x, r0.x, l(1)
              ige r6.x, r0.x, r5.x
              breakc_nz r6.x
              and r6.x, r0.x, r1.x
              continuec_z r6.x
              iadd r0.y, r0.y, r0.x
              if_nz r1.y
                continue
              endif
              if_z r1.z
                break
              endif
            endloop)"},
        {R"(switch r1.x
              case l(0)
              case l(2)
                mov r0.x, l(77)
                break
              case l(1)
                mov r0.y, l(55)
                break
              default
                mov r0.z, l(33)
                break
            endswitch)"},
        {"mov r0.xyzw, icb[r1.x + 1].wzyx\nmov r0.x, icb[2].y",
         "dcl_immediateConstantBuffer l(1, 2, 3, 4), l(5, 6, 7, -1), l(1.5, 9, 0, 1), l(0, 0, 7, 7), l(8, 8, "
         "1, 0)"},
        {"mov x1[0].xyzw, r2.xyzw\nmov x1[1].xyzw, r3.xyzw\nmov x1[2].xyzw, r4.xyzw\nmov x1[3].xyzw, "
         "r1.xyzw\n"
         "mov x1[r1.x].y, l(99)\nand r6.x, r1.y, l(1)\nmov r0.xyzw, x1[r6.x + 2].xyzw",
         "dcl_indexableTemp x1[4]"},
    };
    for (const auto& [code, declarations] : cases) {
        SCOPED_TRACE(code);
        ExpectBothAgree(Showing(code, declarations));
    }
}

TEST_F(Dxbc, InputsAndOutputsAreReadAsOthersReadThem) {
    const std::string vertex = R"(vs_4_0
        dcl_constantbuffer cb0[8]
        dcl_sampler s0, picture
        dcl_resource t0
        dcl_input v0.xyzw, POSITION0
        dcl_input v1.xyzw, TEXCOORD0, uint
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xyzw
        dcl_output o2.xyzw
        dcl_temps 1
        mov o0.xyzw, v0.xyzw
        and r0.x, v1.w, l(7)
        mov o1.xy, cb0[r0.x].xyxx
        mad o1.zw, v0.xxxy, l(0.3), l(0.3)
        sample_l o2.xyzw, v0.xyxx, t0.xyzw, s0, l(0.0)
        ret)";
    for (const std::string mode : {"linear", "noperspective", "centroid", "constant"})
        ExpectBothAgree("ps_4_0\ndcl_input_ps v1.xyzw, " + mode + R"(
            dcl_input_ps v2.xyzw, linear
            dcl_output o0.xyzw
            dcl_output o1.xyzw
            mov o0.xyzw, v1.xyzw
            mov o1.xyzw, v2.xyzw
            ret)",
                        vertex, 1);
    ExpectBothAgree(Showing("mul oDepth, v0.x, l(0.0625)", "dcl_output oDepth"));
}

// What GLSL leaves open, what the other tools do not know, and what depends on how the device holds its
// pictures.
TEST_F(Dxbc, EdgesHaveTheirAnswers) {
    using Four = std::array<uint32_t, 4>;
    auto bits = [](float real) { return std::bit_cast<uint32_t>(real); };
    Fill(Numbers::small);
    const std::pair<std::string, Four> cases[] = {
        {"ftoi r0.xyzw, l(3.0e9, -3.0e9, 0x7FC00000, -1.9)", {0x7FFFFFFF, 0x80000000, 0, ~0u}},
        {"ftou r0.xyzw, l(5.0e9, -3.0, 0x7FC00000, 3.0e9)", {~0u, 0, 0, 3000000000}},
        // Filters divide by an alpha of 0, and count on what follows to make a number of it again.
        {"utof r1.x, r5.x\ndiv r1.xyzw, r1.xxxx, r1.xxxx\nmov_sat r0.x, r1.x\nmin r0.y, r1.x, l(2.0)\n"
         "max r0.z, r1.x, l(2.0)\nmin r0.w, l(2.0), r1.x",
         {0, bits(2), bits(2), bits(2)}},
        {"ishl r0.xyzw, l(1), l(32, 33, -1, 4)", {1, 2, 0x80000000, 16}},
        {"ibfe r0.xyzw, l(0, 8, 36, 8), l(3, 28, 0, 4), l(0x90000F8F)", {0, uint32_t(-7), ~0u, uint32_t(-8)}},
        {"ubfe r0.xyzw, l(0, 8, 36, 8), l(3, 28, 0, 4), l(0x90000F8F)", {0, 9, 15, 0xF8}},
        {"mov r0.xyzw, l(7, 2, 0, 0)\nudiv r0.x, r0.y, r0.x, r0.y", {3, 1, 0, 0}},
        {"firstbit_hi r0.xy, l(0, 1, 0, 0)\nfirstbit_shi r0.zw, l(0, 0, -1, -3)", {~0u, 31, ~0u, 30}},
        {"umad r0.xyzw, l(3), l(0, 1, 2, 0x80000000), l(5)", {5, 8, 11, 0x80000005}},
        {"imul r0.x, r0.y, l(-2), l(3)\numul r0.z, r0.w, l(-2), l(3)", {~0u, uint32_t(-6), 2, uint32_t(-6)}},
        {"uaddc r0.x, r0.y, l(-2), l(5)\nusubb r0.z, r0.w, l(2), l(3)", {3, 1, ~0u, 1}},
        {"mov r0.xyzw, cb0[r5.x + 80].xyzw", {0, 0, 0, 0}},
        {"ld r0.xy, l(16, 0, 0, 0), t0.xyzw\nld r0.zw, l(0, 0, 0, 3), t0.xyzw", {0, 0, 0, 0}},
        {"resinfo_uint r0.xyzw, l(3), t0.xyzw", {0, 0, 0, 3}},
        {"resinfo_rcpFloat r0.xyzw, l(1), t0.xyzw", {bits(0.125f), bits(0.25f), 0, bits(3)}},
        {"mov r0.x, v0.y\nderiv_rty r0.y, v0.y\nmov r0.z, v1.x\nge r0.w, v0.w, l(1.0)",
         {bits(0.5f), bits(1), ~0u, ~0u}},
    };
    for (const auto& [code, expected] : cases) {
        const Picture picture = DrawOurs(Showing(code, "dcl_input_ps_sgv v1.x, is_front_face"));
        EXPECT_EQ((Four{picture.At(0, 0), picture.At(1, 0), picture.At(2, 0), picture.At(3, 0)}), expected)
            << code;
    }

    const Picture triangles =
        DrawOurs(Showing("iadd r0.xyzw, v1.xxxx, l(5)", "dcl_input_ps_sgv v1.x, primitive_id"));
    EXPECT_EQ(triangles.At(0, 0), 5);
    EXPECT_EQ(triangles.At(SIZE - 1, SIZE - 1), 6);

    // The vertices are numbered from the first one drawn, wherever it lies in the buffer; the top row comes
    // first.
    const Picture numbers =
        DrawOurs("ps_4_0\ndcl_input_ps v1.xyzw, noperspective\ndcl_output o0.xyzw\nmov o0.xyzw, v1.xyzw",
                 R"(vs_4_0
        dcl_input v0.xyzw, POSITION0
        dcl_input_sgv v1.x, vertex_id
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xyzw
        mov o0.xyzw, v0.xyzw
        utof o1.xyzw, v1.xxxx)");
    EXPECT_NEAR(numbers.At(0, 0) & 255, 255 * 3 / 32, 2);
}

TEST(DxbcRefusals, SayWhatIsWrong) {
    const std::pair<std::string, const char*> cases[] = {
        {Showing("sample_c r0.x, r1.xyxx, t0.xyzw, s0, l(0.5)"), "the instruction sample_c is not"},
        {Showing("emit"), "the instruction emit is not"},
        {Showing("mov r8.x, l(1)"), "out of range"},
        {Showing("mov r0.x, cb0[80].x"), "out of range"},
        {Showing("mov r0.x, cb1[0].x"), "not declared"},
        {Showing("ld r0.x, l(0), t1.xyzw"), "not declared"},
        {Showing("", "dcl_resource t8"), "out of range"},
        {Showing("", "dcl_indexableTemp x0[100000]"), "out of range"},
        {Showing("loop"), "does not end"},
        {Showing("loop\nendif"), "has not begun"},
        {Showing("add r0.x, r1.x"), "cut short"},
        {PLAIN_VERTEX_STAGE, "another kind of stage"},
    };
    for (const auto& [listing, expected] : cases) {
        std::string problem;
        EXPECT_EQ(Dxbc_Translate(Assemble(listing), GpuStage::pixel, problem), "");
        EXPECT_THAT(problem, HasSubstr(expected));
    }

    std::string problem;
    const Bytes smuggling = Assemble("vs_4_0\ndcl_input v0.xyzw, A}B0");
    EXPECT_EQ(Dxbc_Translate(smuggling, GpuStage::vertex, problem), "");
    EXPECT_THAT(problem, HasSubstr("no proper name"));

    const Bytes whole = Assemble(Showing(""));
    for (size_t length = 0; length < whole.size(); ++length)
        EXPECT_EQ(Dxbc_Translate(Bytes(whole.data(), whole.data() + length), GpuStage::pixel, problem), "")
            << length;
}

} // namespace
