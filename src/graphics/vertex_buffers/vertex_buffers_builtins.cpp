// Writing, drawing and freezing come in two forms, by the template argument: one that tells game code what it
// does wrong, and one for the release mode that only keeps it from doing harm.
#include <algorithm>
#include <array>

#include "core/consoles.h"
#include "graphics/builtin_tables.h"
#include "graphics/colours.h"
#include "graphics/shaders/shaders.h"
#include "graphics/textures/textures.h"
#include "graphics/vertex_buffers/vertex_buffers.h"
#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/structs_as_numbers.h"
#include "value/arguments.h"

namespace {

VertexBuffer* BufferArgument(const RValue* args) { return VertexBuffer_Get(Arg_GetInt32(args, 0)); }

VertexBuffer* UnfrozenArgument(const RValue* args) {
    VertexBuffer* buffer = BufferArgument(args);
    return buffer && !buffer->frozen ? buffer : nullptr;
}

// --- making and asking ------------------------------------------------------------------------------------

void CreateBuffer(RValue& result, int size) {
    std::unique_ptr<VertexBuffer> buffer =
        VertexBuffer::Create(size_t(std::max(size, int(VertexBuffer::SMALLEST_SIZE))));
    result = RValue::Real(buffer ? VertexBuffer_Add(std::move(buffer)) : -1);
}

void vertex_create_buffer(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    result = RValue::Real(-1);
    if (argc != 0) return Error_Raise("vertex_create_buffer: Illegal argument count");
    CreateBuffer(result, 32768);
}

void vertex_create_buffer_ext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    CreateBuffer(result, Arg_GetInt32(args, 0));
}

void vertex_delete_buffer(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1) return Error_Raise("vertex_delete_buffer: Illegal argument count");
    if (!BufferArgument(args)) return Error_Raise("vertex_delete_buffer: Invalid vertex buffer specified");
    VertexBuffer_Free(Arg_GetInt32(args, 0));
}

void vertex_get_number(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(0);
    if (argc != 1) return Error_Raise("vertex_get_number: Illegal argument count");
    const VertexBuffer* buffer = BufferArgument(args);
    if (!buffer) return Error_Raise("vertex_get_number: specified vertex buffer doesn't exists");
    result = RValue::Real(buffer->vertexCount);
}

void vertex_get_buffer_size(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const VertexBuffer* buffer = BufferArgument(args);
    if (!buffer) return Error_Raise("Vertex Buffer index is out of range");
    result = RValue::Real(double(buffer->capacity));
}

// --- filling ----------------------------------------------------------------------------------------------

void vertex_begin(RValue&, CInstance*, CInstance*, int, RValue* args) {
    VertexBuffer* buffer = UnfrozenArgument(args);
    if (!buffer) return Error_Raise("Illegal vertex buffer specified");
    const VertexFormat* format = VertexFormat_Find(uint32_t(Arg_GetInt32(args, 1)));
    if (!format) return Error_Raise("Illegal vertex format specified");
    buffer->Begin(*format);
}

void vertex_end(RValue&, CInstance*, CInstance*, int, RValue* args) {
    VertexBuffer* buffer = UnfrozenArgument(args);
    if (!buffer) return Error_Raise("Illegal vertex buffer specified.");
    if (buffer->writtenElements) return Error_Raise("Must finish writing vertex before end.");
    buffer->End();
}

constexpr int ANY_USAGE = 0;

// Null after a runtime error.
const VertexFormatElement* FindUnwritten(const VertexFormat& format, uint32_t written, int type, int usage) {
    bool skipped = false;
    for (const VertexFormatElement& element : format.elements) {
        if (element.type != type || (usage != ANY_USAGE && element.usage != usage)) continue;
        if (!(written & element.bit)) return &element;
        skipped = true;
    }
    Error_Raise(skipped ? "VERTEX BUILDER: element already written, must write the whole vertex first\n\n"
                        : "VERTEX BUILDER: Vertex format does not contain selected type.\n\n");
    return nullptr;
}

