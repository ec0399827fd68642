// Vertices from byte buffers and into them, unchanged: so games save and load their models.
#include <algorithm>

#include "data/buffers/buffer_ranges.h"
#include "data/buffers/buffer_table.h"
#include "graphics/builtin_tables.h"
#include "graphics/vertex_buffers/vertex_buffers.h"
#include "script/errors.h"
#include "script/structs_as_numbers.h"
#include "value/arguments.h"

namespace {

void Complain(const char* complaint) { Error_Raise("%s: %s", Function_CurrentName(), complaint); }

// --- from byte buffers ------------------------------------------------------------------------------------

// With `Part`, an offset and a number of vertices follow.
template<bool Part> void CreateFromBytes(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (argc != (Part ? 4 : 2)) return Complain("Illegal argument count");
    const IBuffer* source = Buffer_Get(Arg_GetInt32(args, 0));
    if (!source) return Complain("specified buffer doesn't exists");
    const VertexFormat* format = VertexFormat_Find(uint32_t(Arg_GetInt32(args, 1)));
    if (!format) return Complain("specified vertex format doesn't exist");
    const int offset = Part ? Arg_GetInt32(args, 2) : 0;
    const int64_t size = Part ? int64_t(format->stride) * Arg_GetInt32(args, 3) : source->usedSize;
    std::unique_ptr<VertexBuffer> buffer =
        size < 0 ? nullptr
                 : VertexBuffer::Create(std::max(size_t(size), Part ? 0 : VertexBuffer::SMALLEST_SIZE));
    if (!buffer) return Complain("could not create vertex buffer");
    Buffer_CopyMemory(buffer->data.get(), int(size), source->data, source->size, offset, int(size), 0, false,
                      source->kind == buffer_wrap);
    buffer->Commit(*format, size_t(size));
    result = RValue::Real(VertexBuffer_Add(std::move(buffer)));
}

// --- into byte buffers ------------------------------------------------------------------------------------

// The first argument; null after a runtime error.
const VertexBuffer* SourceArgument(const RValue* args, const char* missing, const char* action) {
    const VertexBuffer* buffer = VertexBuffer_Get(Arg_GetInt32(args, 0));
    if (!buffer)
        Complain(missing);
    else if (buffer->frozen || buffer->vertexCount == 0 || buffer->committedFormat == VertexBuffer::NO_FORMAT)
        Error_Raise("%s: Can't %s from %s vertex buffer.", Function_CurrentName(), action,
                    buffer->frozen ? "frozen" : "empty");
    else
        return buffer;
    return nullptr;
}

// Empty after a runtime error.
std::span<const uint8_t> VertexRange(const VertexBuffer& buffer, int start, int count) {
    const VertexFormat* format = VertexFormat_Find(buffer.committedFormat);
    const std::span<const uint8_t> all = format ? buffer.Vertices(*format) : std::span<const uint8_t>();
    const int held = format ? int(all.size()) / format->stride : buffer.vertexCount;
    if (count <= 0)
        Complain("Specified number of verts invalid.");
    else if (start < 0 || start >= held)
        Complain("Specified start vertex out of range.");
    else if (!format)
        Complain("vertex format is invalid.");
    else
        return all.subspan(size_t(start * format->stride),
                           size_t(std::min(count, held - start) * format->stride));
    return {};
}

// With `Part`, the first vertex and their number follow.
template<bool Part> void CreateFromVertices(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const VertexBuffer* source =
        SourceArgument(args, "Specified vertex buffer doesn't exist.", "create buffer");
    if (!source) return;
    const int kind = Arg_GetInt32(args, 1), alignment = Arg_GetInt32(args, 2);
    if (alignment < 1 || alignment > 1024) return Complain("Illegal alignment size");
    const std::span<const uint8_t> bytes = VertexRange(*source, Part ? Arg_GetInt32(args, 3) : 0,
                                                       Part ? Arg_GetInt32(args, 4) : source->vertexCount);
    if (bytes.empty()) return;
    const int size = int(bytes.size()), index = Buffer_Create(size, kind, alignment);
    if (!Buffer_Get(index))
        return Error_Raise("buffer_create_from_vertex_buffer: Error occurred created buffer");
    Buffer_CopyFromMemory(Buffer_Get(index), bytes.data(), size, 0, size, 0, false, false, false);
    result = RValue::Real(index);
}

void CopyFromVertices(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const VertexBuffer* source = SourceArgument(args, "Illegal Vertex Buffer Index", "copy");
    if (!source) return;
    const std::span<const uint8_t> bytes = VertexRange(*source, Arg_GetInt32(args, 1), Arg_GetInt32(args, 2));
    if (bytes.empty()) return;
    IBuffer* destination = Buffer_Get(Arg_GetInt32(args, 3));
    if (!destination) return Complain("Illegal Destination Buffer Index");
    Buffer_CopyFromMemory(destination, bytes.data(), int(bytes.size()), 0, int(bytes.size()),
                          Arg_GetInt32(args, 4), true, destination->kind == buffer_wrap, false);
}

constexpr BuiltinRow TABLE[] = {
    {"vertex_create_buffer_from_buffer", StructsAsNumbers<CreateFromBytes<false>>, 2},
    {"vertex_create_buffer_from_buffer_ext", StructsAsNumbers<CreateFromBytes<true>>, 4},
    {"buffer_create_from_vertex_buffer", StructsAsNumbers<CreateFromVertices<false>>, 3},
    {"buffer_create_from_vertex_buffer_ext", StructsAsNumbers<CreateFromVertices<true>>, 5},
    {"buffer_copy_from_vertex_buffer", StructsAsNumbers<CopyFromVertices>, 5},
};

} // namespace

BuiltinTable VertexBytes_Builtins() { return TABLE; }
