#include "support/gpu_recorder.h"

#include <algorithm>
#include <sstream>

namespace {

template<typename Part> void Write(std::ostringstream& line, const Part& part) {
    if constexpr (std::is_enum_v<Part>)
        line << int64_t(part);
    else if constexpr (std::is_same_v<Part, GpuRect>)
        line << part.x << " " << part.y << " " << part.width << " " << part.height;
    else
        line << part;
}

bool IsInside(const GpuRect& area, int width, int height) {
    return area.x >= 0 && area.y >= 0 && area.width > 0 && area.height > 0 && area.x + area.width <= width &&
           area.y + area.height <= height;
}

} // namespace

template<typename... Parts> void GpuRecorder::Note(const Parts&... parts) {
    if (!recording) return;
    std::ostringstream line;
    (Write(line, parts), ...);
    calls.push_back(line.str());
}

void GpuRecorder::Mistake(const std::string& text) { mistakes.push_back(text); }

void GpuRecorder::ClearRecord() {
    calls.clear();
    draws.clear();
    drawCount = vertexCount = 0;
    presentCount = 0;
}

// --- objects ----------------------------------------------------------------------------------------------

uint32_t GpuRecorder::Add(Object object) {
    bool works = open && !losing;
    lastResult = works ? GpuResult::ok : GpuResult::lost;
    if (!works) return 0;
    objects.push_back(std::move(object));
    return uint32_t(objects.size());
}

GpuRecorder::Object* GpuRecorder::Find(uint32_t handle, Kind kind) {
    size_t place = size_t(handle) - 1;
    return place < objects.size() && objects[place].kind == kind ? &objects[place] : nullptr;
}

GpuRecorder::Object* GpuRecorder::Need(uint32_t handle, Kind kind, const char* call) {
    Object* object = Find(handle, kind);
    if (!object)
        Mistake(std::string(call) + " with object " + std::to_string(handle) + ", which there is not");
    return object;
}

void GpuRecorder::Destroy(uint32_t handle, Kind kind, const char* call) {
    if (handle && open && Need(handle, kind, call)) objects[handle - 1] = {};
}

// --- the device -------------------------------------------------------------------------------------------

bool GpuRecorder::Open(SDL_Window*, int width, int height) {
    Close();
    lastResult = refuseToOpen ? GpuResult::failed : GpuResult::ok;
    if (refuseToOpen) return false;
    open = true;
    losing = false;
    ++openCount;
    capabilities = {};
    capabilities.adapter = "recorder";
    capabilities.largestTexture = largestTexture;
    state = {};
    constants = {};
    vertexBuffer = GpuBuffer::none;
    Note("open ", width, "x", height);
    return true;
}

void GpuRecorder::Close() {
    if (!open) return;
    open = false;
    for (Object& object : objects)
        object = {};
    Note("close");
}

bool GpuRecorder::SupportsSamples(GpuFormat, int samples) {
    return std::find(sampleCounts.begin(), sampleCounts.end(), samples) != sampleCounts.end();
}

GpuResult GpuRecorder::Resize(int width, int height) {
    Note("resize ", width, "x", height);
    return lastResult = losing ? GpuResult::lost : GpuResult::ok;
}

GpuResult GpuRecorder::Present(int interval) {
    Note("present ", interval);
    ++presentCount;
    lastResult = losing ? GpuResult::lost : GpuResult::ok;
    return lastResult;
}

// --- textures ---------------------------------------------------------------------------------------------

const GpuTextureDescription* GpuRecorder::DescriptionOf(GpuTexture texture) {
    Object* object = Find(uint32_t(texture), Kind::texture);
    return object ? &object->texture : nullptr;
}

GpuTexture GpuRecorder::CreateTexture(const GpuTextureDescription& description) {
    if (description.width < 1 || description.height < 1 ||
        std::max(description.width, description.height) > largestTexture) {
        lastResult = GpuResult::invalid;
        return GpuTexture::none;
    }
    size_t size = size_t(description.width) * size_t(description.height);
    Object object{.kind = Kind::texture, .texture = description};
    object.bytes.resize(size * size_t(Gpu_BytesPerPixel(description.format)));
    uint32_t handle = Add(std::move(object));
    Note("create texture ", handle, ": ", description.width, "x", description.height, " levels ",
         description.levels, " samples ", description.samples, description.target ? " target" : "");
    return GpuTexture(handle);
}

