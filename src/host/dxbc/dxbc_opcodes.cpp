#include "host/dxbc/dxbc_opcodes.h"

#include <algorithm>
#include <string>

#include "host/dxbc/dxbc_code.h"
#include "host/gpu/texel_nudge.h"

namespace {

constexpr DxbcOperation OPERATIONS[] = {
    // moves
    {54, "b", "b", {"$0"}},                                                   // mov
    {55, "b", "ubb", {"mix($2, $1, bvec4($0))"}},                             // movc
    {142, "bb", "ubb", {"mix($1, $2, bvec4($0))", "mix($2, $1, bvec4($0))"}}, // swapc

    // floats
    {0, "f", "ff", {"$0 + $1"}},                    // add
    {14, "f", "ff", {"$0 / $1"}},                   // div
    {15, "f", "ff", {"vec4(dot($0.xy, $1.xy))"}},   // dp2
    {16, "f", "ff", {"vec4(dot($0.xyz, $1.xyz))"}}, // dp3
    {17, "f", "ff", {"vec4(dot($0, $1))"}},         // dp4
    {25, "f", "f", {"exp2($0)"}},                   // exp
    {26, "f", "f", {"fract($0)"}},                  // frc
    {47, "f", "f", {"log2($0)"}},                   // log
    {50, "f", "fff", {"$0 * $1 + $2"}},             // mad
    {51, "f", "ff", {"min($0, $1)"}},               // min
    {52, "f", "ff", {"max($0, $1)"}},               // max
    {56, "f", "ff", {"$0 * $1"}},                   // mul
    {64, "f", "f", {"roundEven($0)"}},              // round_ne
    {65, "f", "f", {"floor($0)"}},                  // round_ni
    {66, "f", "f", {"ceil($0)"}},                   // round_pi
    {67, "f", "f", {"trunc($0)"}},                  // round_z
    {68, "f", "f", {"inversesqrt($0)"}},            // rsq
    {75, "f", "f", {"sqrt($0)"}},                   // sqrt
    {77, "ff", "f", {"sin($0)", "cos($0)"}},        // sincos
    {129, "f", "f", {"1.0 / $0"}},                  // rcp

    // derivatives
    {11, "f", "f", {"dFdx($0)"}},        // deriv_rtx
    {12, "f", "f", {"dFdy($0)"}},        // deriv_rty
    {122, "f", "f", {"dFdxCoarse($0)"}}, // deriv_rtx_coarse
    {123, "f", "f", {"dFdxFine($0)"}},   // deriv_rtx_fine
    {124, "f", "f", {"dFdyCoarse($0)"}}, // deriv_rty_coarse
    {125, "f", "f", {"dFdyFine($0)"}},   // deriv_rty_fine

    // comparisons
    {24, "u", "ff", {"Mask(equal($0, $1))"}},            // eq
    {29, "u", "ff", {"Mask(greaterThanEqual($0, $1))"}}, // ge
    {49, "u", "ff", {"Mask(lessThan($0, $1))"}},         // lt
    {57, "u", "ff", {"Mask(notEqual($0, $1))"}},         // ne
    {32, "u", "ii", {"Mask(equal($0, $1))"}},            // ieq
    {33, "u", "ii", {"Mask(greaterThanEqual($0, $1))"}}, // ige
    {34, "u", "ii", {"Mask(lessThan($0, $1))"}},         // ilt
    {39, "u", "ii", {"Mask(notEqual($0, $1))"}},         // ine
    {79, "u", "uu", {"Mask(lessThan($0, $1))"}},         // ult
    {80, "u", "uu", {"Mask(greaterThanEqual($0, $1))"}}, // uge

    // conversions
    {27, "i", "f", {"ToSigned($0)"}},    // ftoi
    {28, "u", "f", {"ToUnsigned($0)"}},  // ftou
    {43, "f", "i", {"vec4($0)"}},        // itof
    {86, "f", "u", {"vec4($0)"}},        // utof
    {130, "u", "f", {"ToHalves($0)"}},   // f32tof16
    {131, "f", "u", {"FromHalves($0)"}}, // f16tof32

    // integers
    {30, "i", "ii", {"$0 + $1"}},                         // iadd
    {35, "i", "iii", {"$0 * $1 + $2"}},                   // imad
    {36, "i", "ii", {"max($0, $1)"}},                     // imax
    {37, "i", "ii", {"min($0, $1)"}},                     // imin
    {38, "ii", "ii", {"HighProduct($0, $1)", "$0 * $1"}}, // imul
    {40, "i", "i", {"-$0"}},                              // ineg
    {78,
     "uu",
     "uu", // udiv: by zero it sets every bit
     {"$0 / max($1, 1u) | Mask(not(bvec4($1)))", "$0 % max($1, 1u) | Mask(not(bvec4($1)))"}},
    {81, "uu", "uu", {"HighProduct($0, $1)", "$0 * $1"}},           // umul
    {82, "u", "uuu", {"$0 * $1 + $2"}},                             // umad
    {83, "u", "uu", {"max($0, $1)"}},                               // umax
    {84, "u", "uu", {"min($0, $1)"}},                               // umin
    {132, "uu", "uu", {"$0 + $1", "uvec4(lessThan($0 + $1, $0))"}}, // uaddc
    {133, "uu", "uu", {"$0 - $1", "uvec4(lessThan($0, $1))"}},      // usubb

    // bits; counts and places have five bits only
    {1, "u", "uu", {"$0 & $1"}},                                                            // and
    {59, "u", "u", {"~$0"}},                                                                // not
    {60, "u", "uu", {"$0 | $1"}},                                                           // or
    {87, "u", "uu", {"$0 ^ $1"}},                                                           // xor
    {41, "i", "ii", {"$0 << ($1 & 31)"}},                                                   // ishl
    {42, "i", "ii", {"$0 >> ($1 & 31)"}},                                                   // ishr
    {85, "u", "uu", {"$0 >> ($1 & 31u)"}},                                                  // ushr
    {134, "i", "u", {"bitCount($0)"}},                                                      // countbits
    {135, "i", "u", {"FromTop(findMSB($0))"}},                                              // firstbit_hi
    {136, "i", "u", {"findLSB($0)"}},                                                       // firstbit_lo
    {137, "i", "i", {"FromTop(findMSB($0))"}},                                              // firstbit_shi
    {138, "u", "uuu", {"$2 >> ($1 & 31u) & Ones($0)"}},                                     // ubfe
    {139, "i", "iii", {"SignedField($0 & 31, $1 & 31, $2)"}},                               // ibfe
    {140, "u", "uuuu", {"($2 & Ones($0)) << ($1 & 31u) | $3 & ~(Ones($0) << ($1 & 31u))"}}, // bfi
    {141, "u", "u", {"bitfieldReverse($0)"}},                                               // bfrev

    // textures
    {69, "f", "fts", {"textureOffset($1, $0.xy, $o)"}},                                       // sample
    {72, "f", "ftsf", {"textureLodOffset($1, $0.xy, $3.x, $o)"}},                             // sample_l
    {73, "f", "ftsff", {"textureGradOffset($1, $0.xy, $3.xy, $4.xy, $o)"}},                   // sample_d
    {74, "f", "ftsf", {"textureOffset($1, $0.xy, $o, $3.x)"}},                                // sample_b
    {45, "f", "it", {"Texel($1, $0.xy + $o, $0.w)"}},                                         // ld
    {109, "f", "fts", {"textureGatherOffset($1, $0.xy, $o, $c)"}},                            // gather4
    {127, "f", "fits", {"textureGatherOffset($2, $0.xy, bitfieldExtract($1.xy, 0, 6), $c)"}}, // gather4_po
    {108, "f", "fts", {"vec4(textureQueryLod($1, $0.xy), 0.0, 0.0)"}},                        // lod
    {OP_RESOURCE_INFO, "b", "it", {"Measure($1, $0.x, $m)"}},

    // flow
    {OP_IF, "", "c", {"if ($0) {"}},
    {OP_ELSE, "", "", {"} else {"}},
    {OP_END_IF, "", "", {"}"}},
    {OP_LOOP, "", "", {"while (true) {"}},
    {OP_END_LOOP, "", "", {"}"}},
    {OP_SWITCH, "", "u", {"switch ($0.x) {"}},
    {OP_END_SWITCH, "", "", {"break; }"}}, // a label must not be the last thing
    {6, "", "u", {"case $0.x:"}},
    {10, "", "", {"default:"}},
    {2, "", "", {"break;"}},
    {3, "", "c", {"if ($0) break;"}},
    {7, "", "", {"continue;"}},
    {8, "", "c", {"if ($0) continue;"}},
    {62, "", "", {"return;"}},
    {63, "", "c", {"if ($0) return;"}},
    {13, "", "c", {"if ($0) discard;"}},

    // declarations, and what changes nothing here
    {OP_CUSTOM_DATA, "", ""},
    {OP_DECLARE_RESOURCE, "", "-"},
    {OP_DECLARE_CONSTANT_BUFFER, "", "-"},
    {OP_DECLARE_INPUT, "", "-"},
    {OP_DECLARE_GENERATED_INPUT, "", "-"},
    {OP_DECLARE_SYSTEM_INPUT, "", "-"},
    {OP_DECLARE_PIXEL_INPUT, "", "-"},
    {OP_DECLARE_GENERATED_PIXEL_INPUT, "", "-"},
    {OP_DECLARE_SYSTEM_PIXEL_INPUT, "", "-"},
    {OP_DECLARE_OUTPUT, "", "-"},
    {OP_DECLARE_SYSTEM_OUTPUT, "", "-"},
    {OP_DECLARE_TEMPORARIES, "", ""},
    {OP_DECLARE_INDEXABLE_TEMPORARY, "", ""},
    {58, "", ""},  // nop
    {90, "", ""},  // dcl_sampler
    {91, "", ""},  // dcl_indexrange
    {106, "", ""}, // dcl_globalFlags
};

// They give an answer where DXBC has one and GLSL leaves it open. Each calls only those before it.
constexpr std::string_view HELPER_FUNCTIONS[] = {
    R"(
uvec4 Mask(bvec4 truth) { return mix(uvec4(0u), uvec4(~0u), truth); })",
    R"(
uvec4 Ones(uvec4 count) { return (uvec4(1u) << (count & 31u)) - 1u; })",
    R"(
