// Textures, targets and everything that copies or clears whole pictures.
#include <algorithm>
#include <cstring>

#include "host/gpu/gpu_opengl.h"

namespace {

GLenum InternalFormat(GpuFormat format) {
    switch (format) {
    case GpuFormat::rgba8:
        return GL_RGBA8;
    case GpuFormat::rgb565:
        return GL_RGB565;
    case GpuFormat::depth24Stencil8:
        return GL_DEPTH24_STENCIL8;
    }
    return GL_RGBA8;
}

bool IsInside(const GpuRect& area, int width, int height) {
    return area.x >= 0 && area.y >= 0 && area.width > 0 && area.height > 0 && area.width <= width - area.x &&
           area.height <= height - area.y;
}

} // namespace

bool GpuOpenGL::SupportsSamples(GpuFormat format, int samples) {
    if (!context) return false;
    GLint count = 0;
    gl.GetInternalformativ(GL_TEXTURE_2D_MULTISAMPLE, InternalFormat(format), GL_NUM_SAMPLE_COUNTS, 1,
                           &count);
    std::vector<GLint> counts(size_t(std::max(count, 0)));
    if (!counts.empty())
        gl.GetInternalformativ(GL_TEXTURE_2D_MULTISAMPLE, InternalFormat(format), GL_SAMPLES, count,
                               counts.data());
    return std::find(counts.begin(), counts.end(), samples) != counts.end();
}

// Targets are copied to the window and to each other, which is forty times as fast on a software renderer
// when they store their bytes in the window's order. OpenGL has no name for that order; drivers take the hint
// of the pixels they are offered.
GLuint GpuOpenGL::MakeColourTarget(const GpuTextureDescription& description) {
    bool smooth = description.samples > 1;
    GLenum kind = smooth ? GL_TEXTURE_2D_MULTISAMPLE : GL_TEXTURE_2D;
    GLuint name = 0;
    gl.CreateTextures(kind, 1, &name);
    gl.BindTexture(kind, name);
    if (smooth) {
        gl.TexImage2DMultisample(kind, description.samples, GL_RGBA, description.width, description.height,
                                 GL_TRUE);
    } else {
        gl.TexImage2D(kind, 0, GL_RGBA, description.width, description.height, 0, GL_BGRA, GL_UNSIGNED_BYTE,
                      nullptr);
        gl.TextureParameteri(name, GL_TEXTURE_MAX_LEVEL, 0);
    }
    gl.BindTexture(kind, 0);
    return name;
}

GpuTexture GpuOpenGL::CreateTexture(const GpuTextureDescription& description) {
    lastResult = GpuResult::invalid;
    if (!context || description.width < 1 || description.height < 1 || description.levels < 1 ||
        std::max(description.width, description.height) > capabilities.largestTexture)
        return GpuTexture::none;
    Texture texture{.description = description};
    GLenum format = InternalFormat(description.format);
    if (description.target && description.format == GpuFormat::rgba8) {
        texture.name = MakeColourTarget(description);
    } else if (description.samples > 1) {
        gl.CreateTextures(GL_TEXTURE_2D_MULTISAMPLE, 1, &texture.name);
        gl.TextureStorage2DMultisample(texture.name, description.samples, format, description.width,
                                       description.height, GL_TRUE);
    } else {
        gl.CreateTextures(GL_TEXTURE_2D, 1, &texture.name);
        gl.TextureStorage2D(texture.name, description.levels, format, description.width, description.height);
    }
    lastResult = TakeErrors();
    if (lastResult != GpuResult::ok) {
        gl.DeleteTextures(1, &texture.name);
        return GpuTexture::none;
    }
    return textures.Add(texture);
}

void GpuOpenGL::DestroyTexture(GpuTexture handle) {
    Texture* texture = textures.Find(handle);
    if (!texture) return;
    ForgetFramebuffersOf(handle);
    for (GpuTexture& bound : boundTextures)
        if (bound == handle) bound = GpuTexture::none;
    if (texture->framebuffer) gl.DeleteFramebuffers(1, &texture->framebuffer);
    gl.DeleteTextures(1, &texture->name);
    textures.Remove(handle);
}

