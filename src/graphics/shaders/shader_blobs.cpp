#include "graphics/shaders/shader_blobs.h"

#include "host/gpu/gpu_device.h"

namespace {

// No compiler writes more. All entries may share one name, so the file's length alone bounds nothing.
constexpr uint32_t LARGEST_BUFFER = 65536, MOST_UNIFORMS = 16384, MOST_SAMPLERS = 16, MOST_INPUTS = 32;
constexpr size_t LONGEST_NAME = 1024;

std::string ReadName(ByteReader& entry) {
    const uint32_t offset = entry.ReadUInt32();
    const std::string_view name = offset ? entry.TextAt(offset) : "";
    if (name.size() > LONGEST_NAME) entry.Fail("a name is too long");
    return std::string(name);
}

ShaderReflection::Buffer ReadBuffer(ByteReader& entry) {
    entry.Skip(4);
    const int slot = entry.ReadInt32();
    entry.Skip(8);
    const uint32_t size = entry.ReadUInt32();
    if (size > LARGEST_BUFFER) entry.Fail("a constant buffer is too large");
    return {slot, size};
}

ShaderUniform ReadUniform(ByteReader& entry) {
    ShaderUniform uniform{.name = ReadName(entry)};
    for (uint32_t* field : {&uniform.buffer, &uniform.offset, &uniform.size, &uniform.type, &uniform.columns,
                            &uniform.rows, &uniform.arrayElements})
        *field = entry.ReadUInt32();
    return uniform;
}

ShaderSampler ReadSampler(ByteReader& entry) {
    ShaderSampler sampler{ReadName(entry), entry.ReadInt32()};
    entry.Skip(4);
    return sampler;
}

ShaderReflection::Input ReadInput(ByteReader& entry) {
    ShaderReflection::Input input{ReadName(entry), entry.ReadInt32()};
    entry.Skip(12);
    return input;
}

// The head of a blob has the counts of all tables first, and their offsets in the same order behind them.
constexpr size_t FROM_COUNT_TO_OFFSET = 24;

template<class Entry>
std::vector<Entry> ReadTable(const ByteReader& blob, size_t countAt, uint32_t most,
                             Entry (*read)(ByteReader&)) {
    const uint32_t count = blob.At(countAt).ReadUInt32();
    const uint32_t offset = blob.At(countAt + FROM_COUNT_TO_OFFSET).ReadUInt32();
    if (count == 0 || offset == 0) return {};
    if (count > most) blob.At(countAt).Fail("a table is too long");
    std::vector<Entry> entries;
    for (ByteReader table = blob.At(offset); entries.size() < count;)
        entries.push_back(read(table));
    return entries;
}

std::vector<uint8_t> ReadBytecode(const ByteReader& blob, size_t lengthAt) {
    const uint32_t length = blob.At(lengthAt).ReadUInt32();
    const uint32_t offset = blob.At(lengthAt + FROM_COUNT_TO_OFFSET).ReadUInt32();
    if (offset == 0) return {};
    const uint8_t* bytes = blob.At(offset).ReadBytes(length);
    return {bytes, bytes + length};
}

} // namespace

ShaderReflection ShaderM_ReadReflection(ByteReader place) {
    const ByteReader blob = place.ReadBlock(place.Remaining(), "shader stage");
    return {.buffers = ReadTable(blob, 4, GPU_CONSTANT_SLOTS, ReadBuffer),
            .uniforms = ReadTable(blob, 8, MOST_UNIFORMS, ReadUniform),
            .samplers = ReadTable(blob, 12, MOST_SAMPLERS, ReadSampler),
            .inputs = ReadTable(blob, 20, MOST_INPUTS, ReadInput),
            .bytecode = ReadBytecode(blob, 24)};
}