ivec4 FromTop(ivec4 place) { return mix(31 - place, place, lessThan(place, ivec4(0))); })",
    R"(
uvec4 HighProduct(uvec4 a, uvec4 b) { // umulExtended has given wrong answers on Mesa
    uvec4 first = (a >> 16) * (b & 0xFFFFu) + ((a & 0xFFFFu) * (b & 0xFFFFu) >> 16);
    uvec4 second = (a & 0xFFFFu) * (b >> 16) + (first & 0xFFFFu);
    return (a >> 16) * (b >> 16) + (first >> 16) + (second >> 16);
})",
    R"(
ivec4 HighProduct(ivec4 a, ivec4 b) { return ivec4(HighProduct(uvec4(a), uvec4(b))) - (a >> 31 & b) - (b >> 31 & a); })",
    R"(
ivec4 SignedField(ivec4 width, ivec4 place, ivec4 bits) {
    ivec4 above = 32 - clamp(width, ivec4(1), 32 - place);
    return mix(ivec4(0), bits << (above - place) >> above, bvec4(width));
})",
    R"(
ivec4 ToSigned(vec4 x) {
    ivec4 whole = mix(ivec4(max(x, -2147483648.0)), ivec4(0x7FFFFFFF), greaterThanEqual(x, vec4(2147483648.0)));
    return mix(whole, ivec4(0), isnan(x));
})",
    R"(
