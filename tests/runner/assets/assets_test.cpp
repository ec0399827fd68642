#include <gmock/gmock.h>

#include "sprite/tags/asset_tags.h"
#include "support/function_cases.h"
#include "support/packed_game.h"
#include "support/played_game.h"
#include "support/shader_listings.h"

namespace {

packer::GameBuilder AssetGame() {
    const packer::Picture dot = packer::DrawPicture({"#"});
    packer::GameBuilder game;
    game.objects = {{.name = "first"}, {.name = "an_object"}};
    game.sprites = {{.name = "a_sprite", .frames = {dot}}, {.name = "twice", .frames = {dot}}};
    game.backgrounds = {{.name = "a_picture", .picture = dot}};
    game.sounds = {{.name = "a_sound", .kind = packer::SoundKind::streamed}};
    game.shaders = {GreyShader("a_shader")};
    game.paths = {{.name = "a_path"}};
    game.fonts = {{.name = "a_font", .glyphs = {{.character = 'a', .picture = dot}}}};
    game.timelines = {{.name = "a_timeline"}};
    game.scripts = {{.name = "a_script", .code = "exit.i"}};
    game.rooms = {{.name = "twice"}, {.name = "a_room"}};
    game.tags = {{"a", {"an_object", "a_sprite"}}, {"b", {"an_object"}}, {"c", {"an_object", "a_script"}}};
    return game;
}

} // namespace

TEST(Assets, OfEveryKindAreFoundByNameAndByTag) {
    for (bool layers : {true, false}) {
        packer::GameBuilder description = AssetGame();
        description.layers = layers;
        if (!layers) description.tags.clear();
        PlayedGame game(description);
        if (!layers) Check({{"tag_get_assets", {"a"}, "[]"}}); // nothing is left of the game before
        for (const auto& [name, type, index] : {std::tuple("an_object", 0, 1),
                                                {"twice", 1, 1},
                                                {"a_room", 3, 1},
                                                {"a_picture", layers ? 9 : 4, 0},
                                                {"a_sound", 2, 0},
                                                {"a_shader", 10, 0},
                                                {"a_path", 5, 0},
                                                {"a_script", 6, 100000},
                                                {"a_font", 7, 0},
                                                {"a_timeline", 8, 0},
                                                {"nothing", -1, -1}})
            Check({{"asset_get_type", {name}, std::to_string(type)},
                   {"asset_get_index", {name}, std::to_string(index)},
                   {"asset_add_tags", {name, name}, index < 0 ? "false" : "true"},
                   {"tag_get_assets", {name}, index < 0 ? "[]" : "['" + std::string(name) + "']"}});
    }
}

TEST(Assets, HaveTags) {
    PlayedGame game(AssetGame());
    Check({
        {"asset_get_tags", {"an_object"}, "['a' 'b' 'c']"},
        {"asset_get_tags", {"a_script"}, "['c']"},
        {"asset_get_tags", {0, 1}, "['a']"},
        {"asset_get_tags", {0}, "error: asset_get_tags() - asset type argument is required"},
        {"asset_has_tags", {"a_sprite", ArrayOf({"a", "b"})}, "false"},
        {"asset_has_any_tag", {"a_sprite", ArrayOf({"a", "b"})}, "true"},
        {"asset_has_tags", {"a_sprite", "a"}, "true"},
        {"asset_has_tags", {"a_sprite", "unheard of"}, "false"},
        {"asset_has_tags", {"a_sprite", ArrayOf({"a", "unheard of"})}, "false"},
        {"asset_has_any_tag", {"a_sprite", ArrayOf({"a", "unheard of"})}, "true"},
        {"asset_has_tags", {"a_room", "unheard of"}, "false"},
        {"asset_has_tags", {"a_sprite"}, "error: asset_has_tag() - wrong number of arguments"},
        {"tag_get_asset_ids", {ArrayOf({"a", 5, "b"}), 0}, "[1]"},
        {"tag_get_asset_ids", {"b", -1}, "[1]"},
        {"asset_add_tags", {"a_sprite", ArrayOf({"a", ""})}, "false"},
        {"asset_add_tags", {"a_sprite", 3}, "false"},
        {"asset_remove_tags", {1, "a", 0}, "true"},
        {"asset_remove_tags", {1, "a", 0}, "false"},
        {"asset_get_tags", {"an_object"}, "['c' 'b']"},
        {"asset_clear_tags", {"an_object"}, "true"},
        {"asset_clear_tags", {"a_room"}, "false"},
        {"tag_get_assets", {"b"}, "[]"},
    });
}

TEST(Assets, LoseOnlyTheRecordOfTagsThatIsDamaged) {
    PackedGame game(AssetGame());
    const size_t firstRecord = game.Chunk("TAGS").Begin() + (2 + 3 + 1) * sizeof(uint32_t);
    game.bytes[firstRecord + 3] = 0x7F;
    Tags_Init();
    Tags_Load(game.Chunk("TAGS"), game.File());
    EXPECT_FALSE(AssetTags.GetTags({ASSET_OBJECT, 1}));
    EXPECT_TRUE(AssetTags.GetTags({ASSET_SPRITE, 0}));
}
