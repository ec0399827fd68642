#include "host/gpu/gpu_opengl.h"

#include <SDL.h>
#include <algorithm>
#include <cstring>

#include "host/gpu/gpu_context.h"
#include "host/upcalls.h"

namespace {

constexpr GLenum TEXTURE_MAX_ANISOTROPY = 0x84FE; // GL_TEXTURE_MAX_ANISOTROPY; core only since 4.6
constexpr GLenum LARGEST_MAX_ANISOTROPY = 0x84FF;
constexpr GLenum DEDICATED_VIDEO_MEMORY_NVIDIA = 0x9047; // in KiB
constexpr GLenum TEXTURE_FREE_MEMORY_ATI = 0x87FC;       // in KiB, the first of four numbers

void Log(const std::string& text) { Host_Log((text + "\n").c_str()); }

GLenum BlendFactor(GpuBlendFactor factor) {
    switch (factor) {
    case GpuBlendFactor::zero:
        return GL_ZERO;
    case GpuBlendFactor::one:
        return GL_ONE;
    case GpuBlendFactor::sourceColour:
        return GL_SRC_COLOR;
    case GpuBlendFactor::inverseSourceColour:
        return GL_ONE_MINUS_SRC_COLOR;
    case GpuBlendFactor::sourceAlpha:
        return GL_SRC_ALPHA;
    case GpuBlendFactor::inverseSourceAlpha:
        return GL_ONE_MINUS_SRC_ALPHA;
    case GpuBlendFactor::destinationAlpha:
        return GL_DST_ALPHA;
    case GpuBlendFactor::inverseDestinationAlpha:
        return GL_ONE_MINUS_DST_ALPHA;
    case GpuBlendFactor::destinationColour:
        return GL_DST_COLOR;
    case GpuBlendFactor::inverseDestinationColour:
        return GL_ONE_MINUS_DST_COLOR;
    case GpuBlendFactor::sourceAlphaSaturated:
        return GL_SRC_ALPHA_SATURATE;
    case GpuBlendFactor::constant:
        return GL_CONSTANT_COLOR;
    case GpuBlendFactor::inverseConstant:
        return GL_ONE_MINUS_CONSTANT_COLOR;
    }
    return GL_ZERO;
}

GLenum Compare(GpuCompare compare) {
    return GL_NEVER + GLenum(compare) - GLenum(GpuCompare::never); // in the same order
}

GLenum StencilAction(GpuStencilAction action) {
    switch (action) {
    case GpuStencilAction::keep:
        return GL_KEEP;
    case GpuStencilAction::zero:
        return GL_ZERO;
    case GpuStencilAction::replace:
        return GL_REPLACE;
    case GpuStencilAction::incrementClamped:
        return GL_INCR;
    case GpuStencilAction::decrementClamped:
        return GL_DECR;
    case GpuStencilAction::invert:
        return GL_INVERT;
    case GpuStencilAction::increment:
        return GL_INCR_WRAP;
    case GpuStencilAction::decrement:
        return GL_DECR_WRAP;
    }
    return GL_KEEP;
}

GLint MinificationFilter(const GpuSamplerState& state) {
    bool linear = state.linearMin || state.anisotropic;
    if (state.linearMip || state.anisotropic)
        return linear ? GL_LINEAR_MIPMAP_LINEAR : GL_NEAREST_MIPMAP_LINEAR;
    return linear ? GL_LINEAR_MIPMAP_NEAREST : GL_NEAREST_MIPMAP_NEAREST;
}

// Only GLX tells the numbers of the card, and only Mesa's.
bool QueryRenderer(int attribute, unsigned* values) {
    const char* driver = SDL_GetCurrentVideoDriver();
    if (!driver || std::strcmp(driver, "x11") != 0) return false;
    using Query = int (*)(int, unsigned*);
    auto query = reinterpret_cast<Query>(SDL_GL_GetProcAddress("glXQueryCurrentRendererIntegerMESA"));
    return query && query(attribute, values);
}

} // namespace

std::unique_ptr<GpuDevice> Gpu_CreateOpenGL() { return std::make_unique<GpuOpenGL>(); }

