// Assembles one stage of a shader into DXBC, and gathers the tables that a data file holds beside it. The
// instructions are written as disassemblers print them, one a line; what follows a ";" is for the reader.
//
//     ps_4_0                                   ; or vs_4_0, ps_5_0 ...
//     uniform tint, float4, cb0[1]             ; also int2, bool, float[8], float4x4[5]; cb0[1].z
//     dcl_constantbuffer cb0[2]
//     dcl_sampler s0, zv_BaseTexture           ; with the name that game code asks for
//     dcl_resource t0
//     dcl_input_ps v1.xy, linear               ; constant, centroid, noperspective
//     dcl_input_ps_siv v0.xyzw, position       ; dcl_input_ps_sgv v2.x, is_front_face
//     dcl_output o0.xyzw
//     dcl_temps 1                              ; dcl_indexableTemp x0[4]
//     sample(1,0) r0.xyzw, v1.xyxx, t0.xyzw, s0
//     mul_sat o0.xyzw, -|r0.xyzw|, l(1.0, 0.5, 2, 0x3F800000)
//
// A vertex stage has "dcl_input v0.xyz, POSITION0" (", uint" for whole numbers), "dcl_input_sgv v1.x,
// vertex_id" and "dcl_output_siv o0.xyzw, position". "dcl_immediateConstantBuffer" takes a list of l(...).
// Indices can be computed, as in cb0[r0.x + 2] and icb[r0.y]; conditions end in _z or _nz.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "packer/game_builder.h"

namespace packer {

struct AssembledStage {
    struct Buffer {
        uint32_t slot, size;
    };
    struct Uniform {
        std::string name;
        uint32_t buffer, offset, size, type, columns, rows, elements; // the buffer by its place in the list
    };
    struct Named { // a sampler and its slot, or a semantic and its index
        std::string name;
        uint32_t number;
    };
    std::vector<Buffer> buffers;
    std::vector<Uniform> uniforms;
    std::vector<Named> samplers, inputs;
    std::vector<uint8_t> container;
};

AssembledStage AssembleStage(const Listing& listing); // throws a PackError that names the line

} // namespace packer
