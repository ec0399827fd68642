// Where names of game code lead, and that nothing else is ever touched, whatever a game tries.
#include "files/sandbox.h"

#include "files/builtin_tables.h"
#include "files/game_places.h"
#include "files/load_save.h"

namespace fs = std::filesystem;

namespace {

class Sandbox : public GamePlaces {
  protected:
    // Within the root; empty when refused.
    std::string ToRead(const std::string& name) const {
        return WithoutRoot(LoadSave_ResolveReadPath(name.c_str()));
    }
    std::string ToWrite(const std::string& name) const {
        return WithoutRoot(LoadSave_ResolveSavePath(name.c_str()));
    }
    std::string Refusal(const std::string& path) const {
        return "Error! not allowing file operation with filename '" + root + path + "'.\n";
    }

    // Names that lead out of both places, by every way that there is.
    std::vector<std::string> HostileNames() const {
        Put("home/Saga/mine.txt", "mine");
        for (const auto& [inside, up] :
             {std::pair<std::string, std::string>("game", "../"), {"home/Saga", "../../"}}) {
            fs::create_directory_symlink(root + "/outside", root + "/" + inside + "/Folder");
            fs::create_symlink(up + "outside/secret.txt", root + "/" + inside + "/link");
            fs::create_symlink(root + "/outside/new.txt", root + "/" + inside + "/nowhere");
            fs::create_symlink("circle", root + "/" + inside + "/circle");
        }
        std::string deep = "a";
        while (deep.size() < 5000)
            deep += "/a";
        return {"../game2/secret.txt",
                "..\\game2\\secret.txt",
                "Maps/../../outside/secret.txt",
                "Maps\\..\\../outside\\secret.txt",
                "../Saga2/secret.txt",
                "../../outside/secret.txt",
                "../start/secret.txt",
                root + "/outside/secret.txt",
                root + "\\outside\\secret.txt",
                "//" + root + "/outside/secret.txt",
                root + "/game2/secret.txt",
                root + "/home/Saga2/secret.txt",
                root + "/home/Saga/../Saga2/secret.txt",
                root + "/GAME2/secret.txt",
                root + "/HOME/Saga/../../outside/secret.txt",
                root + "/start/secret.txt",
                "/proc/self/cwd/secret.txt",
                "Folder/secret.txt",
                "folder/SECRET.txt",
                "Folder",
                "link",
                "LINK",
                "nowhere",
                "circle",
                root + "/home/Saga/Folder/secret.txt",
                deep,
                std::string(5000, 'x'),
                "../" + std::string(5000, 'x')};
    }

    // What a name gives access to, of all that game code can do with one.
    std::vector<std::string> LeaksOf(const std::string& name) const {
        std::vector<std::string> leaks;
        const auto expect = [&leaks](bool safe, const char* leak) {
            if (!safe) leaks.push_back(leak);
        };
        const auto refuses = [&expect](double refusal, BuiltinTable table, const char* function,
                                       const auto&... arguments) {
            expect(CallBuiltin(table, function, arguments...).real == refusal, function);
        };
        expect(ToRead(name).empty() && ToWrite(name).empty(), "resolvers");
        expect(!LoadSave_ReadFile(name.c_str()) && !LoadSave_ReadSaveFile(name.c_str()), "reading");
        expect(!LoadSave_WriteFile(name.c_str(), "written", 7), "writing");

        const ScopedValue given(name.c_str()), mine("mine.txt"), everything = Real(0x37);
        refuses(-1, TextFile_Builtins(), "file_text_open_read", given);
        refuses(-1, TextFile_Builtins(), "file_text_open_write", given);
        refuses(-1, TextFile_Builtins(), "file_text_open_append", given);
        refuses(-1, BinaryFile_Builtins(), "file_bin_open", given, Real(2));
        refuses(0, File_Builtins(), "file_exists", given);
        refuses(0, File_Builtins(), "file_attributes", given, everything);
        refuses(-1, File_Builtins(), "file_copy", given, mine);
        refuses(-1, File_Builtins(), "file_copy", mine, given);
        refuses(0, File_Builtins(), "file_rename", mine, given);
        refuses(0, File_Builtins(), "file_delete", given);
        refuses(0, File_Builtins(), "directory_exists", given);
        refuses(0, File_Builtins(), "directory_create", given);
        CallBuiltin(File_Builtins(), "directory_destroy", given);
        CallBuiltin(Ini_Builtins(), "ini_open", given);
        CallBuiltin(Ini_Builtins(), "ini_write_string", mine, mine, mine);
        CallBuiltin(Ini_Builtins(), "ini_close");
        for (const std::string& mask : {name, name + "/*", fs::path(name).replace_filename("*").string()}) {
            ScopedValue found =
                CallBuiltin(FileSearch_Builtins(), "file_find_first", ScopedValue(mask.c_str()), everything);
            for (; *RValue_GetText(found); found = CallBuiltin(FileSearch_Builtins(), "file_find_next"))
                expect(RValue_GetText(found) != std::string("secret.txt"), "file_find_first");
        }
        return leaks;
    }

  private:
    std::string WithoutRoot(const std::string& path) const {
        return path.starts_with(root + "/") ? path.substr(root.size() + 1) : path;
    }
};

} // namespace

