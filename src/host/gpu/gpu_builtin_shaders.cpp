// The built-in shaders in GLSL. Names and order of the constants follow the engine's constant buffers;
// positions are row vectors, so matrices multiply from the right.
#include "host/gpu/gpu_device.h"
#include "host/gpu/texel_nudge.h"

namespace {

const char* const VERSION = "#version 450 core\n";

// What every vertex shader reads. `zv_` keeps our names apart from those of a program's own inputs.
const char* const VERTEX_CONSTANTS = R"(
layout(std140, row_major, binding = 0) uniform Matrices {
    mat4 zv_world;
    mat4 zv_worldView;
    mat4 zv_worldViewProjection;
};
layout(std140, binding = 1) uniform Material {
    int zv_lighting;
    int zv_fog;
    float zv_fogStart;
    float zv_fogPerUnit;
};
out vec4 zv_colour;
out vec2 zv_texture;
#ifdef FOG
out float zv_fogged;
#endif
in vec3 POSITION0;
in vec4 COLOR0;

void Place() {
    vec4 position = vec4(POSITION0, 1.0);
    gl_Position = position * zv_worldViewProjection;
#ifdef FOG
    zv_fogged = zv_fog != 0 ? ((position * zv_worldView).z - zv_fogStart) * zv_fogPerUnit : 0.0;
#endif
}
)";

const char* const COLOUR_VERTEX = R"(
void main() {
    Place();
    zv_colour = COLOR0;
    zv_texture = vec2(0.0);
}
)";

const char* const TEXTURED_VERTEX = R"(
in vec2 TEXCOORD0;
#ifdef SHAPES
flat out int zv_shape;
#endif
void main() {
    Place();
    zv_colour = COLOR0;
    zv_texture = TEXCOORD0;
#ifdef SHAPES
    zv_shape = int(TEXCOORD0.x == NO_TEXTURE);
    if (zv_shape != 0) zv_texture = vec2(0.0);
#endif
}
)";

const char* const LIT_VERTEX = R"(
in vec3 NORMAL0;
in vec2 TEXCOORD0;
struct Light {
    vec4 vectorAndRange;
    vec4 colour;
};
layout(std140, binding = 2) uniform Lights {
    vec4 zv_ambient;
    Light zv_directional[8];
    Light zv_point[8];
};

vec3 Shine() {
    vec3 normal = normalize(NORMAL0 * mat3(zv_world));
    vec3 place = (vec4(POSITION0, 1.0) * zv_world).xyz;
    vec3 light = vec3(0.0);
    for (int i = 0; i < 8; i++) {
        light += max(0.0, -dot(normal, zv_directional[i].vectorAndRange.xyz)) * zv_directional[i].colour.rgb;
        vec3 away = place - zv_point[i].vectorAndRange.xyz;
        if (length(away) < zv_point[i].vectorAndRange.w)
            light += max(0.0, -dot(normal, normalize(away))) * zv_point[i].colour.rgb;
    }
    return light;
}

void main() {
    Place();
    zv_colour = COLOR0;
    if (zv_lighting != 0)
        zv_colour.rgb = min(vec3(1.0), Shine() * COLOR0.rgb + zv_ambient.rgb);
    zv_texture = TEXCOORD0;
}
)";

const char* const PIXEL_CONSTANTS = R"(
layout(std140, binding = 14) uniform PixelMaterial {
    int zv_mist;
    float zv_fogRed, zv_fogGreen, zv_fogBlue;
    int zv_alphaTest;
    float zv_alphaReference;
};
in vec4 zv_colour;
in vec2 zv_texture;
#ifdef FOG
in float zv_fogged;
#endif
layout(location = 0) out vec4 zv_pixel;

void Finish(vec4 colour) {
#ifdef ALPHA_TEST
    // An alpha that equals the reference may have been rounded the other way.
    if (zv_alphaTest != 0 && colour.a <= zv_alphaReference + 1e-5)
        discard;
#endif
#ifdef FOG
    if (zv_mist != 0)
        colour.rgb = mix(colour.rgb, vec3(zv_fogRed, zv_fogGreen, zv_fogBlue), clamp(zv_fogged, 0.0, 1.0));
#endif
    zv_pixel = colour;
}
)";

const char* const COLOUR_PIXEL = R"(
void main() { Finish(zv_colour); }
)";

const char* const TEXTURED_PIXEL = R"(
layout(binding = 0) uniform sampler2D simpleTexture;
#ifdef SHAPES
flat in int zv_shape;
#endif
void main() {
    vec2 place = zv_texture;
#ifdef TEXEL_NUDGE
    place += TexelNudge(vec4(place, 0.0, 0.0)).xy;
#endif
    vec4 texel = texture(simpleTexture, place);
#ifdef SHAPES
    if (zv_shape != 0) texel = vec4(1.0);
#endif
    Finish(texel * zv_colour);
}
)";

} // namespace

std::string Gpu_BuiltinShaderSource(GpuBuiltinShader shader, GpuStage stage, uint8_t features) {
    std::string head = VERSION;
    if (features & SHADER_FOG) head += "#define FOG\n";
    if (features & SHADER_ALPHA_TEST) head += "#define ALPHA_TEST\n";
    if (features & SHADER_TEXEL_NUDGE) head += "#define TEXEL_NUDGE\n";
    if (features & SHADER_SHAPES)
        head += "#define SHAPES\n#define NO_TEXTURE " + std::to_string(GPU_NO_TEXTURE) + "\n";
    bool plain = shader == GpuBuiltinShader::colour;
    if (stage == GpuStage::pixel) {
        if (features & SHADER_TEXEL_NUDGE) head += GPU_TEXEL_NUDGE;
        return head + PIXEL_CONSTANTS + (plain ? COLOUR_PIXEL : TEXTURED_PIXEL);
    }
    const char* body = plain ? COLOUR_VERTEX : shader == GpuBuiltinShader::lit ? LIT_VERTEX : TEXTURED_VERTEX;
    return head + VERTEX_CONSTANTS + body;
}
