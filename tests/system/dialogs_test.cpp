// Dialogs, answered in the player's place.
#include "host/desktop/events.h"
#include "input/input_state.h"
#include "runner/window/main_window.h"
#include "support/async_notes.h"
#include "support/fake_dialogs.h"
#include "support/function_cases.h"
#include "support/own_folder.h"
#include "system/dialogs/dialogs.h"

namespace {

packer::GameBuilder GameThatAnswers(const std::string& code) {
    packer::GameBuilder game;
    game.objects = {{.name = "obj", .events = {{"Other 63", code}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    return game;
}

TEST(Dialogs, ModalOnesAnswerAndForgetTheKeys) {
    HostFakeDialogs dialogs;
    PlayedGame game(GameThatAnswers(Note("none")));
    game.Frames(1);
    IO_OnKeyDown('A', false);
    game.Frames(1);
    dialogs.buttons = {0, 0, 1};
    dialogs.answers = {{true, "12.5 kg"}, {false}, {true, "Ada"}, {false}};
    Check({{"window_set_caption", {"Quiz"}, "undefined"},
           {"show_message", {ArrayOf({1, 2})}, "undefined"},
           {"show_question", {"Sure?"}, "1"},
           {"show_question", {"Sure?"}, "0"},
           {"get_integer", {"Weight", 5}, "12.5"},
           {"get_integer", {"Weight", 5}, "undefined"},
           {"get_string", {"Name", ""}, "'Ada'"},
           {"get_string", {"Name", "Bob"}, "''"},
           {"show_error", {"100%s wrong", true}, "error: 100%s wrong"}});
    EXPECT_EQ(dialogs.asked[0], "Quiz: [ 1,2 ]");
    EXPECT_FALSE(IO_KeyDown('A'));

    std::string euros;
    while (euros.size() < 9000)
        euros += "€";
    EXPECT_EQ(Dialog_FitEntry("a" + euros), "a" + euros.substr(0, 8190));
}

TEST(Dialogs, WhatThePlayerDoesBehindThemIsNotMeantForTheGame) {
    HostFakeDialogs dialogs;
    PlayedGame game(GameThatAnswers(Note("none")));
    game.Frames(1);
    for (HostEventKind kind : {HostEventKind::buttonDown, HostEventKind::buttonUp})
        Runner_TakeEvent({.kind = kind, .button = 1});
    Host_SendKey('A', true); // still on its way when the answer comes
    Call("show_message", {"Saved"});
    Runner_ProcessMessages();
    game.Frames(1);
    EXPECT_FALSE(IO_ButtonReleased(1, 0) || IO_KeyDown('A'));
    Host_SendKey('A', false);
}

TEST(Dialogs, GamesWithoutLayersBeginALineWithASign) {
    HostFakeDialogs dialogs;
    packer::GameBuilder old;
    old.layers = false;
    old.rooms = {{.name = "room"}};
    const PlayedGame game(old);
    dialogs.answers = {{true, "#2"}};
    Call("show_question", {"Over!#Score: \\#1"});
    Check({{"get_string", {"Name#or number", "#1"}, "'#2'"}});
    EXPECT_EQ(dialogs.asked, (std::vector<std::string>{"Game: Over!\nScore: #1", "Game: Name\nor number"}));
}

TEST(Dialogs, AChosenFileMayBeUsedWhereverItLies) {
    const OwnFolder elsewhere;
    const std::string chosen = elsewhere.path / std::string(250, 'x'), written = chosen + ".txt";
    std::filesystem::create_directory(elsewhere.path / "game");
    const ScopedVariable gameFolder("TMPDIR", elsewhere.path / "game");
    HostFakeDialogs dialogs;
    PlayedGame game(GameThatAnswers(Note("none")));
    dialogs.answers = {{true, chosen}, {true, chosen}, {false}};
    Check({{"file_text_open_write", {written.c_str()}, "-1"},
           {"get_save_filename", {"Texts|*.txt;*.md|All|*.*", ""}, "'" + written + "'"}});
    Call("file_text_close", {Call("file_text_open_write", {written.c_str()})});
    EXPECT_TRUE(std::filesystem::exists(written));
    Check({{"get_save_filename", {"Texts|*.txt", ""}, "''"}, // the player does not agree to replace it
           {"get_open_filename_ext", {"", "", "", "Open"}, "''"}});
}

TEST(Dialogs, AsynchronousOnesAreShownOneAtATimeOldestFirst) {
    HostFakeDialogs dialogs;
    PlayedGame game(GameThatAnswers(NoteAsyncValues({"status", "result", "value", "username", "password"})));
    dialogs.answers = {{false},      {true},        {true, "7 up"}, {false},
                       {true, "Al"}, {true, "p#w"}, {true, "Bo"},   {true, ""}};
    const double first = Call("show_message_async", {"one"}).real;
    EXPECT_EQ(Call("show_question_async", {"two"}).real, first + 1);
    Call("get_integer_async", {"three", 3});
    Call("get_string_async", {"four", "4"});
    for (int login = 0; login < 3; ++login)
        Call("get_login_async", {"user", "secret"});
    EXPECT_EQ(dialogs.asked, std::vector<std::string>{"Game: one"});
    const std::pair<int, const char*> events[] = {{1, "1 undefined undefined undefined undefined"},
                                                  {1, "1 1 1 undefined undefined"},
                                                  {1, "1 7 up 7 undefined undefined"},
                                                  {1, "0  0 undefined undefined"},
                                                  {2, "3 undefined undefined Al p#w"},
                                                  {2, "3 undefined undefined Bo secret"},
                                                  {1, "0 undefined undefined  "}};
    for (const auto& [frames, notes] : events)
        EXPECT_EQ(game.FrameNotes(frames), notes);
}

TEST(Dialogs, AGameThatKeepsAskingWhereNobodyAnswersGoesOn) {
    PlayedGame game(
        GameThatAnswers(Note("again") + "push.s \"?\"\nconv.s.v\ncall.i show_question_async 1\npopz.v"));
    Call("show_question_async", {"?"});
    EXPECT_EQ(game.FrameNotes(2), "again again");
}

} // namespace
