// Saves and loads of buffers that answer with an event, in whole games and across their ends.
#include <functional>

#include <gmock/gmock.h>

#include "data/buffers/buffer_table.h"
#include "files/game_folders.h"
#include "files/game_places.h"
#include "support/fake_dialogs.h"
#include "support/function_cases.h"
#include "support/own_folder.h"
#include "support/shown_game.h"

namespace {

class QueuedSaves : public GamePlaces {
  protected:
    // Notes the status of each event.
    static packer::GameBuilder Listener(const std::string& afterwards = "") {
        packer::GameBuilder game{.name = "Saga"};
        const std::string status =
            "push.s \"status\"\nconv.s.v\npush.v self.async_load\ncall.i ds_map_find_value 2\n"
            "pop.v.v global.status\n";
        game.objects = {{.name = "obj_listener",
                         .events = {{"Other 72", status + NoteValue("global.status") + afterwards}}}};
        game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj_listener"}}}}}};
        return game;
    }
    static int NewBuffer(const std::string& bytes) {
        const int index = Buffer_Create(0, buffer_grow, 1);
        Buffer_Get(index)->WriteBlock(bytes.data(), 1, std::ssize(bytes));
        return index;
    }
    static std::string Bytes(int index) {
        return {Buffer_Get(index)->data, Buffer_Get(index)->data + Buffer_Get(index)->size};
    }

