// What game code asks of window, display and operating system.
#include <thread>

#include "room/cameras/gui_transform.h"
#include "support/function_cases.h"
#include "support/own_folder.h"
#include "support/played_game.h"

namespace {

packer::GameBuilder EmptyGame() {
    packer::GameBuilder game;
    game.windowWidth = 320;
    game.windowHeight = 200;
    game.rooms = {{.name = "room"}};
    return game;
}

class Machine : public testing::Test {
  protected:
    OwnFolder folder;
    PlayedGame game{EmptyGame()};
};

TEST_F(Machine, TheGuiAndThePacingAreSetAndRead) {
    game.Frames(1);
    Check({{"display_set_gui_size", {160, 100}, "0"},
           {"display_get_gui_width", {}, "160"},
           {"display_set_gui_size", {-1, -1}, "0"},
           {"display_get_gui_height", {}, Show(Call("surface_get_height", {ApplicationSurface.surface}))},
           {"display_set_timing_method", {0}, "undefined"},
           {"display_set_timing_method", {2}, "undefined"},
           {"display_get_timing_method", {}, "0"},
           {"application_surface_enable", {0.5}, "undefined"},
           {"application_surface_is_enabled", {}, "0"}});
    Call("display_set_gui_maximise", {2, 3, 4});
    EXPECT_EQ(std::tuple(Gui.guiScaleY, Gui.guiOffsetX, Gui.guiOffsetY), std::tuple(3, 4, std::nullopt));
    Call("display_set_gui_maximise", {-1, -1});
    EXPECT_EQ(std::tuple(Gui.guiMaximise, Gui.guiScaleX, Gui.guiOffsetX), std::tuple(true, 1, std::nullopt));
}

TEST(ReleaseMode, EndsWithItsGame) {
    {
        const PlayedGame game(EmptyGame());
        Call("zvl_release_mode", {true});
        Check({{"vertex_position", {99, 0, 0}, "undefined"}});
    }
    const PlayedGame next(EmptyGame());
    EXPECT_TRUE(ValidatingMode);
    Check({{"vertex_position", {99, 0, 0}, "error: VERTEX BUILDER: Illegal vertex buffer specified."}});
}

TEST_F(Machine, DigestsAreThoseThatGamesHaveStored) {
    std::ofstream(folder.path / "long") << std::string(1'000'000, 'a');
    Check({{"md5_string_utf8", {""}, "'d41d8cd98f00b204e9800998ecf8427e'"},
           {"sha1_string_utf8", {"abc"}, "'a9993e364706816aba3e25717850c26c9cd0d89d'"},
           {"md5_string_unicode", {"a€😀"}, "'20fdf9d919a52c2c4afc66b6644e42d4'"},
           {"sha1_file", {"long"}, "'34aa973cd4c4daa4f61eeb2bdbad27316534016f'"},
           {"md5_file", {"missing"}, "''"},
           {"md5_file", {"/etc/passwd"}, "''"},
           {"base64_encode", {"Zo€"}, "'Wm/igqw='"},
           {"base64_decode", {"Wm/igqw="}, "'Zo€'"},
           {"base64_decode", {""}, "''"}});
}

TEST_F(Machine, TheLanguageIsTheUsers) {
    const char* cases[][3] = {
        {"cs_CZ.UTF-8", "'cs'", "'CZ'"}, {"nb_NO@x", "'no'", "'NO'"}, {"sr_RS.UTF-8", "'hr'", "'RS'"},
        {"ckb_IQ", "'ku'", "'IQ'"},      {"eo", "'--'", "''"},        {"C", "'--'", "''"}};
    for (const auto& [locale, language, region] : cases) {
        const ScopedVariable variable("LC_ALL", locale);
        Check({{"os_get_language", {}, language}, {"os_get_region", {}, region}});
    }
}

TEST_F(Machine, AnAddressReachesTheOpenerAsOneWord) {
    const std::filesystem::path opener = folder.path / "xdg-open", heard = folder.path / "heard";
    std::ofstream(opener) << "#!/bin/sh\necho \"$# $1\" > " << heard << ".new; /bin/mv " << heard << ".new "
                          << heard << "\n";
    std::filesystem::permissions(opener, std::filesystem::perms::owner_all);
    std::ofstream(folder.path / "my #1.html") << "page";
    const ScopedVariable path("PATH", folder.path);
    const std::pair<const char*, std::string> opened[] = {
        {"http:\\\\\\host//a b;$(id)", "1 http://host/a b;$(id)"},
        {"my #1.html", "1 file://" + folder.path.string() + "/my%20%231.html"}};
    for (const auto& [address, expected] : opened) {
        Check({{"url_open_ext", {address, "_blank"}, "0"}});
        for (int tries = 0; tries < 6000 && !std::filesystem::exists(heard); ++tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        std::string line;
        std::getline(std::ifstream(heard), line);
        EXPECT_EQ(line, expected);
        std::filesystem::remove(heard);
    }
    Check({{"url_open", {"--manual:x"}, "1"},
           {"url_open", {"http://a\nb"}, "1"},
           {"url_open", {"FiLe:\\etc/passwd"}, "error: file URI protocol not support."},
           {"url_open", {"/tmp/a:b"}, "error: file URI protocol not support."},
           {"url_open", {5}, "error: Illegal argument type"},
           {"url_open",
            {"/etc/passwd"},
            "error: Protocol missing from URL. Should start with http, https, mailto etc or reference a "
            "saved or "
            "included file."}});
}

TEST_F(Machine, WhatOnlyOtherPlatformsHaveSaysNo) {
    testing::internal::CaptureStdout();
    Check({{"achievement_login", {}, "0"},
           {"switch_controller_get_default joycon_assignment", {}, "-1"},
           {"qdc_pause_movie_recording", {}, "-1"},
           {"uwp_suspend", {}, "-1"},
           {"uwp_appbar_enable", {1}, "0"},
           {"win8_share_url", {}, "0"},
           {"cloud_file_save", {"missing", ""}, "0"},
           {"analytics_event_ext", {"name", "key", 1, "odd"}, "undefined"},
           {"analytics_event_ext",
            {"name", 1, "key"},
            "error: malformed analytics parameter must be string, number pair"}});
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Windows UWP functionality not supported\nWindows8 functionality not supported\n"
              "ERROR!!! :: Failed to open file: missing\n");
}

} // namespace
