// Buffers, shaders, and the draw itself.
#include <algorithm>

#include "host/gpu/gpu_opengl.h"

namespace {

struct ElementForm {
    GLint count;
    GLenum type;
    bool normalised;
};

ElementForm FormOf(GpuElementType type) {
    switch (type) {
    case GpuElementType::float1:
        return {1, GL_FLOAT, false};
    case GpuElementType::float2:
        return {2, GL_FLOAT, false};
    case GpuElementType::float3:
        return {3, GL_FLOAT, false};
    case GpuElementType::float4:
        return {4, GL_FLOAT, false};
    case GpuElementType::unormByte4:
        return {4, GL_UNSIGNED_BYTE, true};
    case GpuElementType::byte4:
        return {4, GL_UNSIGNED_BYTE, false};
    }
    return {4, GL_FLOAT, false};
}

bool IsIntegerInput(GLenum type) {
    switch (type) {
    case GL_INT:
    case GL_INT_VEC2:
    case GL_INT_VEC3:
    case GL_INT_VEC4:
    case GL_UNSIGNED_INT:
    case GL_UNSIGNED_INT_VEC2:
    case GL_UNSIGNED_INT_VEC3:
    case GL_UNSIGNED_INT_VEC4:
        return true;
    default:
        return false;
    }
}

// Turns the picture over at the end of a vertex shader. Together with the clip origin that SetTargets chooses
// it puts the top row first in textures, and on an edge through a pixel's centre it leaves the upper pixel
// inside: with the clip origin alone that would be the lower one, and sprites at half a pixel would show a
// row of their neighbours on the texture page.
std::string TurnOver(const std::string& source) {
    size_t versionEnd = source.rfind("#version", 0) == 0 ? source.find('\n') + 1 : 0;
    return source.substr(0, versionEnd) + "#define main gpu_main\n#line 2\n" + source.substr(versionEnd) +
           "\n#undef main\nvoid main() { gpu_main(); gl_Position.y = -gl_Position.y; }\n";
}

GLenum Mode(GpuTopology topology) {
    switch (topology) {
    case GpuTopology::points:
        return GL_POINTS;
    case GpuTopology::lines:
        return GL_LINES;
    case GpuTopology::LINE_STRIP:
        return GL_LINE_STRIP;
    case GpuTopology::triangles:
        return GL_TRIANGLES;
    case GpuTopology::TRIANGLE_STRIP:
        return GL_TRIANGLE_STRIP;
    }
    return GL_POINTS;
}

} // namespace

// --- buffers ----------------------------------------------------------------------------------------------

GpuBuffer GpuOpenGL::CreateBuffer(GpuBufferKind kind, size_t size, bool dynamic) {
    lastResult = GpuResult::invalid;
    if (!context || size == 0) return GpuBuffer::none;
    Buffer buffer{.size = size, .dynamic = dynamic};
    gl.CreateBuffers(1, &buffer.name);
    GLenum usage = dynamic                           ? GL_STREAM_DRAW
                   : kind == GpuBufferKind::constant ? GL_DYNAMIC_DRAW
                                                     : GL_STATIC_DRAW;
    gl.NamedBufferData(buffer.name, GLsizeiptr(size), nullptr, usage);
    lastResult = TakeErrors();
    if (lastResult != GpuResult::ok) {
        gl.DeleteBuffers(1, &buffer.name);
        return GpuBuffer::none;
    }
    return buffers.Add(buffer);
}

void GpuOpenGL::DestroyBuffer(GpuBuffer handle) {
    Buffer* buffer = buffers.Find(handle);
    if (!buffer) return;
    layouts.ForEach([&](InputLayout& layout) {
        if (layout.buffer == handle)
            layout.buffer = GpuBuffer::none; // the place may soon belong to another buffer
    });
    if (vertexBuffer == handle) vertexBuffer = GpuBuffer::none;
    gl.DeleteBuffers(1, &buffer->name);
    buffers.Remove(handle);
}

void GpuOpenGL::UpdateBuffer(GpuBuffer handle, const void* data, size_t size) {
    Buffer* buffer = buffers.Find(handle);
    if (buffer && size)
        gl.NamedBufferSubData(buffer->name, 0, GLsizeiptr(std::min(size, buffer->size)), data);
}

