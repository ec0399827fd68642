#include "graphics/view/view.h"
#include "support/pictured_game.h"
#include "support/script_pieces.h"
#include "support/shader_listings.h"
#include "value/collector/collector.h"

namespace {

using packer::EffectValue;

// A constructor whose methods note that they ran; "layer_end" draws as well.
std::vector<packer::Script> MarkerEffect() {
    std::vector<packer::Script> scripts = {{.name = "effect_marker", .constructor = true}};
    for (const std::string method :
         {"step", "layer_begin", "layer_end", "room_start", "room_end", "cleanup"}) {
        scripts[0].code.text += "push.i function on_" + method +
                                "\nconv.i.v\npush.i.e -1\nconv.i.v\ncall.i method 2\npop.v.v self." + method +
                                "\n";
        const std::string plainDrawOnly =
            "push.v builtin.event_number\npush.i.e 0\nset.i.v ==\nbt go\nexit.i\ngo:\n";
        const std::string drawing = "push.v self.place\npush.v self.place\npush.i.e 0\nconv.i.v\ndup.v "
                                    "1\ncall.i draw_sprite 4\npopz.v\n";
        scripts.push_back({"on_" + method, (method.starts_with("layer") ? plainDrawOnly : "") + Note(method) +
                                               (method == "layer_end" ? drawing : "")});
    }
    return scripts;
}

packer::GameBuilder GameWithEffects(std::vector<packer::Layer> layers) {
    packer::GameBuilder game;
    game.sprites = {{.name = "spr_picture", .frames = {ColourfulPicture()}}};
    game.scripts = MarkerEffect();
    game.shaders = {
        GreyShader("_filter_grey_shader"),
        SpriteShader("_filter_nothing_shader", "", ""),
        SpriteShader("_filter_shift_shader", "uniform zv_pSurfaceTexelSize, float2, cb0[0]", R"(
            mul r1.xy, cb0[0].xyxx, l(8.0, 0.0, 0.0, 0.0)
            add r1.xy, r1.xyxx, v2.xyxx
            sample r0.xyzw, r1.xyxx, t0.xyzw, s0)"),
        SpriteShader("_filter_tint_shader", "uniform tint, float4, cb0[0]",
                     "mul r0.xyzw, r0.xyzw, cb0[0].xyzw"),
        SpriteShader("_filter_all_shader", R"(
            uniform zv_pTime, float, cb0[0].x
            uniform zv_pPreMultiplyAlpha, float, cb0[0].y
            uniform zv_pCamOffset, float2, cb0[0].z
            uniform zv_pSurfaceDimensions, float2, cb0[1].x
            uniform zv_pSurfaceTexelSize, float2, cb0[1].z
            uniform noiseDimensions, float2, cb0[2].x
            uniform noiseTexelSize, float2, cb0[2].z
            uniform on, bool, cb0[3].x
            uniform steps, int2, cb0[3].y
            dcl_sampler s2, sampler__noise)",
                     ""),
    };
    game.effects = {
        {"_filter_tint", R"({"name": "_filter_tint", "type": "filter",
            "parameters": [{"name": "tint", "type": "float", "elements": 4, "defaults": [1, 1, 0.5]}]})"},
        {"_filter_all", R"({"name": "_filter_all", "type": "filter", "parameters": [7,
            {"name": "huge", "type": "float", "elements": 2000000000, "arraysize": 2000000000, "default": [1]},
            {"name": "on", "type": "bool", "elements": 1, "default": true},
            {"name": "steps", "type": "int", "elements": 1, "arraysize": 2, "default": [3, 4, 5]},
            {"name": "noise", "type": "sampler", "elements": 1, "default": "spr_picture", "options": "filter|repeat"}]})"},
        {"effect_marker", R"({"name": "effect_marker", "type": "effect",
            "parameters": [{"name": "place", "type": "float", "elements": 1, "default": 5}]})"},
    };
    game.rooms = {{.name = "room_first", .width = 160, .height = 64, .layers = std::move(layers)},
                  {.name = "room_second", .width = 160, .height = 64}};
    return game;
}

// Into two views, the second of which shows a part of the room once more.
void SplitWindow(packer::GameBuilder& described) {
    described.windowWidth = 240;
    described.windowHeight = 64;
    described.rooms[0].views = {
        {.width = 160, .height = 64, .portWidth = 160, .portHeight = 64},
        {.x = 10, .width = 80, .height = 64, .portX = 160, .portWidth = 80, .portHeight = 64}};
}

