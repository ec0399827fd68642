#include "splash.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "packer/font_baker.h"

namespace {

constexpr int WIDTH = 1920, HEIGHT = 1080;
constexpr const char* TITLE = "ZORVANE";

using Colour = std::array<float, 3>; // 0 to 1

Colour Mix(const Colour& from, const Colour& to, float amount) {
    return {std::lerp(from[0], to[0], amount), std::lerp(from[1], to[1], amount),
            std::lerp(from[2], to[2], amount)};
}

constexpr Colour NIGHT = {0.035f, 0.045f, 0.10f}, DUSK = {0.12f, 0.10f, 0.26f};
constexpr Colour GOLD = {1, 0.78f, 0.32f}, ROSE = {0.98f, 0.36f, 0.45f};

// A low sun behind the horizon: dark above, a glow around its place.
Colour Sky(float x, float y) {
    float fromSun = std::hypot((x - WIDTH * 0.5f) / (WIDTH * 0.62f), (y - HEIGHT * 0.68f) / (HEIGHT * 0.55f));
    float glow = std::exp(-fromSun * fromSun * 2.2f);
    return Mix(Mix(NIGHT, DUSK, y / HEIGHT), ROSE, 0.34f * glow * glow);
}

// The title in the middle of a picture of its own, as coverage.
packer::Picture DrawTitle(const std::string& fontFile) {
    constexpr int SPACING = 34;
    packer::Font font = packer::BakeFont({.file = fontFile, .size = 150, .first = 'A', .last = 'Z'});
    auto find = [&](char letter) -> const packer::Glyph& {
        return *std::ranges::find(font.glyphs, char32_t(letter), &packer::Glyph::character);
    };
    int length = -SPACING;
    for (const char* letter = TITLE; *letter; ++letter)
        length += find(*letter).shift + SPACING;
    packer::Picture title(WIDTH, HEIGHT);
    int pen = (WIDTH - length) / 2, top = HEIGHT / 2 - find('Z').picture.height / 2 - 60;
    for (const char* letter = TITLE; *letter; ++letter) {
        const packer::Glyph& glyph = find(*letter);
        for (int y = 0; y < glyph.picture.height; ++y)
            for (int x = 0; x < glyph.picture.width; ++x)
                title.At(pen + glyph.offset + x, top + y) = glyph.picture.At(x, y);
        pen += glyph.shift + SPACING;
    }
    return title;
}

// The path of a ball that bounces under the title, and the ball where it has come to.
float Ball(float x, float y) {
    constexpr float GROUND = 850, FIRST_BOUNCE = 560, BOUNCE_WIDTH = 250;
    float best = 0;
    for (int dot = 0; dot < 30; ++dot) {
        float along = float(dot) / 29, dotX = FIRST_BOUNCE + along * 3.2f * BOUNCE_WIDTH;
        float phase = std::fmod((dotX - FIRST_BOUNCE) / BOUNCE_WIDTH, 1.0f);
        float jump = 150 * std::pow(0.72f, std::floor((dotX - FIRST_BOUNCE) / BOUNCE_WIDTH));
        float dotY = GROUND - 4 * jump * phase * (1 - phase);
        bool last = dot == 29;
        float radius = last ? 22 : 3 + 3 * along;
        float cover = std::clamp(radius - std::hypot(x - dotX, y - dotY) + 0.5f, 0.0f, 1.0f);
        best = std::max(best, cover * (last ? 1 : 0.15f + 0.55f * along));
    }
    return best;
}

} // namespace

packer::Picture DrawSplash(const std::string& fontFile) {
    packer::Picture splash(WIDTH, HEIGHT), title = DrawTitle(fontFile);
    for (int y = 0; y < HEIGHT; ++y)
        for (int x = 0; x < WIDTH; ++x) {
            Colour colour = Sky(float(x), float(y));
            if (uint32_t cover = title.Alpha(x, y))
                colour =
                    Mix(colour, Mix(GOLD, ROSE, std::clamp((y - 380) / 220.0f, 0.0f, 1.0f)), cover / 255.0f);
            if (y > 650 && y < 900) colour = Mix(colour, GOLD, Ball(float(x), float(y)));
            uint32_t pixel = 0xFF000000;
            for (int channel = 0; channel < 3; ++channel)
                pixel |= uint32_t(std::lround(255 * colour[size_t(channel)])) << 8 * channel;
            splash.At(x, y) = pixel;
        }
    return splash;
}
