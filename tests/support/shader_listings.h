// Stages for little games with shaders, as a compiler would write them.
#pragma once

#include <string>

#include "packer/game_builder.h"

// For sprites and surfaces: the colour goes to v1 of the pixel stage, the texture coordinate to v2.
inline const std::string SPRITE_VERTEX_STAGE = R"(vs_4_0
    uniform zv_Matrices, float4x4[5], cb0[0]
    dcl_constantbuffer cb0[20]
    dcl_input v0.xyzw, POSITION0
    dcl_input v1.xyzw, COLOR0
    dcl_input v2.xy, TEXCOORD0
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    dcl_output o2.xy
    dp4 o0.x, v0.xyzw, cb0[16].xyzw
    dp4 o0.y, v0.xyzw, cb0[17].xyzw
    dp4 o0.z, v0.xyzw, cb0[18].xyzw
    dp4 o0.w, v0.xyzw, cb0[19].xyzw
    mov o1.xyzw, v1.xyzw
    mov o2.xy, v2.xyxx
    ret)";

// The code finds the sprite's colour in r0 and leaves the pixel's there; it has r1 to r3 and 16 constants.
inline packer::Shader SpriteShader(const char* name, const std::string& declarations,
                                   const std::string& code) {
    return {.name = name, .vertex = SPRITE_VERTEX_STAGE, .pixel = R"(ps_4_0
        dcl_constantbuffer cb0[16]
        dcl_sampler s0, sampler__zv_BaseTexture
        dcl_resource t0
        dcl_input_ps v1.xyzw, linear
        dcl_input_ps v2.xy, linear
        dcl_output o0.xyzw
        dcl_temps 4
        )" + declarations + R"(
        sample r0.xyzw, v2.xyxx, t0.xyzw, s0
        mul r0.xyzw, r0.xyzw, v1.xyzw
        )" + code + "\nmov o0.xyzw, r0.xyzw\nret"};
}

inline packer::Shader GreyShader(const char* name) {
    return SpriteShader(name, "", "dp3 r0.xyz, r0.xyzx, l(0.299, 0.587, 0.114, 0)");
}

// 32 x 32, with edges and colours that show what a shader does, and which way up.
inline packer::Picture ColourfulPicture() {
    packer::Picture picture(32, 32);
    for (uint32_t y = 0; y < 32; ++y)
        for (uint32_t x = 0; x < 32; ++x) {
            const bool isLetter =
                x >= 8 && x < 24 && y >= 4 && y < 28 && (x < 12 || y < 8 || (y / 4 == 3 && x < 20));
            picture.pixels[y * 32 + x] = isLetter ? 0xFFFFFFFF : 0xFF600000 | y * 8 << 8 | x * 8;
        }
    return picture;
}
