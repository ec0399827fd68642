#include "splash.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "packer/font_baker.h"

namespace {

constexpr int Width = 1920, Height = 1080;
constexpr const char* Title = "ZORVANE";

using Colour = std::array<float, 3>; // 0 to 1

Colour Mix(const Colour& from, const Colour& to, float amount) {
    return {std::lerp(from[0], to[0], amount), std::lerp(from[1], to[1], amount),
            std::lerp(from[2], to[2], amount)};
}

constexpr Colour Night = {0.035f, 0.045f, 0.10f}, Dusk = {0.12f, 0.10f, 0.26f};
constexpr Colour Gold = {1, 0.78f, 0.32f}, Rose = {0.98f, 0.36f, 0.45f};

// A low sun behind the horizon: dark above, a glow around its place.
Colour Sky(float x, float y) {
    float fromSun = std::hypot((x - Width * 0.5f) / (Width * 0.62f), (y - Height * 0.68f) / (Height * 0.55f));
    float glow = std::exp(-fromSun * fromSun * 2.2f);
    return Mix(Mix(Night, Dusk, y / Height), Rose, 0.34f * glow * glow);
}

// The title in the middle of a picture of its own, as coverage.
packer::Picture DrawTitle(const std::string& fontFile) {
    constexpr int Spacing = 34;
    packer::Font font = packer::BakeFont({.file = fontFile, .size = 150, .first = 'A', .last = 'Z'});
    auto find = [&](char letter) -> const packer::Glyph& {
        return *std::ranges::find(font.glyphs, char32_t(letter), &packer::Glyph::character);
    };
    int length = -Spacing;
    for (const char* letter = Title; *letter; letter++)
        length += find(*letter).shift + Spacing;
    packer::Picture title(Width, Height);
    int pen = (Width - length) / 2, top = Height / 2 - find('Z').picture.height / 2 - 60;
    for (const char* letter = Title; *letter; letter++) {
        const packer::Glyph& glyph = find(*letter);
        for (int y = 0; y < glyph.picture.height; y++)
            for (int x = 0; x < glyph.picture.width; x++)
                title.At(pen + glyph.offset + x, top + y) = glyph.picture.At(x, y);
        pen += glyph.shift + Spacing;
    }
    return title;
}

// The path of a ball that bounces under the title, and the ball where it has come to.
float Ball(float x, float y) {
    constexpr float Ground = 850, FirstBounce = 560, BounceWidth = 250;
    float best = 0;
    for (int dot = 0; dot < 30; dot++) {
        float along = float(dot) / 29, dotX = FirstBounce + along * 3.2f * BounceWidth;
        float phase = std::fmod((dotX - FirstBounce) / BounceWidth, 1.0f);
        float jump = 150 * std::pow(0.72f, std::floor((dotX - FirstBounce) / BounceWidth));
        float dotY = Ground - 4 * jump * phase * (1 - phase);
        bool last = dot == 29;
        float radius = last ? 22 : 3 + 3 * along;
        float cover = std::clamp(radius - std::hypot(x - dotX, y - dotY) + 0.5f, 0.0f, 1.0f);
        best = std::max(best, cover * (last ? 1 : 0.15f + 0.55f * along));
    }
    return best;
}

} // namespace

packer::Picture DrawSplash(const std::string& fontFile) {
    packer::Picture splash(Width, Height), title = DrawTitle(fontFile);
    for (int y = 0; y < Height; y++)
        for (int x = 0; x < Width; x++) {
            Colour colour = Sky(float(x), float(y));
            if (uint32_t cover = title.Alpha(x, y))
                colour =
                    Mix(colour, Mix(Gold, Rose, std::clamp((y - 380) / 220.0f, 0.0f, 1.0f)), cover / 255.0f);
            if (y > 650 && y < 900) colour = Mix(colour, Gold, Ball(float(x), float(y)));
            uint32_t pixel = 0xFF000000;
            for (int channel = 0; channel < 3; channel++)
                pixel |= uint32_t(std::lround(255 * colour[size_t(channel)])) << 8 * channel;
            splash.At(x, y) = pixel;
        }
    return splash;
}
