// What games do with sound from their loading screen on, and that they do it just as well without.
#include "audio/sound_game.h"
#include "support/script_pieces.h"

namespace {

using namespace pieces;

// Music that fades out, and two layers of another that keep in step, once their sounds have been loaded.
packer::GameBuilder GameWithALoadingScreen() {
    const auto ask = [](const char* function, const Expressions& arguments = {}) {
        return pieces::Call(function, arguments);
    };
    const Place music = Self("music"), layers = Self("layers"), volume = Self("volume"), beat = Self("beat");
    packer::GameBuilder game = GameWithSounds();
    game.objects.push_back(
        {.name = "obj_band",
         .events = {{.on = "Create", .code = Joined({Do(ask("audio_group_load", {1})), Set(layers, -1)})},
                    {.on = "Other 72",
                     .code = Joined({Set(music, ask("audio_play_sound", {LATER, 1, 1})),
                                     Set(layers, ask("audio_create_sync_group", {1})),
                                     Do(ask("audio_play_in_sync_group", {layers, LATER_OGG})),
                                     Do(ask("audio_play_in_sync_group", {layers, STEREO})),
                                     Do(ask("audio_start_sync_group", {layers}))})},
                    {.on = "Step",
                     .code = If(layers > -1,
                                {Set(volume, ask("max", {0, ask("audio_sound_get_gain", {music}) - 0.05})),
                                 Do(ask("audio_sound_gain", {music, volume, 0})),
                                 Set(beat, ask("audio_sync_group_get_track_pos", {layers}) * 2),
                                 If(Equal(volume, 0), {Do(ask("audio_group_unload", {1})), Note("over"),
                                                       Do(ask("instance_destroy"))})})}}});
    game.rooms[0].layers[0].instances.push_back({"obj_band", 0, 0});
    return game;
}

using Games = SoundGame;

TEST_F(Games, LoadFadeAndPlayInLayersWithAndWithoutSound) {
    const auto playToTheEnd = [&](const packer::GameBuilder& description,
                                  const std::vector<std::string>& options) {
        Start(description, false, options);
        std::string notes = firstNotes;
        return FramesUntil([&] { return (notes += PlayedGame::TakeNotes()).ends_with("over"); });
    };
    packer::GameBuilder description = GameWithALoadingScreen();
    EXPECT_TRUE(playToTheEnd(description, {}));
    EXPECT_NE(Level(), 0) << "the layers play on";
    EXPECT_TRUE(playToTheEnd(description, {"-noaudio"}));
    EXPECT_TRUE(devices.Play(1).empty());
    description.options.audio = false;
    EXPECT_TRUE(playToTheEnd(description, {}));
    EXPECT_TRUE(devices.Play(1).empty());
}

} // namespace