void GpuOpenGL::WriteTexture(GpuTexture handle, int level, const GpuRect& area, const void* pixels,
                             int pitch) {
    Texture* texture = textures.Find(handle);
    if (!texture || level < 0 || level >= texture->description.levels || texture->description.samples > 1)
        return;
    const GpuTextureDescription& description = texture->description;
    if (!IsInside(area, std::max(description.width >> level, 1), std::max(description.height >> level, 1)))
        return;
    bool small = description.format == GpuFormat::rgb565;
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, pitch / Gpu_BytesPerPixel(description.format));
    gl.TextureSubImage2D(texture->name, level, area.x, area.y, area.width, area.height,
                         small ? GL_RGB : GL_RGBA, small ? GL_UNSIGNED_SHORT_5_6_5 : GL_UNSIGNED_BYTE,
                         pixels);
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, 0);
}

bool GpuOpenGL::ReadTexture(GpuTexture handle, const GpuRect& area, void* pixels, int pitch) {
    lastResult = GpuResult::invalid;
    if (!context) return false;
    if (handle == GpuTexture::none) {
        if (!IsInside(area, backWidth, backHeight)) return false;
        GpuRect turned = ToBackBuffer(area);
        std::vector<uint8_t> rows(size_t(area.width) * 4 * size_t(area.height));
        if (turned.width != area.width || turned.height != area.height)
            return false; // the window is just changing its size
        gl.BindFramebuffer(GL_READ_FRAMEBUFFER, 0);
        gl.ReadPixels(turned.x, turned.y, area.width, area.height, GL_RGBA, GL_UNSIGNED_BYTE, rows.data());
        for (int y = 0; y < area.height; ++y)
            std::memcpy(static_cast<uint8_t*>(pixels) + ptrdiff_t(pitch) * y,
                        &rows[size_t(area.height - 1 - y) * size_t(area.width) * 4], size_t(area.width) * 4);
    } else {
        Texture* texture = textures.Find(handle);
        if (!texture || texture->description.samples > 1 ||
            !IsInside(area, texture->description.width, texture->description.height))
            return false;
        gl.PixelStorei(GL_PACK_ROW_LENGTH, pitch / 4);
        gl.GetTextureSubImage(texture->name, 0, area.x, area.y, 0, area.width, area.height, 1, GL_RGBA,
                              GL_UNSIGNED_BYTE, pitch * (area.height - 1) + area.width * 4, pixels);
        gl.PixelStorei(GL_PACK_ROW_LENGTH, 0);
    }
    lastResult = TakeErrors();
    return lastResult == GpuResult::ok;
}

// --- copies -----------------------------------------------------------------------------------------------

GLuint GpuOpenGL::FramebufferOfTexture(Texture& texture) {
    if (!texture.framebuffer) {
        gl.CreateFramebuffers(1, &texture.framebuffer);
        gl.NamedFramebufferTexture(texture.framebuffer, GL_COLOR_ATTACHMENT0, texture.name, 0);
    }
    return texture.framebuffer;
}