void* GpuOpenGL::MapBuffer(GpuBuffer handle, size_t offset, size_t size, GpuMap mode) {
    lastResult = GpuResult::invalid;
    Buffer* buffer = buffers.Find(handle);
    if (!buffer || !buffer->dynamic || size == 0 || offset > buffer->size || size > buffer->size - offset)
        return nullptr;
    GLbitfield access = GL_MAP_WRITE_BIT;
    access |= mode == GpuMap::discard ? GL_MAP_INVALIDATE_BUFFER_BIT
                                      : GL_MAP_INVALIDATE_RANGE_BIT | GL_MAP_UNSYNCHRONIZED_BIT;
    void* memory = gl.MapNamedBufferRange(buffer->name, GLintptr(offset), GLsizeiptr(size), access);
    lastResult = memory ? GpuResult::ok : TakeErrors();
    return memory;
}

void GpuOpenGL::UnmapBuffer(GpuBuffer handle) {
    if (Buffer* buffer = buffers.Find(handle)) gl.UnmapNamedBuffer(buffer->name);
}

void GpuOpenGL::SetConstants(GpuStage stage, int slot, GpuBuffer handle) {
    Buffer* buffer = buffers.Find(handle);
    if (slot < 0 || slot >= GPU_CONSTANT_SLOTS || !buffer) return;
    int binding = slot + (stage == GpuStage::pixel ? GPU_CONSTANT_SLOTS : 0);
    gl.BindBufferBase(GL_UNIFORM_BUFFER, GLuint(binding), buffer->name);
}

// --- shaders ----------------------------------------------------------------------------------------------

GpuShader GpuOpenGL::CreateShader(GpuStage stage, const std::string& source, std::string* error) {
    lastResult = GpuResult::invalid;
    if (!context) return GpuShader::none;
    GLuint name = gl.CreateShader(stage == GpuStage::vertex ? GL_VERTEX_SHADER : GL_FRAGMENT_SHADER);
    std::string whole = stage == GpuStage::vertex ? TurnOver(source) : source;
    const char* text = whole.c_str();
    gl.ShaderSource(name, 1, &text, nullptr);
    gl.CompileShader(name);
    GLint compiled = GL_FALSE;
    gl.GetShaderiv(name, GL_COMPILE_STATUS, &compiled);
    if (!compiled) {
        GLint length = 0;
        gl.GetShaderiv(name, GL_INFO_LOG_LENGTH, &length);
        std::string log(size_t(std::max(length, 1)), '\0');
        gl.GetShaderInfoLog(name, GLsizei(log.size()), nullptr, log.data());
        if (error) *error = log.c_str();
        gl.DeleteShader(name);
        return GpuShader::none;
    }
    lastResult = GpuResult::ok;
    return shaders.Add({.name = name, .numbersVertices = source.find("gl_VertexID") != std::string::npos});
}

void GpuOpenGL::DestroyShader(GpuShader handle) {
    if (Shader* shader = shaders.Find(handle)) {
        gl.DeleteShader(shader->name);
        shaders.Remove(handle);
    }
}

GpuProgram GpuOpenGL::CreateProgram(GpuShader vertex, GpuShader pixel, std::string* error) {
    lastResult = GpuResult::invalid;
    Shader* vertexShader = shaders.Find(vertex);
    Shader* pixelShader = shaders.Find(pixel);
    if (!vertexShader || !pixelShader) return GpuProgram::none;
    GLuint name = gl.CreateProgram();
    gl.AttachShader(name, vertexShader->name);
    gl.AttachShader(name, pixelShader->name);
    gl.LinkProgram(name);
    gl.DetachShader(name, vertexShader->name);
    gl.DetachShader(name, pixelShader->name);
    GLint linked = GL_FALSE;
    gl.GetProgramiv(name, GL_LINK_STATUS, &linked);
    if (!linked) {
        GLint length = 0;
        gl.GetProgramiv(name, GL_INFO_LOG_LENGTH, &length);
        std::string log(size_t(std::max(length, 1)), '\0');
        gl.GetProgramInfoLog(name, GLsizei(log.size()), nullptr, log.data());
        if (error) *error = log.c_str();
        gl.DeleteProgram(name);
        return GpuProgram::none;
    }
    lastResult = GpuResult::ok;
    return programs.Add({.name = name, .numbersVertices = vertexShader->numbersVertices});
}

void GpuOpenGL::DestroyProgram(GpuProgram handle) {
    Program* record = programs.Find(handle);
    if (!record) return;
    if (program == handle) program = GpuProgram::none;
    if (boundProgram == handle) {
        gl.UseProgram(0);
        boundProgram = GpuProgram::none;
    }
    gl.DeleteProgram(record->name);
    programs.Remove(handle);
}

