// What is saved is there tomorrow, complete or in its old form.
#include "files/load_save.h"

#include <csignal>
#include <sys/resource.h>
#include <thread>

#include "files/builtin_tables.h"
#include "files/game_places.h"
#include "host/os/files.h"
#include "host/os/process.h"

namespace fs = std::filesystem;

namespace {

class SavedFiles : public GamePlaces {
  protected:
    static std::string Text(const std::optional<std::vector<uint8_t>>& bytes) {
        return bytes ? std::string(bytes->begin(), bytes->end()) : "(none)";
    }
    static bool Save(const char* name, const std::string& content) {
        return LoadSave_WriteFile(name, content.data(), content.size());
    }
    std::vector<std::string> SaveArea() const {
        std::vector<std::string> names;
        for (const auto& entry : fs::recursive_directory_iterator(root + "/home/Saga"))
            names.push_back(entry.path().lexically_relative(root + "/home/Saga").string());
        return names;
    }
};

// A disk with no room for files above a size.
class FullDisk {
  public:
    explicit FullDisk(rlim_t bytes) : signalBefore(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &before);
        const rlimit limit = {bytes, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &before);
        std::signal(SIGXFSZ, signalBefore);
    }

  private:
    rlimit before;
    void (*signalBefore)(int);
};

} // namespace

TEST_F(SavedFiles, ComeBeforeThoseOfTheGame) {
    EXPECT_EQ(LoadSave_FindFile("LEVEL.txt"), root + "/game/LEVEL.txt");
    EXPECT_FALSE(LoadSave_SaveFileExists("level.txt"));
    ASSERT_TRUE(Save("level.txt", "won"));
    EXPECT_EQ(LoadSave_FindFile("level.txt"), root + "/home/Saga/level.txt");
    EXPECT_EQ(Text(LoadSave_ReadSaveFile("level.txt")), "won");
    EXPECT_EQ(Text(LoadSave_ReadFile("level.txt")), "game/level.txt");
    EXPECT_EQ(Text(LoadSave_ReadFile("maps\\FOREST.txt")), "game/Maps/Forest.txt");
    EXPECT_TRUE(LoadSave_DeleteFile("Level.TXT"));
    EXPECT_FALSE(LoadSave_DeleteFile("level.txt")) << "came with the game";
    EXPECT_EQ(Get("game/level.txt"), "game/level.txt");
    EXPECT_EQ(LoadSave_FindFile("nothing"), "");
    EXPECT_EQ(Text(LoadSave_ReadFile("Maps")), "(none)");
}

TEST_F(SavedFiles, KeepTheirPlaceWhenTheyAreReplaced) {
    ASSERT_TRUE(Save("new/Folder/Saved.dat", "one"));
    ASSERT_TRUE(Save("NEW/folder/saved.dat", "two")) << "the same file to a game that ignores letter case";
    EXPECT_THAT(SaveArea(), testing::UnorderedElementsAre("new", "new/Folder", "new/Folder/Saved.dat"));
    fs::create_symlink("new/Folder/Saved.dat", root + "/home/Saga/link");
    ASSERT_TRUE(Save("link", "three"));
    EXPECT_TRUE(fs::is_symlink(root + "/home/Saga/link"));
    EXPECT_EQ(Get("home/Saga/new/Folder/Saved.dat"), "three");
    EXPECT_FALSE(Save("new", "a folder is in the way"));
}

TEST_F(SavedFiles, SurviveAFullDisk) {
    const std::string old(500, 'o'), larger(1 << 20, 'n');
    ASSERT_TRUE(Save("game.sav", old));
    const ScopedValue name("game.sav"), text(larger.c_str());
    const ScopedValue file = CallBuiltin(TextFile_Builtins(), "file_text_open_append", name);
    CallBuiltin(TextFile_Builtins(), "file_text_write_string", file, text);
    bool saved = true;
    const std::string console = ConsoleOf([&] {
        const FullDisk disk(4096);
        saved = Save("game.sav", larger) || LoadSave_WriteQuickly("game.sav", larger.data(), larger.size());
        CallBuiltin(TextFile_Builtins(), "file_text_close", file);
    });
    EXPECT_FALSE(saved);
    const std::string complaint =
        "Error! '" + root + "/home/Saga/game.sav' cannot be saved: File too large\n";
    EXPECT_EQ(console, complaint + complaint + complaint);
    EXPECT_EQ(Get("home/Saga/game.sav"), old);
    EXPECT_THAT(SaveArea(), testing::ElementsAre("game.sav"));
}

TEST_F(SavedFiles, ArriveWhileAnotherProgramTidiesTheFolder) {
    ASSERT_TRUE(Save("game.sav", "0"));
    const std::jthread other([folder = root + "/home/Saga"](const std::stop_token& end) {
        while (!end.stop_requested())
            for (const auto& entry : fs::directory_iterator(folder)) {
                HostFile file;
                if (entry.path().filename() != "game.sav" && file.Open(entry.path().string(), "rb") &&
                    file.TryLock())
                    fs::remove(entry.path());
            }
    });
    int saved = 0;
    for (int times = 0; times < 500; ++times)
        saved += LoadSave_WriteQuickly("game.sav", "1", 1);
    EXPECT_EQ(saved, 500);
}

TEST_F(SavedFiles, LeaveNoTraceOfASaveThatWasKilled) {
    const std::string killed = ".saving-" + Host_NewUuid(), underWay = ".saving-" + Host_NewUuid();
    for (const std::string& name : {killed, underWay, std::string(".saving-of-the-game")})
        Put("home/Saga/" + name, "half");
    HostFile ofAnotherProgram;
    ASSERT_TRUE(ofAnotherProgram.Open(root + "/home/Saga/" + underWay, "rb") && ofAnotherProgram.TryLock());

    const ScopedValue found =
        CallBuiltin(FileSearch_Builtins(), "file_find_first", ScopedValue(".s*"), Real(0));
    EXPECT_STREQ(RValue_GetText(found), ".saving-of-the-game");
    EXPECT_STREQ(RValue_GetText(CallBuiltin(FileSearch_Builtins(), "file_find_next")), "");
    ASSERT_TRUE(Save("game.sav", "whole"));
    EXPECT_THAT(SaveArea(), testing::UnorderedElementsAre("game.sav", underWay, ".saving-of-the-game"));
}