void GpuOpenGL::ResolveTexture(GpuTexture destination, GpuTexture multisampled) {
    Texture* to = textures.Find(destination);
    Texture* from = textures.Find(multisampled);
    if (!to || !from) return;
    int width = std::min(to->description.width, from->description.width);
    int height = std::min(to->description.height, from->description.height);
    gl.Disable(GL_SCISSOR_TEST);
    gl.BlitNamedFramebuffer(FramebufferOfTexture(*from), FramebufferOfTexture(*to), 0, 0, width, height, 0, 0,
                            width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    gl.Enable(GL_SCISSOR_TEST);
}

void GpuOpenGL::Blit(GpuTexture destination, const GpuRect& to, GpuTexture source, const GpuRect& from,
                     bool linear) {
    Texture* sourceTexture = textures.Find(source);
    Texture* target = textures.Find(destination);
    if (!sourceTexture || (destination != GpuTexture::none && !target)) return;
    GpuRect area = target ? to : ToBackBuffer(to);
    int top = area.y, bottom = area.y + area.height;
    if (!target) std::swap(top, bottom); // rows count from below there
    gl.Disable(GL_SCISSOR_TEST);
    gl.BlitNamedFramebuffer(FramebufferOfTexture(*sourceTexture), target ? FramebufferOfTexture(*target) : 0,
                            from.x, from.y, from.x + from.width, from.y + from.height, area.x, top,
                            area.x + area.width, bottom, GL_COLOR_BUFFER_BIT,
                            linear ? GL_LINEAR : GL_NEAREST);
    gl.Enable(GL_SCISSOR_TEST);
}

// --- targets ----------------------------------------------------------------------------------------------

GLuint GpuOpenGL::FramebufferOfTargets(const GpuTargets& wanted) {
    for (const TargetFramebuffer& known : framebuffers)
        if (known.targets == wanted) return known.name;
    TargetFramebuffer made{.targets = wanted};
    gl.CreateFramebuffers(1, &made.name);
    GLenum drawBuffers[GPU_COLOUR_TARGETS];
    for (size_t slot = 0; slot < GPU_COLOUR_TARGETS; ++slot) {
        Texture* colour = textures.Find(wanted.colour[slot]);
        if (colour)
            gl.NamedFramebufferTexture(made.name, GLenum(GL_COLOR_ATTACHMENT0 + slot), colour->name, 0);
        drawBuffers[slot] = colour ? GLenum(GL_COLOR_ATTACHMENT0 + slot) : GL_NONE;
    }
    if (Texture* depth = textures.Find(wanted.depth))
        gl.NamedFramebufferTexture(made.name, GL_DEPTH_STENCIL_ATTACHMENT, depth->name, 0);
    gl.NamedFramebufferDrawBuffers(made.name, GPU_COLOUR_TARGETS, drawBuffers);
    framebuffers.push_back(made);
    return made.name;
}

void GpuOpenGL::ForgetFramebuffersOf(GpuTexture texture) {
    auto uses = [&](const GpuTargets& set) {
        return set.depth == texture ||
               std::find(set.colour.begin(), set.colour.end(), texture) != set.colour.end();
    };
    if (uses(targets)) SetTargets({});
    std::erase_if(framebuffers, [&](TargetFramebuffer& known) {
        if (!uses(known.targets)) return false;
        gl.DeleteFramebuffers(1, &known.name);
        return true;
    });
}

void GpuOpenGL::SetTargets(const GpuTargets& wanted) {
    if (!context || wanted == targets) return;
    bool wasBackBuffer = DrawsIntoBackBuffer();
    targets = wanted;
    framebuffer = wanted == GpuTargets{} ? 0 : FramebufferOfTargets(wanted);
    gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);

    targetsHaveSamples = false;
    for (GpuTexture target : {wanted.colour[0], wanted.depth})
        if (Texture* texture = textures.Find(target)) targetsHaveSamples |= texture->description.samples > 1;

    if (wasBackBuffer != DrawsIntoBackBuffer()) {
        gl.ClipControl(DrawsIntoBackBuffer() ? GL_UPPER_LEFT : GL_LOWER_LEFT, GL_ZERO_TO_ONE);
        SendViewportAndScissor();
    }
}

void GpuOpenGL::ClearColour(int slot, const std::array<float, 4>& colour) {
    if (!context || slot < 0 || slot >= GPU_COLOUR_TARGETS) return;
    gl.Disable(GL_SCISSOR_TEST);
    gl.ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    if (DrawsIntoBackBuffer()) { // where Mesa's off-screen windows ignore ClearBuffer
        gl.ClearColor(colour[0], colour[1], colour[2], colour[3]);
        gl.Clear(GL_COLOR_BUFFER_BIT);
    } else {
        gl.ClearBufferfv(GL_COLOR, slot, colour.data());
    }
    gl.ColorMask(blend.writeMask & 1, blend.writeMask >> 1 & 1, blend.writeMask >> 2 & 1,
                 blend.writeMask >> 3 & 1);
    gl.Enable(GL_SCISSOR_TEST);
}

// Most games clear a depth buffer in every frame and never use it. Clearing it in earnest takes as long as
// clearing the picture.
void GpuOpenGL::ClearDepthStencil(float depth, int stencil) {
    if (!context) return;
    if (Texture* target = textures.Find(targets.depth)) {
        const bool plain = depth == 1 && stencil == 0;
        if (plain && target->untouched) return;
        target->untouched = plain;
    }
    gl.Disable(GL_SCISSOR_TEST);
    gl.DepthMask(GL_TRUE);
    gl.StencilMask(0xFF);
    gl.ClearDepth(depth);
    gl.ClearStencil(stencil);
    gl.Clear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
    gl.DepthMask(depthStencil.depthWrite);
    gl.StencilMask(depthStencil.writeMask);
    gl.Enable(GL_SCISSOR_TEST);
}

void GpuOpenGL::SetTexture(int stage, GpuTexture handle) {
    if (stage < 0 || stage >= GPU_TEXTURE_STAGES || boundTextures[size_t(stage)] == handle) return;
    Texture* texture = textures.Find(handle);
    gl.BindTextureUnit(GLuint(stage), texture ? texture->name : 0);
    boundTextures[size_t(stage)] = texture ? handle : GpuTexture::none;
}
