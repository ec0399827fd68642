#include "graphics/vertex_buffers/vertex_formats.h"

#include <algorithm>
#include <array>

#include "core/consoles.h"
#include "graphics/device/device.h"
#include "graphics/drawing/vertex_batcher.h"

namespace {

std::vector<std::unique_ptr<VertexFormat>> formats; // by the id's low bits; a game never gets one twice

constexpr std::array<const char*, 15> SEMANTIC_NAMES = {
    "INVALID", "POSITION", "COLOR",      "NORMAL",    "TEXCOORD", "BLENDWEIGHT", "BLENDINDICES", "PSIZE",
    "TANGENT", "BINORMAL", "TESSFACTOR", "POSITIONT", "FOG",      "DEPTH",       "SAMPLE"};

std::vector<GpuInputElement> BuiltinElements(uint32_t format) {
    using enum GpuElementType;
    switch (format) {
    case FORMAT_COLOUR:
        return {{"POSITION", 0, float3, 0}, {"COLOR", 0, unormByte4, 12}};
    case FORMAT_TEXTURED:
        return {{"TEXCOORD", 0, float2, 0}, {"COLOR", 0, unormByte4, 8}, {"POSITION", 0, float3, 12}};
    case FORMAT_LIT:
        return {{"POSITION", 0, float3, 0},
                {"NORMAL", 0, float3, 12},
                {"COLOR", 0, unormByte4, 24},
                {"TEXCOORD", 0, float2, 28}};
    default:
        return {};
    }
}

GpuElementType ElementType(int type) {
    switch (type) {
    case ELEMENT_FLOAT1:
        return GpuElementType::float1;
    case ELEMENT_FLOAT2:
        return GpuElementType::float2;
    case ELEMENT_FLOAT3:
        return GpuElementType::float3;
    case ELEMENT_COLOUR:
        return GpuElementType::unormByte4;
    case ELEMENT_BYTES:
        return GpuElementType::byte4;
    default:
        return GpuElementType::float4;
    }
}

} // namespace

const char* VertexUsage_SemanticName(int usage) {
    return SEMANTIC_NAMES[usage > 0 && usage < int(SEMANTIC_NAMES.size()) ? size_t(usage) : 0];
}

std::unique_ptr<VertexFormat> FormatBeingBuilt;

void VertexFormat::AddElement(int type, int usage) {
    const uint32_t bit = elements.size() < COUNTED_ELEMENTS ? 1u << elements.size() : 0;
    elements.push_back({stride, type, usage, bit});
    elementsMask |= bit;
    usageMask |= 1u << usage;
    stride += type <= ELEMENT_FLOAT4 ? 4 * type : 4;
}

VertexFormat* VertexFormat_Find(uint32_t id) {
    size_t place = id ^ SCRIPT_FORMAT_BIT; // without the bit the place lies far outside
    return place < formats.size() ? formats[place].get() : nullptr;
}

uint32_t VertexFormat_Add(std::unique_ptr<VertexFormat> format) {
    format->id = uint32_t(formats.size()) | SCRIPT_FORMAT_BIT;
    format->inputs.clear();
    for (const VertexFormatElement& element : format->elements) {
        const char* semantic = VertexUsage_SemanticName(element.usage);
        auto same =
            std::count_if(format->inputs.begin(), format->inputs.end(),
                          [&](const GpuInputElement& earlier) { return earlier.semantic == semantic; });
        format->inputs.push_back({semantic, int(same), ElementType(element.type), element.offset});
    }
    const uint32_t id = format->id;
    formats.push_back(format->stride > 0 ? std::move(format) : nullptr); // everybody divides by the stride
    return id;
}

void VertexFormat_Delete(uint32_t id) {
    if (!VertexFormat_Find(id)) return;
    VertexBuilder_Flush();
    formats[id ^ SCRIPT_FORMAT_BIT].reset();
}

void VertexFormat_FreeAll() {
    VertexBuilder_Flush();
    formats.clear();
    FormatBeingBuilt.reset();
}

// --- input layouts ----------------------------------------------------------------------------------------

namespace {

bool IsDeleted(uint32_t format) { return format & SCRIPT_FORMAT_BIT && !VertexFormat_Find(format); }

} // namespace

GpuInputLayout InputLayoutCache::Get(uint32_t format, GpuProgram program,
                                     const std::vector<ShaderSemantic>& semantics) {
    if (last < entries.size() && entries[last].format == format) return entries[last].layout;
    auto known = std::find_if(entries.begin(), entries.end(),
                              [&](const Entry& entry) { return entry.format == format; });
    if (known != entries.end()) {
        last = size_t(known - entries.begin());
        return known->layout;
    }
    if (IsDeleted(format)) return GpuInputLayout::none;
    ForgetDeletedFormats();
    VertexFormat* script = VertexFormat_Find(format);
    std::vector<GpuInputElement> offered = script ? script->inputs : BuiltinElements(format), elements;
    for (const ShaderSemantic& semantic : semantics)
        for (const GpuInputElement& element : offered)
            if (element.semantic == VertexUsage_SemanticName(semantic.usage) &&
                element.index == semantic.index)
                elements.push_back(element);
    GpuInputLayout layout = GpuInputLayout::none;
    if (!elements.empty()) {
        layout = GR_Device()->CreateInputLayout(program, elements);
        if (layout == GpuInputLayout::none)
            OutputConsole.Output(
                "Could not generate input layout (is there a mismatch between your shader and vertex "
                "format?)\n");
    }
    last = entries.size();
    entries.push_back({format, layout});
    return layout;
}

void InputLayoutCache::ForgetDeletedFormats() {
    std::erase_if(entries, [](const Entry& entry) {
        if (!IsDeleted(entry.format)) return false;
        GR_Device()->DestroyInputLayout(entry.layout);
        return true;
    });
}

void InputLayoutCache::Release() {
    for (const Entry& entry : entries)
        if (GR_Device()) GR_Device()->DestroyInputLayout(entry.layout);
    entries.clear();
    last = 0;
}