void GpuRecorder::DestroyTexture(GpuTexture texture) {
    Destroy(uint32_t(texture), Kind::texture, "DestroyTexture");
    for (GpuTexture& bound : state.textures)
        if (bound == texture) bound = GpuTexture::none;
}

void GpuRecorder::WriteTexture(GpuTexture texture, int level, const GpuRect& area, const void* pixels,
                               int pitch) {
    Object* object = Need(uint32_t(texture), Kind::texture, "WriteTexture");
    if (!object) return;
    int width = std::max(object->texture.width >> level, 1),
        height = std::max(object->texture.height >> level, 1);
    if (!IsInside(area, width, height) || level >= object->texture.levels)
        return Mistake("WriteTexture outside the texture");
    Note("write texture ", texture, " level ", level, ": ", area);
    if (level > 0) return;
    size_t pixel = size_t(Gpu_BytesPerPixel(object->texture.format));
    for (int y = 0; y < area.height; ++y)
        std::memcpy(&object->bytes[(size_t(area.y + y) * size_t(width) + size_t(area.x)) * pixel],
                    static_cast<const uint8_t*>(pixels) + ptrdiff_t(pitch) * y, size_t(area.width) * pixel);
}

bool GpuRecorder::ReadTexture(GpuTexture texture, const GpuRect& area, void* pixels, int pitch) {
    Note("read texture ", texture, ": ", area);
    if (texture == GpuTexture::none) {
        std::memset(pixels, 0, size_t(pitch) * size_t(area.height));
        return true;
    }
    Object* object = Need(uint32_t(texture), Kind::texture, "ReadTexture");
    if (!object || !IsInside(area, object->texture.width, object->texture.height)) {
        Mistake("ReadTexture outside the texture");
        return false;
    }
    for (int y = 0; y < area.height; ++y)
        std::memcpy(static_cast<uint8_t*>(pixels) + ptrdiff_t(pitch) * y,
                    &object->bytes[(size_t(area.y + y) * size_t(object->texture.width) + size_t(area.x)) * 4],
                    size_t(area.width) * 4);
    return true;
}

void GpuRecorder::ResolveTexture(GpuTexture destination, GpuTexture multisampled) {
    Note("resolve texture ", multisampled, " into ", destination);
    Object* to = Need(uint32_t(destination), Kind::texture, "ResolveTexture");
    Object* from = Need(uint32_t(multisampled), Kind::texture, "ResolveTexture");
    if (to && from && to->bytes.size() == from->bytes.size()) to->bytes = from->bytes;
}

void GpuRecorder::Blit(GpuTexture destination, const GpuRect& to, GpuTexture source, const GpuRect& from,
                       bool) {
    Note("blit ", source, " ", from, " to ", destination, " ", to);
    Object* origin = Need(uint32_t(source), Kind::texture, "Blit");
    if (!origin || destination == GpuTexture::none) return;
    Object* target = Need(uint32_t(destination), Kind::texture, "Blit");
    if (!target || to.width != from.width || to.height != from.height) return;
    for (int y = 0; y < to.height; ++y)
        std::memcpy(&target->bytes[(size_t(to.y + y) * size_t(target->texture.width) + size_t(to.x)) * 4],
                    &origin->bytes[(size_t(from.y + y) * size_t(origin->texture.width) + size_t(from.x)) * 4],
                    size_t(to.width) * 4);
}

void GpuRecorder::SetTargets(const GpuTargets& targets) {
    for (GpuTexture target : targets.colour)
        if (target != GpuTexture::none) Need(uint32_t(target), Kind::texture, "SetTargets");
    if (targets.depth != GpuTexture::none) Need(uint32_t(targets.depth), Kind::texture, "SetTargets");
    Note("targets ", targets.colour[0], " ", targets.colour[1], " ", targets.colour[2], " ",
         targets.colour[3], " depth ", targets.depth);
    state.targets = targets;
}

void GpuRecorder::ClearColour(int slot, const std::array<float, 4>& colour) {
    Note("clear colour ", slot, ": ", colour[0], " ", colour[1], " ", colour[2], " ", colour[3]);
    Object* target = Find(uint32_t(state.targets.colour[size_t(slot)]), Kind::texture);
    if (!target || target->bytes.size() < 4) return;
    std::vector<uint8_t>& bytes = target->bytes;
    for (size_t channel = 0; channel < 4; ++channel)
        bytes[channel] = uint8_t(colour[channel] * 255.0f + 0.5f);
    // Games that tests play for thousands of frames clear in each of them: the filled part doubles.
    for (size_t filled = 4; filled < bytes.size(); filled *= 2)
        std::memcpy(&bytes[filled], bytes.data(), std::min(filled, bytes.size() - filled));
}