TEST_F(Sandbox, ReadsFromTheGameAndWritesToTheSaveArea) {
    struct {
        std::string name, read, write;
    } const cases[] = {
        {"level.txt", "game/level.txt", "home/Saga/level.txt"},
        {"./Maps\\x//../Forest.txt", "game/Maps/Forest.txt", "home/Saga/Maps/Forest.txt"},
        {".", "game/", "home/Saga/"},
        {"", "", ""},
        {root + "/game/level.txt", "game/level.txt", "home/Saga/level.txt"},
        {root + "/home/Saga/deep/x", "", "home/Saga/deep/x"},
        {root + "/HOME/Saga/x", "", ""},
        {"../game2/secret.txt", "", ""},
    };
    for (const std::string folder : {"/start", "/game", "/game/Maps", "/home", ""}) {
        fs::current_path(root + folder);
        for (const auto& [name, read, write] : cases) {
            EXPECT_EQ(ToRead(name), read) << name << " from " << folder;
            EXPECT_EQ(ToWrite(name), write) << name << " from " << folder;
        }
    }
    EXPECT_EQ(LoadSave_ResolveReadPath(nullptr) + LoadSave_ResolveSavePath(nullptr), "");
    EXPECT_EQ(ConsoleOf([&] { ToRead("../x"), ToWrite("x"), LoadSave_SaveFileExists("../x"); }), "");
    EXPECT_EQ(ConsoleOf([&] { ToWrite("../x"); }), Refusal("/x"));
}

TEST_F(Sandbox, HoldsAgainstHostileNames) {
    const std::vector<std::string> names = HostileNames();
    const auto before = Outside();
    std::vector<std::string> leaks;
    ConsoleOf([&] {
        for (const std::string& name : names)
            for (const std::string& leak : LeaksOf(name))
                leaks.push_back(leak + ": " + name.substr(0, 100));
    });
    EXPECT_THAT(leaks, testing::IsEmpty());
    EXPECT_EQ(Outside(), before);
    EXPECT_EQ(Get("home/Saga/mine.txt"), "mine");
}

TEST_F(Sandbox, DestroysFoldersWithoutFollowingLinks) {
    HostileNames();
    const auto before = Outside();
    Put("home/Saga/deep/er/x", "x");
    fs::create_directory_symlink(root + "/game", root + "/home/Saga/deep/link");
    fs::create_directory_symlink("deep", root + "/home/Saga/other");
    const auto destroy = [](const char* name) {
        CallBuiltin(File_Builtins(), "directory_destroy", ScopedValue(name));
    };
    destroy("other/"); // the link itself
    EXPECT_EQ(Get("home/Saga/deep/er/x"), "x");
    destroy("deep");
    EXPECT_FALSE(fs::exists(root + "/home/Saga/deep"));
    destroy(".");
    EXPECT_FALSE(fs::exists(root + "/home/Saga"));
    EXPECT_EQ(Outside(), before);
}

TEST_F(Sandbox, LeavesAloneWhoeverDiffersInLetterCase) {
    Put("home/SAGA/secret.txt", "of another program");
    EXPECT_FALSE(LoadSave_SaveFileExists("secret.txt"));
    CallBuiltin(File_Builtins(), "directory_destroy", ScopedValue("."));
    EXPECT_TRUE(LoadSave_WriteFile("secret.txt", "mine", 4));
    EXPECT_EQ(Get("home/SAGA/secret.txt") + Get("home/Saga/secret.txt"), "of another programmine");
}

TEST_F(Sandbox, OpensPlacesThatWereGranted) {
    const std::string chosen = root + "/outside/Report.txt", shared = root + "/outside/shared";
    EXPECT_EQ(ToWrite(chosen), "");
    PathList_Add(WriteGrants, chosen, false);
    PathList_Add(ReadGrants, shared + "\\", true);
    fs::create_directory_symlink(root + "/start", root + "/outside/link");
    PathList_Add(ReadGrants, root + "/outside/link", true);

    EXPECT_EQ(ConsoleOf([&] { EXPECT_EQ(ToWrite(chosen), "outside/Report.txt"); }), "");
    EXPECT_EQ(ToWrite(root + "/outside/REPORT.TXT"), "outside/Report.txt") << "a neighbour in other letters";
    for (const char* neighbour :
         {"/outside/secret.txt", "/outside/Report.txt2", "/outside/Report", "/outside"})
        EXPECT_EQ(ToWrite(root + neighbour), "");
    EXPECT_EQ(ToRead(chosen), "") << "for writing only";
    EXPECT_EQ(ToRead(shared + "/a/b"), "outside/shared/a/b");
    EXPECT_EQ(ToRead(shared + "2"), "");
    EXPECT_EQ(ToRead(shared + "/../secret.txt"), "");
    EXPECT_EQ(ToRead(root + "/outside/link/secret.txt"), "outside/link/secret.txt");
    EXPECT_TRUE(PathList_HasDirectoryPrefix(ReadGrants, shared + "/a"));
    EXPECT_FALSE(PathList_HasDirectoryPrefix(WriteGrants, chosen));

    PathList_Add(WriteGrants, root + "/game/level.txt", false);
    EXPECT_EQ(ConsoleOf([&] { ToWrite(root + "/game/level.txt"); }),
              "Warning! Save location - redirected to: '" + root + "/home/Saga/level.txt'\n");
}

TEST_F(Sandbox, CanBeSwitchedOff) {
    HostileNames();
    SandboxSwitchedOff = true;
    EXPECT_EQ(ToRead(root + "/outside/secret.txt"), "outside/secret.txt");
    EXPECT_EQ(ToWrite("../game2/new.txt"), "game2/new.txt");
    EXPECT_EQ(ToRead("link"), "game/link");
    EXPECT_EQ(ToWrite("level.txt"), "home/Saga/level.txt");
}

TEST_F(Sandbox, LeavesAGameWithoutANameNowhereToWrite) {
    Header.projectName.clear();
    EXPECT_EQ(ToWrite("x"), "");
    EXPECT_EQ(ToWrite(root + "/outside/x"), "");
    EXPECT_EQ(ToRead("level.txt"), "game/level.txt");
    Run_GameFilePath.clear();
    EXPECT_EQ(ToRead("secret.txt"), "");
}