uvec4 ToUnsigned(vec4 x) {
    return mix(uvec4(0u), uvec4(x), greaterThan(x, vec4(0.0))) | Mask(greaterThanEqual(x, vec4(4294967296.0)));
})",
    R"(
uvec4 ToHalves(vec4 x) {
    uint first = packHalf2x16(x.xy), second = packHalf2x16(x.zw);
    return uvec4(first, first >> 16, second, second >> 16) & 0xFFFFu;
})",
    R"(
vec4 FromHalves(uvec4 x) {
    return vec4(unpackHalf2x16(x.x).x, unpackHalf2x16(x.y).x, unpackHalf2x16(x.z).x, unpackHalf2x16(x.w).x);
})",
    R"(
ivec2 Size(sampler2D picture, int level) {
    return uint(level) < uint(textureQueryLevels(picture)) ? textureSize(picture, level) : ivec2(0);
})",
    R"(
vec4 Texel(sampler2D picture, ivec2 at, int level) {
    return all(lessThan(uvec2(at), uvec2(Size(picture, level)))) ? texelFetch(picture, at, level) : vec4(0.0);
})",
    R"(
uvec4 Measure(sampler2D picture, int level, int form) {
    ivec4 size = ivec4(Size(picture, level), 0, textureQueryLevels(picture));
    if (form == 2) return uvec4(size);
    return floatBitsToUint(form == 1 ? vec4(1.0 / vec2(size.xy), size.zw) : vec4(size));
})", GPU_TEXEL_NUDGE,
};

