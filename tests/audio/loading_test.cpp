// What is unpacked on many threads when a game loads.
#include "audio/sound_game.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/texture_pages.h"
#include "graphics/textures/textures.h"

namespace {

constexpr int FIRST = 11, COUNT = 30; // behind the sounds that every game here has
constexpr int DAMAGED = 12, NO_WAVE = 17;

// Many short sounds to decode, two of them damaged, in the data file and in a group; and pages to unpack.
packer::GameBuilder GameWithMuchToLoad() {
    packer::GameBuilder game = GameWithSounds();
    for (const char* group : {"", "later"})
        for (int number = 0; number < COUNT; ++number) {
            const std::string name = group + std::to_string(number);
            std::vector<uint8_t> data = ReadData(number % 2 ? "high.ogg" : "low.ogg");
            if (number == DAMAGED) data.resize(20);
            if (number == NO_WAVE)
                game.sounds.push_back({name, data, packer::SoundKind::uncompressed, 1, group});
            else
                game.sounds.push_back({name, data, packer::SoundKind::decoded, 1, group});
        }
    game.largestPage = 512;
    for (int number = 0; number < 6; ++number)
        game.sprites.push_back({.name = "spr" + std::to_string(number),
                                .frames = {packer::Picture(500, 500, 0xFF000000 + 1000 * number)}});
    return game;
}

std::string ExpectedLog() {
    std::string log;
    for (int number = 0; number < COUNT; ++number) {
        const std::string name = std::to_string(number);
        if (number == NO_WAVE)
            log += "The sound " + name + " stays silent: it is no WAV of 8 or 16 bits, or it is damaged\n";
        else
            log += "Decoding ogg " + name + ".ogg ...\n";
        if (number == DAMAGED) log += "Error -132 opening ogg stream for " + name + ".ogg\n";
    }
    return log;
}

using Loading = SoundGame;

TEST_F(Loading, SoundsAndPagesAreUnpackedSideBySide) {
    const std::string log = LogOf([&] { Start(GameWithMuchToLoad()); });
    EXPECT_THAT(log, testing::HasSubstr(ExpectedLog()));
    for (const int number : {0, 1, COUNT - 1})
        EXPECT_FLOAT_EQ(float(Call("audio_sound_length", {FIRST + number}).real), number % 2 ? 2.5f : 3);
    EXPECT_FALSE(Is("audio_is_playing", Play(FIRST + DAMAGED)));

    // The group's sounds have a thread of their own meanwhile.
    Call("audio_group_load", {1});
    std::vector<TextureD3D*> pages;
    for (int page = 0; TexturePage_GetTexture(page) >= 0; ++page)
        pages.push_back(GR_Texture_GetTexture(TexturePage_GetTexture(page)));
    EXPECT_GE(pages.size(), 6u);
    TextureD3D_PrefetchAll(pages);
    for (const TextureD3D* page : pages)
        EXPECT_TRUE(page->gpu);
    EXPECT_TRUE(FramesUntil([] { return Is("audio_group_is_loaded", 1); }));
    EXPECT_TRUE(Is("audio_is_playing", Play(FIRST + COUNT + 1)));
}

} // namespace
