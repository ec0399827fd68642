// Vertex layouts that game code describes: an ordered list of typed elements, each with what it is used for.
// The batcher looks up their size, input layouts match their elements against what a shader reads.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "host/gpu/gpu_device.h"

enum VertexUsage : int {
    USAGE_POSITION = 1,
    USAGE_COLOUR,
    USAGE_NORMAL,
    USAGE_TEX_COORD,
    USAGE_BLEND_WEIGHT,
    USAGE_BLEND_INDICES,
    USAGE_POINT_SIZE,
    USAGE_TANGENT,
    USAGE_BINORMAL,
    USAGE_TESS_FACTOR,
    USAGE_POSITION_T,
    USAGE_FOG,
    USAGE_DEPTH,
    USAGE_SAMPLE,
};
const char* VertexUsage_SemanticName(int usage);

enum VertexElementType : int {
    ELEMENT_FLOAT1 = 1,
    ELEMENT_FLOAT2,
    ELEMENT_FLOAT3,
    ELEMENT_FLOAT4,
    ELEMENT_COLOUR,
    ELEMENT_BYTES
};

struct VertexFormatElement {
    int offset = 0;
    int type = 0;
    int usage = 0;
    uint32_t bit = 0; // by place in the format, 0 from the 33rd on
};

struct VertexFormat {
    static constexpr size_t COUNTED_ELEMENTS = 32; // that have a bit
    void AddElement(int type, int usage);

    uint32_t id = 0; // with SCRIPT_FORMAT_BIT
    std::vector<VertexFormatElement> elements;
    std::vector<GpuInputElement> inputs; // the same, as the device takes them
    uint32_t elementsMask = 0;
    int stride = 0;
    uint32_t usageMask = 0;
};

VertexFormat* VertexFormat_Find(uint32_t id); // null when there is none, or it has no elements
// Gives a finished format its id and keeps it.
uint32_t VertexFormat_Add(std::unique_ptr<VertexFormat> format);
void VertexFormat_Delete(uint32_t id);
void VertexFormat_FreeAll();
extern std::unique_ptr<VertexFormat> FormatBeingBuilt; // by game code; null while it builds none

// One input of a shader, by usage and by which element of that usage.
struct ShaderSemantic {
    int usage = 0;
    int index = 0;
};

// The input layouts made for one program, one for each vertex format that it drew. Those of deleted formats
// go when a new one comes.
class InputLayoutCache {
  public:
    // `none` when the format lacks an input that the program reads; that is said once in the log.
    GpuInputLayout Get(uint32_t format, GpuProgram program, const std::vector<ShaderSemantic>& semantics);
    void Release();

  private:
    struct Entry {
        uint32_t format;
        GpuInputLayout layout;
    };
    void ForgetDeletedFormats();

    std::vector<Entry> entries;
    size_t last = 0;
};