// Such code breaks in the release mode, which writes the elements as they come.
void WarnOfOrder(const VertexFormat& format, const VertexFormatElement& element, uint32_t written) {
    for (const VertexFormatElement* earlier = format.elements.data(); earlier != &element; ++earlier)
        if (!(written & earlier->bit))
            DebugConsole.Output(
                "warning - %s - vertex buffer is being filled out of order, should be filled in "
                "same order as format declaration\n",
                Function_CurrentName());
}

void StoreChecked(VertexBuffer& buffer, int type, int usage, const void* value, size_t size) {
    const VertexFormat* format = VertexFormat_Find(buffer.buildingFormat);
    if (!format) return Error_Raise("VERTEX BUILDER: vertex format invalid\n\n");
    const VertexFormatElement* element = FindUnwritten(*format, buffer.writtenElements, type, usage);
    if (!element) return;
    if (usage != ANY_USAGE) WarnOfOrder(*format, *element, buffer.writtenElements);
    buffer.Store(*format, *element, value, size);
}

// How the arguments behind the buffer become an element.
template<int Count> struct Floats {
    static constexpr int TYPE = ELEMENT_FLOAT1 + Count - 1, ARGUMENTS = Count;
    static std::array<float, Count> Read(const RValue* args) {
        std::array<float, Count> values;
        for (int i = 0; i < Count; ++i)
            values[size_t(i)] = float(Arg_GetReal(args, i + 1));
        return values;
    }
};
struct ColourAndAlpha {
    static constexpr int TYPE = ELEMENT_COLOUR, ARGUMENTS = 2;
    static uint32_t Read(const RValue* args) {
        return Colour_PackAlpha(Arg_GetUint32(args, 1), Colour_AlphaToByte(Arg_GetFloat(args, 2)));
    }
};
struct ColourWord {
    static constexpr int TYPE = ELEMENT_COLOUR, ARGUMENTS = 1;
    static uint32_t Read(const RValue* args) { return Arg_GetUint32(args, 1); }
};
struct Bytes {
    static constexpr int TYPE = ELEMENT_BYTES, ARGUMENTS = 4;
    static std::array<uint8_t, 4> Read(const RValue* args) {
        return {uint8_t(Arg_GetUint32(args, 1)), uint8_t(Arg_GetUint32(args, 2)),
                uint8_t(Arg_GetUint32(args, 3)), uint8_t(Arg_GetUint32(args, 4))};
    }
};

template<bool Validating, class Element, int Usage = ANY_USAGE>
void Write(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    if constexpr (Validating) {
        if (argc != Element::ARGUMENTS + 1) return Error_Raise("VERTEX BUILDER: Illegal argument count");
        VertexBuffer* buffer = UnfrozenArgument(args);
        if (!buffer) return Error_Raise("VERTEX BUILDER: Illegal vertex buffer specified.");
        if (!buffer->IsFilling())
            return Error_Raise("VERTEX BUILDER: Must use vertex_begin() before writing to buffer");
        const auto value = Element::Read(args);
        StoreChecked(*buffer, Element::TYPE, Usage, &value, sizeof value);
    } else if (VertexBuffer* buffer = BufferArgument(args); buffer && buffer->IsFilling()) {
        buffer->Append(Element::Read(args));
    }
}

// --- drawing ----------------------------------------------------------------------------------------------

// Why the buffer cannot be drawn so; null when it can.
const char* SubmitFault(const VertexBuffer* buffer, int kind) {
    if (!buffer) return "Illegal vertex buffer specified.";
    if (buffer->committedFormat == VertexBuffer::NO_FORMAT)
        return "Must finish with vertex_end() before submitting.";
    if (kind < POINT_LIST || kind > TRIANGLE_FAN ||
        (buffer->frozen && !VertexBuilder_SupportsStaticKind(kind)))
        return "Primitive type error.";
    return nullptr;
}