bool IsNear(uint32_t first, uint32_t second) {
    return Pixel_Distance(first & 0xFFFFFF, second & 0xFFFFFF) <= 3;
}

TEST(LayerEffects, DrawTheSamePictureAfterARestartAndALostDevice) {
    auto at = [](int x, uint32_t colour = packer::OPAQUE_WHITE) {
        return std::vector<packer::SpriteElement>{
            {.sprite = "spr_picture", .x = x + 100, .y = 8, .colour = colour}};
    };
    packer::GameBuilder described = GameWithEffects({
        {.name = "Marked", .effect = {{"effect_marker", {{EffectValue::number, "place", "-20"}}}}},
        {.name = "Shaded", .sprites = at(120)},
        {.name = "Tinted",
         .effect = {{"_filter_tint", {{EffectValue::colour, "tint", "#FF00FF00"}}}},
         .sprites = at(64, 0xC0FFFFFF)},
        {.name = "Plain", .sprites = at(44)},
        {.name = "filter_grey"},
        {.name = "Behind", .sprites = at(24)},
        {.name = "Ground", .background = {{.colour = 0xFF803010}}},
    });
    // Two views side by side in the same surface: each is filtered once, in its own place.
    described.windowWidth = 240;
    described.windowHeight = 64;
    described.rooms[0].views = {
        {.x = 100, .width = 160, .height = 64, .portWidth = 160, .portHeight = 64},
        {.x = -30, .y = -30, .width = 80, .height = 64, .portX = 160, .portWidth = 80, .portHeight = 64}};
    PicturedGame game(described);
    auto picture = [&] {
        game.Frames(2);
        Call("layer_shader", {"Shaded", 0});
        game.Frames(1);
        return game.PictureOf(ApplicationSurface.surface);
    };
    EXPECT_TRUE(MatchesStored(picture(), "layer_effects"));
    Call("game_restart");
    EXPECT_TRUE(MatchesStored(picture(), "layer_effects"));
    GR_D3D_RecreateDevice();
    EXPECT_TRUE(MatchesStored(picture(), "layer_effects"));
}

// In views that fill a part of the picture each, and in whatever way game code blends.
TEST(LayerEffects, AFilterThatChangesNothingIsNotSeen) {
    const auto at = [](int x, int y, float angle) {
        return packer::SpriteElement{
            .sprite = "spr_picture", .x = x, .y = y, .angle = angle, .colour = 0x80FFFFFF};
    };
    packer::GameBuilder described = GameWithEffects(
        {{.name = "Things", .effect = {{"_filter_nothing"}}, .sprites = {at(10, 8, 0), at(30, 30, 30)}},
         {.name = "Ground", .background = {{.colour = 0xFF406080}}}});
    {
        using namespace pieces;
        using pieces::Call;
        const Place own = Global("own"), factors = Global("factors");
        described.scripts.push_back(
            {"begin", Do(Call("gpu_set_blendmode_ext", {factors})) + Do(Call("surface_set_target", {own})) +
                          Do(Call("draw_clear_alpha", {0, 0})) +
                          Do(Call("draw_sprite_ext", {0, 0, 0, 0, 1, 1, 0, 0xFFFFFF, 0.5})) +
                          Do(Call("surface_reset_target")) +
                          Set(Global("answer"), Call("gpu_get_blendmode_ext_sepalpha"))});
        described.scripts.push_back({"end", Do(Call("gpu_set_blendmode", {0}))});
    }
    SplitWindow(described);
    PicturedGame game(described);
    const Value own = Call("surface_create", {32, 32});
    Call("variable_global_set", {"own", own});
    Call("layer_script_begin", {"Things", Call("asset_get_index", {"begin"})});
    Call("layer_script_end", {"Things", Call("asset_get_index", {"end"})});

    struct Case {
        int source, destination;
        uint32_t alpha; // in a surface of the game's own
    };
    for (const Case& blending : {Case{5, 6, 64}, Case{5, 2, 64}, Case{2, 2, 128}}) {
        const std::string factors = Show(ArrayOf({blending.source, blending.destination}));
        Call("variable_global_set", {"factors", ArrayOf({blending.source, blending.destination})});
        const auto picture = [&](bool isFiltered) {
            Call("layer_enable_fx", {"Things", isFiltered});
            game.Frames(2);
            return game.PictureOf(ApplicationSurface.surface);
        };
        const Picture plain = picture(false), filtered = picture(true);
        EXPECT_TRUE(std::ranges::equal(plain.pixels, filtered.pixels, IsNear)) << factors;
        EXPECT_NEAR(game.PictureOf(int(own.real)).At(9, 9) >> 24, blending.alpha, 1) << factors;
        EXPECT_EQ(
            Show(Call("variable_global_get", {"answer"})),
            Show(ArrayOf({blending.source, blending.destination, blending.source, blending.destination})));
    }
}