void GpuRecorder::ClearDepthStencil(float depth, int stencil) {
    Note("clear depth ", depth, " stencil ", stencil);
}

// --- state ------------------------------------------------------------------------------------------------

void GpuRecorder::SetViewport(const GpuRect& area) {
    Note("viewport ", area);
    state.viewport = area;
}

void GpuRecorder::SetScissor(const GpuRect& area) {
    Note("scissor ", area);
    state.scissor = area;
}

void GpuRecorder::SetBlendState(const GpuBlendState& blend) {
    Note("blend ", blend.enabled ? "on " : "off ", blend.source, " ", blend.destination, " ",
         blend.sourceAlpha, " ", blend.destinationAlpha, " mask ", int(blend.writeMask));
    state.blend = blend;
}

void GpuRecorder::SetDepthStencilState(const GpuDepthStencilState& depth) {
    Note("depth ", depth.depthTest ? "on " : "off ", depth.depthWrite ? "write " : "keep ",
         depth.depthCompare, " stencil ", depth.stencilTest ? "on " : "off ", depth.stencilCompare, " ",
         int(depth.reference));
    state.depthStencil = depth;
}

void GpuRecorder::SetRasterState(const GpuRasterState& raster) {
    Note("raster ", raster.wireframe ? "lines" : "solid", " cull ", raster.cull);
    state.raster = raster;
}

void GpuRecorder::SetSamplerState(int stage, const GpuSamplerState& sampler) {
    Note("sampler ", stage, ": ", sampler.linearMag ? "linear" : "nearest",
         sampler.clampU ? " clamp" : " repeat");
}

void GpuRecorder::SetTexture(int stage, GpuTexture texture) {
    if (texture != GpuTexture::none) Need(uint32_t(texture), Kind::texture, "SetTexture");
    Note("texture ", stage, ": ", texture);
    state.textures[size_t(stage)] = texture;
}

// --- buffers ----------------------------------------------------------------------------------------------

GpuBuffer GpuRecorder::CreateBuffer(GpuBufferKind kind, size_t size, bool dynamic) {
    Object object{.kind = Kind::buffer, .dynamic = dynamic};
    object.bytes.resize(size);
    uint32_t handle = Add(std::move(object));
    Note("create ", kind == GpuBufferKind::vertex ? "vertex" : "constant", " buffer ", handle, ": ", size);
    return GpuBuffer(handle);
}

void GpuRecorder::DestroyBuffer(GpuBuffer buffer) {
    Destroy(uint32_t(buffer), Kind::buffer, "DestroyBuffer");
}

void GpuRecorder::UpdateBuffer(GpuBuffer buffer, const void* data, size_t size) {
    Note("update buffer ", buffer, ": ", size);
    if (Object* object = Need(uint32_t(buffer), Kind::buffer, "UpdateBuffer"))
        std::memcpy(object->bytes.data(), data, std::min(size, object->bytes.size()));
}

void* GpuRecorder::MapBuffer(GpuBuffer buffer, size_t offset, size_t size, GpuMap mode) {
    Object* object = Need(uint32_t(buffer), Kind::buffer, "MapBuffer");
    if (!object || losing) return nullptr;
    if (!object->dynamic || object->mapped || offset + size > object->bytes.size())
        Mistake("MapBuffer of a buffer that cannot be mapped there");
    if (mode == GpuMap::discard && object->drawnInFrame == presentCount)
        Mistake("MapBuffer gives up what this frame has drawn from");
    Note("map buffer ", buffer, mode == GpuMap::discard ? " discard " : " append ", offset, "+", size);
    object->mapped = true;
    return object->bytes.data() + offset;
}

void GpuRecorder::UnmapBuffer(GpuBuffer buffer) {
    if (Object* object = Need(uint32_t(buffer), Kind::buffer, "UnmapBuffer")) object->mapped = false;
}

void GpuRecorder::SetConstants(GpuStage stage, int slot, GpuBuffer buffer) {
    Need(uint32_t(buffer), Kind::buffer, "SetConstants");
    Note("constants ", stage, " ", slot, ": ", buffer);
    if (slot >= 0 && slot < GPU_CONSTANT_SLOTS) constants[size_t(stage)][size_t(slot)] = buffer;
}