GpuInputLayout GpuOpenGL::CreateInputLayout(GpuProgram handle, std::span<const GpuInputElement> elements) {
    lastResult = GpuResult::invalid;
    Program* record = programs.Find(handle);
    if (!record) return GpuInputLayout::none;
    InputLayout made;
    gl.CreateVertexArrays(1, &made.name);
    GLint count = 0;
    gl.GetProgramiv(record->name, GL_ACTIVE_ATTRIBUTES, &count);
    for (GLint i = 0; i < count; ++i) {
        char name[64] = {};
        GLint size = 0;
        GLenum type = 0;
        gl.GetActiveAttrib(record->name, GLuint(i), sizeof name, nullptr, &size, &type, name);
        GLint location = gl.GetAttribLocation(record->name, name);
        if (location < 0) continue; // gl_VertexID and its like
        auto element = std::find_if(elements.begin(), elements.end(), [&](const GpuInputElement& candidate) {
            return candidate.semantic + std::to_string(candidate.index) == name;
        });
        if (element == elements.end()) {
            gl.DeleteVertexArrays(1, &made.name);
            return GpuInputLayout::none;
        }
        ElementForm form = FormOf(element->type);
        if (IsIntegerInput(type))
            gl.VertexArrayAttribIFormat(made.name, GLuint(location), form.count, form.type,
                                        GLuint(element->offset));
        else
            gl.VertexArrayAttribFormat(made.name, GLuint(location), form.count, form.type, form.normalised,
                                       GLuint(element->offset));
        gl.VertexArrayAttribBinding(made.name, GLuint(location), 0);
        gl.EnableVertexArrayAttrib(made.name, GLuint(location));
    }
    lastResult = GpuResult::ok;
    return layouts.Add(made);
}

void GpuOpenGL::DestroyInputLayout(GpuInputLayout handle) {
    InputLayout* record = layouts.Find(handle);
    if (!record) return;
    if (layout == handle) layout = GpuInputLayout::none;
    if (boundLayout == handle) boundLayout = GpuInputLayout::none;
    gl.DeleteVertexArrays(1, &record->name);
    layouts.Remove(handle);
}

// --- drawing ----------------------------------------------------------------------------------------------

void GpuOpenGL::SetProgram(GpuProgram handle) { program = handle; }

void GpuOpenGL::SetInputLayout(GpuInputLayout handle) { layout = handle; }

void GpuOpenGL::SetVertexBuffer(GpuBuffer buffer, int stride, size_t offset) {
    vertexBuffer = buffer;
    vertexStride = stride;
    vertexOffset = offset;
}

void GpuOpenGL::Draw(GpuTopology topology, int vertexCount, int firstVertex) {
    Program* drawProgram = programs.Find(program);
    InputLayout* drawLayout = layouts.Find(layout);
    Buffer* buffer = buffers.Find(vertexBuffer);
    if (!drawProgram || !drawLayout || !buffer || vertexCount < 1 || vertexStride < 1) return;
    if (program != boundProgram) {
        gl.UseProgram(drawProgram->name);
        boundProgram = program;
    }
    if (layout != boundLayout) {
        gl.BindVertexArray(drawLayout->name);
        boundLayout = layout;
    }
    // Batches follow each other in one buffer: counting the vertices from its start spares binding it anew.
    // A shader that asks for a vertex's number would see that.
    size_t offset = drawProgram->numbersVertices ? vertexOffset : vertexOffset % size_t(vertexStride);
    firstVertex += int((vertexOffset - offset) / size_t(vertexStride));
    if (drawLayout->buffer != vertexBuffer || drawLayout->stride != vertexStride ||
        drawLayout->offset != offset) {
        gl.VertexArrayVertexBuffer(drawLayout->name, 0, buffer->name, GLintptr(offset), vertexStride);
        drawLayout->buffer = vertexBuffer;
        drawLayout->stride = vertexStride;
        drawLayout->offset = offset;
    }
    // With samples a line would be a rectangle around its pixels, twice as wide and half as bright.
    const bool isFilled = topology == GpuTopology::triangles || topology == GpuTopology::TRIANGLE_STRIP;
    if (multisampling != (targetsHaveSamples && isFilled)) {
        multisampling = !multisampling;
        (multisampling ? gl.Enable : gl.Disable)(GL_MULTISAMPLE);
    }
    if ((depthStencil.depthTest && depthStencil.depthWrite) || depthStencil.stencilTest)
        if (Texture* depth = textures.Find(targets.depth)) depth->untouched = false;
    gl.DrawArrays(Mode(topology), firstVertex, vertexCount);
}