TEST(LayerEffects, AFilterOfAllReadsOnlyWhatItsViewShows) {
    packer::GameBuilder described = GameWithEffects(
        {{.name = "filter_shift"},
         {.name = "Things", .sprites = {{.sprite = "spr_picture", .scaleX = 5, .scaleY = 2}}}});
    SplitWindow(described);
    PicturedGame game(described);
    const auto picture = [&](bool isFiltered) {
        Call("layer_enable_fx", {"filter_shift", isFiltered});
        game.Frames(2);
        return game.PictureOf(ApplicationSurface.surface);
    };
    const Picture plain = picture(false), shifted = picture(true);
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 240; ++x) {
            const int end = x < 160 ? 160 : 240;
            ASSERT_PRED2(IsNear, shifted.At(x, y), plain.At(std::min(x + 8, end - 1), y)) << x << ", " << y;
        }
}

// Maps and mirrors: what lies before a filter must not be looked for where the camera looks.
TEST(LayerEffects, FiltersLeaveTheViewOfGameCode) {
    packer::GameBuilder described =
        GameWithEffects({{.name = "Far", .sprites = {{.sprite = "spr_picture", .x = 1000, .y = 1000}}},
                         {.name = "filter_grey"},
                         {.name = "Behind"}});
    described.scripts.push_back(
        {"look", "push.v global.view\npush.i.e 0\nconv.i.v\ncall.i matrix_set 2\npopz.v"});
    PicturedGame game(described);
    Call("variable_global_set",
         {"view", Call("matrix_build_lookat", {1016, 1016, -16000, 1016, 1016, 0, 0, 1, 0})});
    Call("layer_script_begin", {"Behind", Call("asset_get_index", {"look"})});
    game.Frames(2);
    EXPECT_NE(game.PictureOf(ApplicationSurface.surface).At(80, 32) & 0xFFFFFF, 0);
}

// A filter of one layer brings its own surface. One of all that lies behind it has nothing to read then.
TEST(LayerEffects, WithoutTheApplicationSurfaceOnlyFiltersOfOneLayerWork) {
    packer::GameBuilder described = GameWithEffects({
        {.name = "Plain", .sprites = {{.sprite = "spr_picture", .x = 20, .y = 20}}},
        {.name = "filter_grey"},
        {.name = "Tinted",
         .effect = {{"_filter_tint"}},
         .sprites = {{.sprite = "spr_picture", .x = 30, .y = 8}}},
        {.name = "Ground", .background = {{.colour = 0xFF803010}}},
    });
    SplitWindow(described);
    PicturedGame game(described);
    const auto window = [&] {
        game.Frames(2);
        Run_Draw(); // the end of a frame gives the picture away
        const auto pixels = GR_ReadScreenPixels(0, 0, 240, 64);
        return std::vector<uint32_t>(pixels.get(), pixels.get() + 240 * 64);
    };
    const std::vector<uint32_t> greyed = window();
    Call("layer_set_visible", {"filter_grey", false});
    const std::vector<uint32_t> tinted = window();
    ASSERT_FALSE(std::ranges::equal(greyed, tinted, IsNear));

    Call("layer_set_visible", {"filter_grey", true});
    Call("application_surface_enable", {false});
    EXPECT_TRUE(std::ranges::equal(window(), tinted, IsNear));
    Call("display_reset", {0, false});
    EXPECT_TRUE(std::ranges::equal(window(), tinted, IsNear));
    Call("application_surface_enable", {true});
    EXPECT_TRUE(std::ranges::equal(window(), greyed, IsNear));
}

TEST(LayerEffects, ConstructorsAreCalledThroughTheirLife) {
    PlayedGame game(GameWithEffects({{.name = "Marked", .effect = {{"effect_marker"}}}, {.name = "Other"}}));
    EXPECT_EQ(game.FrameNotes(), "room_start step layer_begin layer_end");
    Call("layer_set_fx", {"other", Call("layer_get_fx", {"Marked"})});
    Call("layer_enable_fx", {"Marked", false});
    GC_Collect();
    EXPECT_EQ(game.FrameNotes(), "step layer_begin layer_end");
    Call("layer_enable_fx", {"Marked", true});
    EXPECT_EQ(game.FrameNotes(), "step layer_begin layer_end layer_begin layer_end");
    Call("layer_clear_fx", {"Other"});
    Call("room_goto", {1});
    EXPECT_EQ(game.FrameNotes(2), "layer_begin layer_end room_end"); // the room is drawn once more

    Call("fx_create", {"effect_marker"});
    GC_Collect();
    EXPECT_EQ(game.TakeNotes(), "cleanup");
}