// For the log. The comparing reads are among them because the device has no sampler that compares.
struct Unsupported {
    uint32_t first;
    std::string_view names; // of this opcode and the following ones
};
constexpr Unsupported UNSUPPORTED_OPCODES[] = {
    {4, "call callc"},
    {9, "cut"},
    {19, "emit emit_then_cut"},
    {44, "label"},
    {46, "ld_ms"},
    {70, "sample_c sample_c_lz"},
    {92, "dcl_outputtopology dcl_inputprimitive dcl_maxout"},
    {102, "dcl_output_sgv"},
    {110, "samplepos sampleinfo"},
    {120, "fcall bufinfo"},
    {126, "gather4_c"},
    {128, "gather4_po_c"},
    {143, "dcl_stream dcl_function_body dcl_function_table dcl_interface"},
    {156,
     "dcl_uav_typed dcl_uav_raw dcl_uav_structured dcl_tgsm_raw dcl_tgsm_structured dcl_resource_raw "
     "dcl_resource_structured ld_uav_typed store_uav_typed ld_raw store_raw ld_structured store_structured"},
    {190, "sync dadd dmax dmin dmul deq dge dlt dne dmov dmovc dtof ftod eval_snapped eval_sample_index "
          "eval_centroid dcl_gs_instances abort debug_break"},
    {210, "ddiv dfma drcp msad dtoi dtou itod utod"},
};

std::string NameOfUnsupported(uint32_t wanted) {
    for (auto [opcode, names] : UNSUPPORTED_OPCODES)
        for (; !names.empty(); ++opcode) {
            const std::string_view name = names.substr(0, names.find(' '));
            if (opcode == wanted) return std::string(name);
            names.remove_prefix(std::min(name.size() + 1, names.size()));
        }
    return "number " + std::to_string(wanted);
}

} // namespace

const DxbcOperation& Dxbc_FindOperation(uint32_t opcode) {
    const auto found = std::ranges::find(OPERATIONS, opcode, &DxbcOperation::opcode);
    if (found == std::end(OPERATIONS))
        throw DxbcRefusal("the instruction " + NameOfUnsupported(opcode) + " is not supported");
    return *found;
}

std::string Dxbc_HelpersOf(const std::string& code) {
    std::string helpers;
    for (auto helper = std::rbegin(HELPER_FUNCTIONS); helper != std::rend(HELPER_FUNCTIONS); ++helper) {
        const size_t begin = helper->find(' ') + 1;
        const std::string_view call = helper->substr(begin, helper->find('(') + 1 - begin);
        if (code.find(call) != std::string::npos || helpers.find(call) != std::string::npos)
            helpers.insert(0, *helper);
    }
    return helpers + "\n";
}
