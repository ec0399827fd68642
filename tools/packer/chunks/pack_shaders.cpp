// Shaders, and the descriptions of effects.
#include "packer/chunks/game_packer.h"
#include "packer/shaders/shader_assembler.h"
#include "packer/shaders/shader_container.h"

namespace packer {

namespace {

// A stage with its tables. Its offsets count from its own beginning, so it holds its names itself.
class StageBlob {
  public:
    explicit StageBlob(const AssembledStage& stage) {
        constexpr size_t BUFFERS = 4, UNIFORMS = 8, SAMPLERS = 12, INPUTS = 20, CODE = 24, HEAD = 52;
        bytes.resize(HEAD);
        BeginTable(BUFFERS, stage.buffers.size());
        for (const AssembledStage::Buffer& buffer : stage.buffers)
            AddEntry("cb" + std::to_string(buffer.slot), {buffer.slot, 0, 0, buffer.size});
        BeginTable(UNIFORMS, stage.uniforms.size());
        for (const AssembledStage::Uniform& one : stage.uniforms)
            AddEntry(one.name,
                     {one.buffer, one.offset, one.size, one.type, one.columns, one.rows, one.elements});
        BeginTable(SAMPLERS, stage.samplers.size());
        for (const AssembledStage::Named& sampler : stage.samplers)
            AddEntry(sampler.name, {sampler.number, 0});
        BeginTable(INPUTS, stage.inputs.size());
        for (const AssembledStage::Named& input : stage.inputs)
            AddEntry(input.name, {input.number, 0, 0, 0});
        BeginTable(CODE, stage.container.size());
        bytes.Add(stage.container);
        for (const auto& [offsetAt, name] : names) {
            bytes.PointHere(offsetAt);
            bytes.AddText(name);
        }
    }

    ShaderBytes bytes;

  private:
    void BeginTable(size_t countAt, size_t count) {
        constexpr size_t FROM_COUNT_TO_OFFSET = 24;
        bytes.Set(countAt, count);
        bytes.PointHere(countAt + FROM_COUNT_TO_OFFSET);
    }
    void AddEntry(const std::string& name, std::initializer_list<uint32_t> words) {
        names.emplace_back(bytes.size(), name);
        bytes.Add(0);
        for (uint32_t word : words)
            bytes.Add(word);
    }

    std::vector<std::pair<size_t, std::string>> names;
};

} // namespace

void GamePacker::WriteShader(const Shader& shader) {
    writer.Text(shader.name.text);
    writer.UInt32(shader.columnMajor ? 1 : 4);
    writer.Zeros(6 * sizeof(uint32_t)); // its source in other languages
    if (shader.vertex.Empty() || shader.pixel.Empty()) {
        writer.TextOrNone(shader.vertex.text);
        writer.TextOrNone(shader.pixel.text);
        writer.UInt32(0);
        return;
    }
    const DataWriter::Place vertex = writer.OffsetToLater(), pixel = writer.OffsetToLater();
    writer.UInt32(0); // names of attributes
    for (const auto& [place, listing] : {std::pair(vertex, shader.vertex), std::pair(pixel, shader.pixel)}) {
        const StageBlob blob(AssembleStage(listing));
        writer.Mark(place);
        writer.Bytes(blob.bytes.data(), blob.bytes.size());
    }
}

void GamePacker::WriteShaders() {
    if (game.shaders.empty()) return;
    writer.Chunk("SHDR",
                 [&] { writer.List(game.shaders, [&](const Shader& shader) { WriteShader(shader); }); });
}

void GamePacker::WriteEffectDescriptions() {
    if (game.effects.empty()) return;
    writer.Chunk("FEDS", [&] {
        writer.UInt32(1); // the version
        writer.List(game.effects, [&](const EffectDescription& effect) {
            writer.Text(effect.name.text);
            writer.Text(effect.info.text);
        });
    });
}

} // namespace packer