  private:
    const ScopedVariable dataFiles{"TMPDIR", root + "/game"}; // loads look beside them
};

TEST_F(QueuedSaves, AGroupHasOneEventAndIsThereAfterANewStart) {
    {
        PlayedGame game(Listener());
        NewBuffer("hero");
        Check({{"buffer_async_group_begin", {"slot"}, "undefined"},
               {"buffer_save_async", {0, "a", 0, 99}, "-1"},
               {"buffer_save_async", {0, "b", -1, 3}, "-1"},
               {"buffer_delete", {0}, "undefined"}});
        EXPECT_GE(Call("buffer_async_group_end").real, 0);
        EXPECT_EQ(game.FrameNotes(2), "1");
        EXPECT_EQ(Get("home/Saga/slot/a"), "hero");
    }
    Put("home/Saga/b", "not of the group");
    Put("home/Saga/c", "bare");
    PlayedGame game(Listener());
    Call("buffer_async_group_begin", {"slot"});
    for (const char* name : {"a", "b", "c"})
        Call("buffer_load_async", {NewBuffer("."), name, 1, -1});
    Call("buffer_async_group_end");
    Check({{"buffer_delete", {0}, "error: Cannot delete buffer, it's in use by 1 others"}});
    EXPECT_EQ(game.FrameNotes(2), "1");
    EXPECT_EQ(Bytes(0) + Bytes(1) + Bytes(2), ".hero.he.bare");
    Call("buffer_delete", {0});
}

TEST_F(QueuedSaves, AFailureHasStatusZeroAndKeepsTheOldFile) {
    Put("home/Saga/default/locked", "old");
    std::filesystem::permissions(root + "/home/Saga/default/locked", std::filesystem::perms::owner_read);
    PlayedGame game(Listener());
    NewBuffer("new");
    Call("buffer_load_async", {0, "missing", 0, -1});
    Call("buffer_save_async", {0, "locked", 0, 3});
    Call("buffer_save_async", {0, "../../outside", 0, 3});
    Call("buffer_save_async", {0, "free", 0, 3});
    EXPECT_EQ(game.FrameNotes(), "1 0 0 0"); // the newest comes first
    EXPECT_EQ(Get("home/Saga/default/locked"), "old");
}

TEST_F(QueuedSaves, TheLastSaveCountsEvenWhenTheGameEndsFirst) {
    {
        PlayedGame game(Listener());
        Call("buffer_save_async", {NewBuffer("1"), "EARLY", 0, 1});
        Call("buffer_save_async", {NewBuffer("2"), "early", 0, 1});
        EXPECT_EQ(game.FrameNotes(), "1 1");
        Call("buffer_save_async", {0, "late", 0, 1});
        Call("buffer_save_async", {1, "late", 0, 1});
        Call("buffer_async_group_begin", {"unfinished"});
        Call("buffer_save_async", {0, "file", 0, 1});
    }
    EXPECT_EQ(Get("home/Saga/default/early"), "2");
    EXPECT_EQ(Get("home/Saga/default/late"), "2");
    PlayedGame game(Listener());
    Check({{"buffer_async_group_end", {}, "error: no matching buffer_group_begin"}});
    EXPECT_EQ(game.FrameNotes(), "");
    EXPECT_EQ(Get("home/Saga/unfinished/file"), "(none)");
}

TEST_F(QueuedSaves, ALoadFindsWhatWasSavedBeforeItAndNothingLater) {
    Put("home/Saga/default/level", "one");
    PlayedGame game(Listener());
    const int before = NewBuffer("."), between = NewBuffer("."), saved = NewBuffer("two");
    Call("buffer_load_async", {before, "level", 0, -1});
    Call("buffer_save_async", {saved, "level", 0, 3});
    Call("buffer_load_async", {between, "LEVEL", 0, -1});
    Call("buffer_save_async", {saved, "level", 1, 2});
    EXPECT_EQ(game.FrameNotes(), "1 1 1 1");
    EXPECT_EQ(Bytes(before) + " " + Bytes(between) + " " + Get("home/Saga/default/level"), "one two wo");
}

TEST_F(QueuedSaves, AreWrittenBeforeTheGameWaitsForThePlayer) {
    struct Player : HostFakeDialogs {
        explicit Player(std::function<std::string()> look) : look(look) {}
        int ShowMessage(const HostMessage& message) override {
            found = look();
            return HostFakeDialogs::ShowMessage(message);
        }
        std::function<std::string()> look;
        std::string found;
    } player([this] { return Get("home/Saga/default/game"); });
    PlayedGame game(Listener());
    Call("buffer_save_async", {NewBuffer("won"), "game", 0, 3});
    Call("show_message", {"Saved!"});
    EXPECT_EQ(player.found, "won");
    EXPECT_EQ(game.FrameNotes(), "1");
}

TEST_F(QueuedSaves, AGameThatTriesAgainForeverStillHasFrames) {
    PlayedGame game(Listener(CallCode("buffer_load_async", {"0", "\"missing\"", "0", "1"})));
    Call("buffer_load_async", {NewBuffer("."), "missing", 0, 1});
    for (int frame = 0; frame < 2; ++frame)
        EXPECT_THAT(game.FrameNotes(), testing::StartsWith("0 0 0")) << "several tries fit into one frame";
}

TEST_F(QueuedSaves, MisuseIsRefused) {
    PlayedGame game(Listener());
    const std::string badName = "error: Group name should not contain whitespace or slash characters.";
    const std::string ownFile = Run_GameFilePath;
    NewBuffer("a");
    Check({{"buffer_async_group_begin", {"a b"}, badName},
           {"buffer_async_group_begin", {".."}, badName},
           {"buffer_async_group_begin", {"slot"}, "undefined"},
           {"buffer_async_group_begin", {"slot"}, "error: only one buffer group at a time"},
           {"buffer_async_group_end", {}, "error: no content in group to save"},
           {"buffer_async_group_option", {"subtitle", "a"}, "1"},
           {"buffer_async_group_option", {"accountindex", 1}, "0"},
           {"buffer_load_async", {9, "a", 0, 1}, "error: Illegal Buffer Index 9"},
           {"buffer_load_async", {0, ownFile.c_str(), 0, 1}, "-1"},
           {"buffer_save_async", {0, "a", 0, 1}, "error: mixing async save and loads in the same group"},
           {"buffer_load_async", {0, "a", 0, 1}, "-1"},
           {"buffer_async_group_end",
            {},
            "error: Do not mix buffer loads from bundle and savedata in one group."},
           {"buffer_delete", {0}, "undefined"},
           {"parameter_count", {}, "3"},
           {"parameter_string", {1}, "'-game'"},
           {"parameter_string", {3}, "''"}});
    EXPECT_EQ(game.FrameNotes(), "");
}

} // namespace