template<bool Validating> void vertex_submit(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    constexpr uint32_t LEAST_USAGES = 1u << USAGE_POSITION | 1u << USAGE_COLOUR;
    if (Validating && argc != 3) return Error_Raise("vertex_submit: Illegal argument count");
    const int kind = Arg_GetInt32(args, 1);
    VertexBuffer* buffer = BufferArgument(args);
    if (const char* fault = SubmitFault(buffer, kind)) {
        if (Validating) Error_Raise("vertex_submit: %s", fault);
        return;
    }
    const VertexFormat* format = VertexFormat_Find(buffer->committedFormat);
    if (!format && buffer->frozen) return OutputConsole.Output("vertex_submit: vertex format invalid\n");
    if (!format) return Error_Raise("vertex_submit: vertex format invalid");
    if (!buffer->frozen && !Shader_IsBound() && (format->usageMask & LEAST_USAGES) != LEAST_USAGES)
        return Error_Raise(
            "vertex_submit: vertex format not supported by fixed function emulation (at a minimum "
            "you need position and colour)");
    TextureD3D* texture = GR_Texture_GetTexture(Texture_FromHandle(Arg_GetPtrOrInt(args, 2)));
    if (!buffer->Submit(*format, kind, texture))
        OutputConsole.Output("vertex_submit()::size exceeds maximum allowable size\n");
}

template<bool Validating> void vertex_freeze(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (Validating && argc != 1) return Error_Raise("vertex_freeze: Illegal argument count");
    VertexBuffer* buffer = UnfrozenArgument(args);
    if (buffer && !buffer->IsFilling())
        result = RValue::Real(buffer->Freeze() ? 0 : -1);
    else if (Validating)
        Error_Raise("vertex_freeze: %s",
                    buffer ? "must end the vertex builder first" : "Illegal vertex buffer specified.");
}

template<bool Validating>
constexpr BuiltinRow TABLE[] = {
    {"vertex_create_buffer", vertex_create_buffer, 0},
    {"vertex_create_buffer_ext", vertex_create_buffer_ext, 1},
    {"vertex_delete_buffer", vertex_delete_buffer, 1},
    {"vertex_get_number", vertex_get_number, 1},
    {"vertex_get_buffer_size", vertex_get_buffer_size, 1},
    {"vertex_begin", StructsAsNumbers<vertex_begin>, 2},
    {"vertex_end", vertex_end, 1},
    {"vertex_position", StructsAsNumbers<Write<Validating, Floats<2>, USAGE_POSITION>>, 3},
    {"vertex_position_3d", StructsAsNumbers<Write<Validating, Floats<3>, USAGE_POSITION>>, 4},
    {"vertex_colour", StructsAsNumbers<Write<Validating, ColourAndAlpha, USAGE_COLOUR>>, 3},
    {"vertex_color", StructsAsNumbers<Write<Validating, ColourAndAlpha, USAGE_COLOUR>>, 3},
    {"vertex_argb", StructsAsNumbers<Write<Validating, ColourWord, USAGE_COLOUR>>, 2},
    {"vertex_texcoord", StructsAsNumbers<Write<Validating, Floats<2>, USAGE_TEX_COORD>>, 3},
    {"vertex_normal", StructsAsNumbers<Write<Validating, Floats<3>, USAGE_NORMAL>>, 4},
    {"vertex_float1", StructsAsNumbers<Write<Validating, Floats<1>>>, 2},
    {"vertex_float2", StructsAsNumbers<Write<Validating, Floats<2>>>, 3},
    {"vertex_float3", StructsAsNumbers<Write<Validating, Floats<3>>>, 4},
    {"vertex_float4", StructsAsNumbers<Write<Validating, Floats<4>>>, 5},
    {"vertex_ubyte4", StructsAsNumbers<Write<Validating, Bytes>>, 5},
    {"vertex_submit", vertex_submit<Validating>, 3},
    {"vertex_freeze", vertex_freeze<Validating>, 1},
};

} // namespace

BuiltinTable VertexBuffer_Builtins() { return TABLE<true>; }

void SetVertexWriterFunctions(bool validating) {
    for (const BuiltinRow& row : validating ? BuiltinTable(TABLE<true>) : BuiltinTable(TABLE<false>))
        Function_Replace(row.name, row.routine);
}