// --- shaders ----------------------------------------------------------------------------------------------

GpuShader GpuRecorder::CreateShader(GpuStage, const std::string& source, std::string*) {
    return GpuShader(Add({.kind = Kind::shader, .source = source}));
}

void GpuRecorder::DestroyShader(GpuShader shader) {
    Destroy(uint32_t(shader), Kind::shader, "DestroyShader");
}

GpuProgram GpuRecorder::CreateProgram(GpuShader vertex, GpuShader pixel, std::string*) {
    Object* shader = Need(uint32_t(vertex), Kind::shader, "CreateProgram");
    if (!shader || !Need(uint32_t(pixel), Kind::shader, "CreateProgram")) return GpuProgram::none;
    return GpuProgram(Add({.kind = Kind::program, .source = shader->source}));
}

void GpuRecorder::DestroyProgram(GpuProgram program) {
    Destroy(uint32_t(program), Kind::program, "DestroyProgram");
}

GpuInputLayout GpuRecorder::CreateInputLayout(GpuProgram program, std::span<const GpuInputElement> elements) {
    Object* object = Need(uint32_t(program), Kind::program, "CreateInputLayout");
    if (!object) return GpuInputLayout::none;
    // The inputs are the lines "in vec3 POSITION0;" of the source.
    std::istringstream lines(object->source);
    for (std::string line; std::getline(lines, line);) {
        if (line.rfind("in ", 0) != 0) continue;
        std::string name = line.substr(line.rfind(' ') + 1);
        name.pop_back();
        bool given = std::any_of(elements.begin(), elements.end(), [&](const GpuInputElement& element) {
            return element.semantic + std::to_string(element.index) == name;
        });
        if (!given) {
            lastResult = GpuResult::invalid;
            return GpuInputLayout::none;
        }
    }
    return GpuInputLayout(Add({.kind = Kind::layout}));
}

void GpuRecorder::DestroyInputLayout(GpuInputLayout layout) {
    Destroy(uint32_t(layout), Kind::layout, "DestroyInputLayout");
}

// --- drawing ----------------------------------------------------------------------------------------------

void GpuRecorder::SetProgram(GpuProgram program) { state.program = program; }

void GpuRecorder::SetInputLayout(GpuInputLayout layout) { state.layout = layout; }

void GpuRecorder::SetVertexBuffer(GpuBuffer buffer, int stride, size_t offset) {
    vertexBuffer = buffer;
    vertexOffset = offset;
    state.stride = stride;
}

bool GpuRecorder::CheckDraw(int vertices, int firstVertex, const Object* buffer) {
    size_t before = mistakes.size();
    if (!Find(uint32_t(state.program), Kind::program)) Mistake("Draw without a program");
    if (!Find(uint32_t(state.layout), Kind::layout)) Mistake("Draw without an input layout");
    if (!buffer)
        Mistake("Draw without a vertex buffer");
    else if (buffer->mapped)
        Mistake("Draw from a mapped buffer");
    else if (vertexOffset + size_t(firstVertex + vertices) * size_t(state.stride) > buffer->bytes.size())
        Mistake("Draw beyond the end of the buffer");
    for (GpuTexture texture : state.textures)
        for (GpuTexture target : state.targets.colour)
            if (texture != GpuTexture::none && texture == target)
                Mistake("Draw from the texture that is drawn into");
    return mistakes.size() == before;
}

void GpuRecorder::Draw(GpuTopology topology, int vertices, int firstVertex) {
    Object* buffer = Find(uint32_t(vertexBuffer), Kind::buffer);
    ++drawCount;
    vertexCount += uint64_t(vertices);
    if (buffer) buffer->drawnInFrame = presentCount;
    if (!recording || !CheckDraw(vertices, firstVertex, buffer)) return;
    static const char* const names[] = {"", "points", "lines", "line strip", "triangles", "triangle strip"};
    Note("draw ", names[size_t(topology)], " ", vertices);
    state.topology = topology;
    state.vertexCount = vertices;
    auto first = buffer->bytes.begin() + ptrdiff_t(vertexOffset) + ptrdiff_t(firstVertex) * state.stride;
    state.vertices.assign(first, first + ptrdiff_t(vertices) * state.stride);
    draws.push_back(state);
}