TEST(LayerEffects, FiltersGetTheirUniformsAndShareTheirSurfaces) {
    packer::GameBuilder described =
        GameWithEffects({{.name = "Filtered", .effect = {{"_filter_all"}}}, {.name = "filter_grey"}});
    described.rooms[0].views = {
        {.x = 3, .y = 5, .width = 160, .height = 64, .portWidth = 160, .portHeight = 64}};
    PlayedGame game(described);
    struct Constants {
        std::array<float, 12> reals;
        std::array<int, 3> whole;
    };
    // Nothing draws afterwards, so that the filter's constants are still there.
    ApplicationSurface.drawEnabled = false;
    Call("fx_set_single_layer", {Call("layer_get_fx", {"Filtered"}), true});
    game.Frames(3, 250'000);
    const auto constants = static_cast<GpuRecorder&>(*GR_Device()).ConstantsAt<Constants>(GpuStage::pixel, 0);
    EXPECT_EQ(constants.reals, (std::array<float, 12>{0.5, 1, 3, 5, 160, 64, 1.0f / 160, 1.0f / 64, 32, 32,
                                                      1.0f / 32, 1.0f / 32}));
    EXPECT_EQ(constants.whole, (std::array{1, 3, 4}));
    Check({{"shader_current", {}, "-1"},
           {"gpu_get_texrepeat_ext", {2}, Show(Call("gpu_get_texrepeat_ext", {3}))}});

    EXPECT_EQ(Surface_LiveCount(), 2);
    Call("room_goto", {1});
    game.Frames(5);
    EXPECT_EQ(Surface_LiveCount(), 1);
}

TEST(LayerEffects, AnswersAndErrors) {
    PlayedGame game(GameWithEffects({{.name = "Layer"}}));
    GlobalObject->AddString("mine_info", R"({"name": "_filter_grey", "type": "filter",
        "parameters": [{"name": "amount", "type": "float", "elements": 1}]})",
                            PROPERTY_NORMAL);
    GlobalObject->AddString("broken_info", "{", PROPERTY_NORMAL);
    const Value all = Call("fx_create", {"_filter_all"}), tint = Call("fx_create", {"_filter_tint"});
    const Value grey = Call("fx_create", {"_filter_grey"}), before = Call("fx_get_parameters", {tint});
    Check({
        {"fx_create", {"effect_unknown"}, "-1"},
        {"fx_create", {"unknown"}, "-1"},
        {"fx_create", {"broken"}, "error: JSON parse error"},
        {"fx_get_parameter_names", {Call("fx_create", {"mine"})}, "['amount']"},
        {"fx_get_name", {all}, "'_filter_all'"},
        {"fx_get_parameter_names", {all}, "['on' 'steps' 'noise']"},
        {"fx_get_parameter_names", {grey}, "-1"},
        {"fx_get_parameters", {grey}, "-1"},
        {"fx_get_parameter", {tint, "step"}, "-1"},
        {"fx_set_parameter", {tint, "tint", 4, 3, 2, 1}, "-1"},
        {"fx_get_parameter", {tint, "tint"}, "[4 3 2 1]"},
        {"fx_set_parameters", {tint, before}, "-1"},
        {"fx_get_parameter", {tint, "tint"}, "[1 1 0.5 0]"},
        {"fx_set_parameter", {tint, "zvAffectsSingleLayerOnly", 1}, "-1"},
        {"fx_get_single_layer", {tint}, "false"},
        {"layer_get_fx", {"Layer"}, "-1"},
        {"layer_fx_is_enabled", {"Nowhere"}, "true"},
        {"fx_get_name", {before}, "error: fx_get_name() - parameter should be an FX object"},
        {"fx_set_parameter", {tint, "tint"}, "error: fx_set_parameter() - wrong number of arguments"},
        {"fx_set_parameter",
         {1, "tint", 1},
         "error: fx_set_parameter() - first parameter should be an FX object"},
        {"fx_set_parameters",
         {tint, 1},
         "error: fx_set_parameters() - second parameter should be a parameter struct"},
        {"layer_set_fx", {"Nowhere", 1}, "error: layer_set_fx() - second parameter should be an FX object"},
        {"layer_clear_fx", {}, "error: layer_clear_fx() - wrong number of arguments"},
    });
}

} // namespace