const char* OpenGLFunctions::Load() {
#define GPU_LOAD(type, name)                                                                                 \
    name = reinterpret_cast<type>(SDL_GL_GetProcAddress("gl" #name));                                        \
    if (!name) return "gl" #name;
    GPU_OPENGL_FUNCTIONS(GPU_LOAD)
#undef GPU_LOAD
    return nullptr;
}

// --- open and close ---------------------------------------------------------------------------------------

bool GpuOpenGL::Open(SDL_Window* forWindow, int width, int height) {
    Close();
    lastResult = GpuResult::failed;
    context = GpuContext_Take(forWindow);
    if (!context) {
        Log(std::string("The graphics driver has no OpenGL 4.5: ") + SDL_GetError());
        return false;
    }
    if (const char* missing = gl.Load()) {
        Log(std::string("The graphics driver lacks ") + missing);
        SDL_GL_DeleteContext(context);
        context = nullptr;
        return false;
    }
    window = forWindow;
    backWidth = std::max(width, 1);
    backHeight = std::max(height, 1);
    swapInterval = -1;
    ReadCapabilities();
    SetFixedState();
    lastResult = TakeErrors();
    return true;
}

void GpuOpenGL::Close() {
    if (!context) return;
    SDL_GL_DeleteContext(context); // takes all its objects along
    context = nullptr;
    window = nullptr;
    textures.Clear();
    buffers.Clear();
    shaders.Clear();
    programs.Clear();
    layouts.Clear();
    framebuffers.clear();
}

void GpuOpenGL::ReadCapabilities() {
    auto text = [&](GLenum name) {
        auto value = reinterpret_cast<const char*>(gl.GetString(name));
        return std::string(value ? value : "");
    };
    capabilities = {};
    capabilities.adapter = text(GL_RENDERER);
    capabilities.driver = text(GL_VERSION);
    for (const char* name : {"llvmpipe", "softpipe", "SWR"})
        capabilities.software |= capabilities.adapter.find(name) != std::string::npos;
    GLint number = 0;
    gl.GetIntegerv(GL_MAX_TEXTURE_SIZE, &number);
    capabilities.largestTexture = number;

    largestAnisotropy = 1;
    gl.GetIntegerv(GL_NUM_EXTENSIONS, &number);
    for (GLint i = 0; i < number; ++i) {
        std::string_view extension = reinterpret_cast<const char*>(gl.GetStringi(GL_EXTENSIONS, GLuint(i)));
        GLint values[4] = {};
        if (extension == "GL_EXT_texture_filter_anisotropic" ||
            extension == "GL_ARB_texture_filter_anisotropic") {
            gl.GetIntegerv(LARGEST_MAX_ANISOTROPY, values);
            largestAnisotropy = float(values[0]);
        } else if (extension == "GL_NVX_gpu_memory_info") {
            gl.GetIntegerv(DEDICATED_VIDEO_MEMORY_NVIDIA, values);
            capabilities.videoMemory = uint64_t(values[0]) * 1024;
        } else if (extension == "GL_ATI_meminfo" && !capabilities.videoMemory) {
            gl.GetIntegerv(TEXTURE_FREE_MEMORY_ATI, values);
            capabilities.videoMemory = uint64_t(values[0]) * 1024;
        }
    }
    constexpr int RENDERER_VENDOR = 0x8183, RENDERER_DEVICE = 0x8184, RENDERER_VIDEO_MEMORY = 0x8187;
    QueryRenderer(RENDERER_VENDOR, &capabilities.vendorId);
    QueryRenderer(RENDERER_DEVICE, &capabilities.deviceId);
    unsigned megabytes = 0;
    if (!capabilities.videoMemory && QueryRenderer(RENDERER_VIDEO_MEMORY, &megabytes))
        capabilities.videoMemory = uint64_t(megabytes) << 20;
}

// What no caller ever changes, and a known start for what they do.
void GpuOpenGL::SetFixedState() {
    gl.FrontFace(GL_CCW); // clockwise, once turned over
    gl.Enable(GL_SCISSOR_TEST);
    gl.Disable(GL_MULTISAMPLE); // draws into targets with samples switch it on
    targetsHaveSamples = multisampling = false;
    gl.ActiveTexture(GL_TEXTURE0 +
                     GPU_TEXTURE_STAGES); // new textures are made there, out of the way of the stages
    gl.PixelStorei(GL_PACK_ALIGNMENT, 1);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 1);
    gl.CreateSamplers(GPU_TEXTURE_STAGES, samplers.data());
    boundTextures = {};
    boundProgram = program = GpuProgram::none;
    boundLayout = layout = GpuInputLayout::none;
    vertexBuffer = GpuBuffer::none;

    // The setters skip what is set already, so each starts from something else.
    blend = {.enabled = true, .writeMask = 0};
    SetBlendState({});
    depthStencil = {.depthTest = true, .stencilTest = true, .writeMask = 0};
    SetDepthStencilState({});
    raster = {.wireframe = true};
    SetRasterState({});
    for (int stage = 0; stage < GPU_TEXTURE_STAGES; ++stage) {
        gl.BindSampler(GLuint(stage), samplers[size_t(stage)]);
        samplerStates[size_t(stage)].largestAnisotropy = -1;
        SetSamplerState(stage, {});
    }
    targets = {};
    framebuffer = 0;
    gl.ClipControl(GL_UPPER_LEFT, GL_ZERO_TO_ONE);
    viewport = scissor = {0, 0, backWidth, backHeight};
    SendViewportAndScissor();
}

GpuResult GpuOpenGL::TakeErrors() {
    GpuResult result = GpuResult::ok;
    // A lost context answers the same error for ever.
    for (int i = 0; i < 16; ++i) {
        GLenum error = gl.GetError();
        if (error == GL_NO_ERROR) break;
        if (error == GL_CONTEXT_LOST) return GpuResult::lost;
        result = error == GL_OUT_OF_MEMORY ? GpuResult::outOfMemory : GpuResult::invalid;
    }
    return result;
}

// --- the back buffer --------------------------------------------------------------------------------------

GpuResult GpuOpenGL::Resize(int width, int height) {
    if (!context || width < 1 || height < 1) return lastResult = GpuResult::invalid;
    backWidth = width;
    backHeight = height;
    if (DrawsIntoBackBuffer()) SendViewportAndScissor();
    return lastResult = GpuResult::ok;
}

GpuResult GpuOpenGL::Present(int interval) {
    if (!context) return lastResult = GpuResult::invalid;
    if (gl.GetGraphicsResetStatus() != GL_NO_ERROR) return lastResult = GpuResult::lost;
    // Some desktops never end the swap of a window that nobody sees.
    if (SDL_GetWindowFlags(window) & SDL_WINDOW_MINIMIZED) return lastResult = GpuResult::occluded;
    if (interval != swapInterval) {
        swapInterval = interval;
        SDL_GL_SetSwapInterval(interval); // a display that cannot wait refuses, and shows the picture at once
    }
    // This way to the display, Mesa would go on for ever with one that has ended.
    if (SDL_GetHintBoolean(SDL_HINT_VIDEO_X11_FORCE_EGL, SDL_FALSE)) SDL_PumpEvents();
    SDL_GL_SwapWindow(window);
    return lastResult = GpuResult::ok;
}

// The window may have another size than the back buffer was given, while the user drags its edge or the
// desktop has not followed yet: the picture is stretched over it.
GpuRect GpuOpenGL::ToBackBuffer(const GpuRect& area) const {
    int width = backWidth, height = backHeight;
    SDL_GL_GetDrawableSize(window, &width, &height);
    auto across = [&](int x) { return int(int64_t(x) * width / backWidth); };
    auto down = [&](int y) { return int(int64_t(y) * height / backHeight); };
    int left = across(area.x), right = across(area.x + area.width);
    int top = down(area.y), bottom = down(area.y + area.height);
    return {left, height - bottom, right - left, bottom - top};
}

GpuRect GpuOpenGL::ToTarget(const GpuRect& area) const {
    return DrawsIntoBackBuffer() ? ToBackBuffer(area) : area;
}

void GpuOpenGL::SendViewportAndScissor() {
    GpuRect view = ToTarget(viewport), clip = ToTarget(scissor);
    gl.Viewport(view.x, view.y, std::max(view.width, 0), std::max(view.height, 0));
    gl.Scissor(clip.x, clip.y, std::max(clip.width, 0), std::max(clip.height, 0));
}

void GpuOpenGL::SetViewport(const GpuRect& area) {
    viewport = area;
    SendViewportAndScissor();
}

void GpuOpenGL::SetScissor(const GpuRect& area) {
    scissor = area;
    SendViewportAndScissor();
}

// --- state ------------------------------------------------------------------------------------------------

void GpuOpenGL::SetBlendState(const GpuBlendState& state) {
    if (state == blend) return;
    if (state.enabled != blend.enabled) (state.enabled ? gl.Enable : gl.Disable)(GL_BLEND);
    gl.BlendFuncSeparate(BlendFactor(state.source), BlendFactor(state.destination),
                         BlendFactor(state.sourceAlpha), BlendFactor(state.destinationAlpha));
    if (state.writeMask != blend.writeMask)
        gl.ColorMask(state.writeMask & 1, state.writeMask >> 1 & 1, state.writeMask >> 2 & 1,
                     state.writeMask >> 3 & 1);
    blend = state;
}

void GpuOpenGL::SetDepthStencilState(const GpuDepthStencilState& state) {
    if (state == depthStencil) return;
    if (state.depthTest != depthStencil.depthTest) (state.depthTest ? gl.Enable : gl.Disable)(GL_DEPTH_TEST);
    if (state.stencilTest != depthStencil.stencilTest)
        (state.stencilTest ? gl.Enable : gl.Disable)(GL_STENCIL_TEST);
    gl.DepthMask(state.depthWrite);
    gl.DepthFunc(Compare(state.depthCompare));
    gl.StencilFunc(Compare(state.stencilCompare), state.reference, state.readMask);
    gl.StencilOp(StencilAction(state.stencilFail), StencilAction(state.depthFail), StencilAction(state.pass));
    gl.StencilMask(state.writeMask);
    depthStencil = state;
}

void GpuOpenGL::SetRasterState(const GpuRasterState& state) {
    if (state == raster) return;
    gl.PolygonMode(GL_FRONT_AND_BACK, state.wireframe ? GL_LINE : GL_FILL);
    (state.cull == GpuCull::none ? gl.Disable : gl.Enable)(GL_CULL_FACE);
    gl.CullFace(state.cull == GpuCull::front ? GL_FRONT : GL_BACK);
    raster = state;
}

void GpuOpenGL::SetSamplerState(int stage, const GpuSamplerState& state) {
    if (stage < 0 || stage >= GPU_TEXTURE_STAGES || state == samplerStates[size_t(stage)]) return;
    samplerStates[size_t(stage)] = state;
    GLuint sampler = samplers[size_t(stage)];
    gl.SamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER, MinificationFilter(state));
    gl.SamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER,
                         state.linearMag || state.anisotropic ? GL_LINEAR : GL_NEAREST);
    gl.SamplerParameteri(sampler, GL_TEXTURE_WRAP_S, state.clampU ? GL_CLAMP_TO_EDGE : GL_REPEAT);
    gl.SamplerParameteri(sampler, GL_TEXTURE_WRAP_T, state.clampV ? GL_CLAMP_TO_EDGE : GL_REPEAT);
    gl.SamplerParameterf(sampler, GL_TEXTURE_LOD_BIAS, state.lodBias);
    gl.SamplerParameterf(sampler, GL_TEXTURE_MIN_LOD, state.lowestLod);
    gl.SamplerParameterf(sampler, GL_TEXTURE_MAX_LOD, state.highestLod);
    if (largestAnisotropy > 1) {
        float wanted = state.anisotropic ? float(state.largestAnisotropy) : 1.0f;
        gl.SamplerParameterf(sampler, TEXTURE_MAX_ANISOTROPY, std::clamp(wanted, 1.0f, largestAnisotropy));
    }
}
