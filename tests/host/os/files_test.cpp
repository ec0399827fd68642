// Files and folders, with the names and neighbours that a game meets on other people's machines.
#include <gtest/gtest.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>

#include "host/os/files.h"
#include "host/os/folders.h"

namespace fs = std::filesystem;

namespace {

// Every test works in an empty folder of its own.
class Files : public testing::Test {
  protected:
    void SetUp() override {
        char place[] = "/tmp/host-files-XXXXXX";
        folder = mkdtemp(place);
        before = fs::current_path();
        fs::current_path(folder);
    }
    void TearDown() override {
        fs::current_path(before);
        fs::remove_all(folder);
    }

    static void Put(const std::string& path, const std::string& content) { std::ofstream(path) << content; }
    static std::string Get(const std::string& path) {
        std::ifstream file(path);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Through the host layer, which looks for other letter cases.
    static std::string Read(const std::string& path) {
        HostFile file;
        char content[64] = {};
        size_t done = 0;
        if (!file.Open(path, "rb") || !file.Read(content, sizeof content, done)) return "(unreadable)";
        return {content, done};
    }

    std::string folder;
    fs::path before;
};

std::string Names(std::string_view folder, std::string_view mask) {
    std::vector<HostFolderEntry> entries;
    if (!Host_ListFolder(folder, mask, entries)) return "(unreadable)";
    std::string names;
    for (const HostFolderEntry& entry : entries)
        names += (names.empty() ? "" : " ") + entry.name + (entry.info.folder ? "/" : "");
    return names;
}

} // namespace

TEST_F(Files, FullPathsAreFoldedWithoutLookingAtTheDisk) {
    const struct {
        std::string name, path;
    } cases[] = {
        {".", folder},
        {"a.txt", folder + "/a.txt"},
        {"no\\such\\..\\file", folder + "/no/file"},
        {"a//b/./", folder + "/a/b/"},
        {"../" + fs::path(folder).filename().string() + "2", folder + "2"},
        {"/../../etc/./passwd", "/etc/passwd"},
        {"/..", "/"},
        {"", ""},
        {std::string("a\0b", 3), ""},
    };
    for (const auto& [name, path] : cases)
        EXPECT_EQ(Host_FullPath(name), path) << name;

    fs::create_directory("gone");
    fs::current_path("gone");
    fs::remove(folder + "/gone");
    EXPECT_EQ(Host_FullPath("etc/passwd"), "")
        << "without a current folder the name must not start at the root";
}

TEST_F(Files, FailuresShowWhereTheyHappen) {
    fs::create_directory("folder");
    mkfifo("pipe", 0600);
    Put("file", "x");
    const struct {
        std::string name;
        const char* mode;
        int error;
    } cases[] = {
        {"folder", "rb", EISDIR}, {"folder", "wb", EISDIR},
        {"none", "rb", ENOENT},   {"none/new", "wb", ENOENT},
        {"", "rb", ENOENT},       {std::string("file\0.txt", 9), "rb", ENOENT},
        {"file/", "rb", ENOTDIR}, {"file", "xb", EINVAL},
        {"pipe", "wb", ENXIO}, // nobody reads it: no waiting
    };
    for (const auto& [name, mode, error] : cases) {
        HostFile file;
        EXPECT_EQ(file.Open(name, mode).error, error) << name << " " << mode;
    }
    EXPECT_EQ(Read("pipe"), "");

    HostFile full; // small writes wait in memory, and the disk refuses them later
    ASSERT_TRUE(full.Open("/dev/full", "wb"));
    EXPECT_TRUE(full.Write("x", 1));
    EXPECT_EQ(full.Flush().error, ENOSPC);
    EXPECT_TRUE(full.Write("x", 1));
    EXPECT_EQ(full.Close().error, ENOSPC);
    EXPECT_EQ(full.Close().error, EBADF);
    EXPECT_EQ(full.Open("/dev/full", "wb").error, 0);
    EXPECT_FALSE(full.Write(std::string(100'000, 'x').data(), 100'000));

    HostFile reading;
    ASSERT_TRUE(reading.Open("file", "rb"));
    EXPECT_FALSE(reading.Seek(-1));
    EXPECT_FALSE(reading.Write("y", 1) && reading.Close());
    EXPECT_EQ(Get("file"), "x");
}

TEST_F(Files, ReadingAndWritingTakeTurnsInOneFile) {
    Put("file", "abcdef");
    HostFile file;
    ASSERT_TRUE(file.Open("file", "r+b"));
    char content[8] = {};
    size_t done = 0;
    EXPECT_TRUE(file.Read(content, 2, done));
    EXPECT_TRUE(file.Write("X", 1));
    EXPECT_TRUE(file.Read(content, sizeof content, done));
    EXPECT_EQ(std::string(content, done), "def");
    EXPECT_EQ(file.Position(), 6);
    EXPECT_TRUE(file.Seek(-1, SEEK_END));
    EXPECT_TRUE(file.Write("Y", 1));
    EXPECT_TRUE(file.Close());
    EXPECT_EQ(Get("file"), "abXdeY");
}

TEST_F(Files, WhatExistsIsFoundInAnyLetterCaseAndWhatIsNewIsNamedAsGiven) {
    fs::create_directories("Data/Stufen");
    Put("Data/Stufen/Größe.TXT", "one");
    EXPECT_EQ(Read("data\\stufen\\GRÖSSE.txt"), "(unreadable)");
    EXPECT_EQ(Read("data\\stufen\\GRÖßE.txt"), "one");
    EXPECT_EQ(Host_ExistingPath("DATA/STUFEN/größe.txt"), "Data/Stufen/Größe.TXT");
    EXPECT_TRUE(Host_GetFileInfo(folder + "/data/stufen").folder);

    // A new file beside it, in the folder that is there: the game takes it for the folder it named.
    HostFile file;
    ASSERT_TRUE(file.Open("DATA/stufen/größe.txt", "wb"));
    EXPECT_TRUE(file.Write("two", 3));
    EXPECT_TRUE(file.Close());
    EXPECT_TRUE(Host_MakeFolder("data/Neu/"));
    EXPECT_EQ(Names("data", "*"), "Neu/ Stufen/");
    EXPECT_EQ(Names("data/stufen", "*"), "Größe.TXT größe.txt");

    // Now that there are two, each has its own name.
    EXPECT_EQ(Read("Data/Stufen/größe.txt"), "two");
    EXPECT_EQ(Read("Data/Stufen/Größe.TXT"), "one");
    EXPECT_TRUE(Host_DeleteFile("Data/Stufen/größe.txt"));
    EXPECT_TRUE(Host_DeleteFile("Data/Stufen/größe.txt"));
    EXPECT_FALSE(Host_DeleteFile("Data/Stufen/größe.txt"));
    EXPECT_FALSE(Host_DeleteFile("data/neu"));
    EXPECT_TRUE(Host_RemoveFolder("data/neu"));
    EXPECT_FALSE(Host_RemoveFolder("data"));
}

// Its names are read once, and other programs go on changing it.
TEST_F(Files, ALargeFolderIsKnownAsItIsNow) {
    constexpr int MANY = 300;
    fs::create_directory("Large");
    const auto fill = [] {
        for (int i = 0; i < MANY; ++i)
            Put("Large/File" + std::to_string(i), "");
    };
    const auto find = [](const char* name) {
        const std::string path = Host_ExistingPath(name);
        return fs::exists(path) ? path : "";
    };
    fill();
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(find("large/new"), "");
        Put("Large/New", "1");
        EXPECT_EQ(find("large/new"), "Large/New");
        EXPECT_EQ(find("large/file299"), "Large/File299");
        fs::rename("Large/New", "Large/NEWER");
        EXPECT_EQ(find("large/new"), "");
        EXPECT_EQ(find("large/newer"), "Large/NEWER");
        Put("Other", "2");
        renameat2(AT_FDCWD, "Other", AT_FDCWD, "Large/NEWER", RENAME_EXCHANGE);
        EXPECT_EQ(find("large/newer"), "Large/NEWER");
        EXPECT_EQ(Read("large/newer"), "2");
        Put("Large/Newer", "3");
        EXPECT_EQ(find("large/newer"), "Large/NEWER") << "always the same of several";

        // More than the system reports.
        for (int i = 0; i < 10'000; ++i)
            fs::rename(i % 2 ? "Large/b" : "Large/NEWER", i % 2 ? "Large/NEWER" : "Large/b");
        fs::remove("Large/Newer");
        fs::rename("Large/NEWER", "Large/Last");
        EXPECT_EQ(find("large/newer"), "");
        EXPECT_EQ(find("large/last"), "Large/Last");

        fs::rename("Large", "Moved");
        fs::create_directory("Large");
        EXPECT_EQ(find("large/last"), "");
        EXPECT_EQ(find("moved/last"), "Moved/Last");
        fs::remove_all("Moved");
        fill();
    }
}

TEST_F(Files, RenamingNeverOverwritesAndReplacingLeavesNoGap) {
    Put("old", "old");
    Put("new", "new");
    fs::create_directory("folder");
    EXPECT_EQ(Host_Rename("old", "new").error, EEXIST);
    EXPECT_EQ(Host_Rename("old", "folder").error, EEXIST);
    EXPECT_EQ(Get("new"), "new");
    EXPECT_TRUE(Host_Rename("OLD", "Old"));
    EXPECT_EQ(Names(".", "old"), "Old");

    EXPECT_TRUE(Host_ReplaceFile("new", "Old"));
    EXPECT_EQ(Get("Old"), "new");
    EXPECT_FALSE(fs::exists("new"));

    Put("new", "newer");
    chmod("Old", 0444);
    EXPECT_TRUE(Host_GetFileInfo("Old").readOnly);
    EXPECT_FALSE(Host_ReplaceFile("new", "Old"));
    EXPECT_FALSE(Host_ReplaceFile("new", "folder"));
    EXPECT_EQ(Get("new") + " " + Get("Old"), "newer new");
    EXPECT_TRUE(Host_SetWritable("Old"));
    EXPECT_TRUE(Host_ReplaceFile("new", "Old"));
}

TEST_F(Files, FoldersAreListedByMask) {
    for (const char* name : {"b.TXT", "a.txt", "noend", ".hidden", "ä.png", "a.b.txt", "..\\..\\evil"})
        Put(name, "");
    fs::create_directory("Folder");
    const struct {
        const char *mask, *names;
    } cases[] = {
        {"*.*", ".hidden a.b.txt a.txt b.TXT Folder/ noend ä.png"},
        {"*.txt", "a.b.txt a.txt b.TXT"},
        {"?.*", "a.b.txt a.txt b.TXT ä.png"},
        {"no*.*", "noend"},
        {"A*T", "a.b.txt a.txt"},
        {"folder", "Folder/"},
        {"", ""},
    };
    for (const auto& [mask, names] : cases)
        EXPECT_EQ(Names(folder, mask), names) << mask;
    EXPECT_EQ(Names("none", "*"), "(unreadable)");

    // Would take for ever if every "*" tried every length.
    Put("Folder/" + std::string(200, 'a'), "");
    EXPECT_EQ(Names("Folder", "*a*a*a*a*a*a*a*a*a*a*a*a*a*a*a*a*a*a*a*a*a*b"), "");
}

TEST_F(Files, LinksAreNeverFollowedOutOfATree) {
    fs::create_directories("outside/tree");
    Put("outside/precious", "x");
    chmod("outside/precious", 0444);
    fs::create_directory("inside");
    fs::create_directory_symlink("../outside", "inside/link");
    fs::create_symlink("../outside/precious", "inside/file");
    fs::create_symlink("nowhere", "inside/broken");

    EXPECT_EQ(Names("inside", "*"), "broken file link");
    EXPECT_TRUE(Host_GetFileInfo("inside/link").folder); // asked for by name, it leads on
    EXPECT_TRUE(Host_GetFileInfo("inside/link").link);
    EXPECT_FALSE(Host_GetFileInfo("inside/broken").exists);
    for (const char* name : {"inside/link", "inside/file", "inside/broken"}) {
        EXPECT_FALSE(Host_RemoveFolder(name)) << name;
        EXPECT_TRUE(Host_SetWritable(name)) << name;
        EXPECT_TRUE(Host_DeleteFile(name)) << name;
    }
    EXPECT_EQ(Names("outside", "*"), "precious tree/");
    EXPECT_TRUE(Host_GetFileInfo("outside/precious").readOnly);
}

TEST_F(Files, AttributesTellWhatStandsThere) {
    Put(".save", "12345");
    const HostFileInfo file = Host_GetFileInfo("./.save"), device = Host_GetFileInfo("/dev/null");
    EXPECT_TRUE(file.exists && file.hidden && !file.folder && !file.device && !file.readOnly);
    EXPECT_EQ(file.size, 5);
    EXPECT_TRUE(device.exists && device.device && !device.folder);
    EXPECT_FALSE(Host_GetFileInfo("").exists);
    EXPECT_FALSE(Host_GetFileInfo(".").hidden);
}

TEST_F(Files, TheDesktopsFoldersComeFromItsEnvironment) {
    setenv("XDG_DATA_HOME", (folder + "/data//").c_str(), 1);
    setenv("XDG_CONFIG_HOME", "relative", 1);
    setenv("TMPDIR", "", 1);
    const std::string home = std::getenv("HOME") ? std::getenv("HOME") : "";
    setenv("HOME", "/home/player", 1);
    EXPECT_EQ(Host_UserDataFolder(HostDataFolder::local), folder + "/data");
    EXPECT_EQ(Host_UserDataFolder(HostDataFolder::roaming), "/home/player/.config");
    EXPECT_EQ(Host_TemporaryFolder(), "/tmp");

    fs::create_directories("data/fonts/serif");
    Put("data/fonts/serif/Odd Name.TTF", "");
    Put("data/secret.ttf", "");
    EXPECT_EQ(Host_FindFont("odd name"), folder + "/data/fonts/serif/Odd Name.TTF");
    EXPECT_EQ(Host_FindFont("odd name.ttf"), folder + "/data/fonts/serif/Odd Name.TTF");
    for (const char* name : {"", "..", "serif", "../secret.ttf", "serif\\odd name.ttf", "no such font"})
        EXPECT_EQ(Host_FindFont(name), "") << name;

    for (const char* name : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "TMPDIR"})
        unsetenv(name);
    setenv("HOME", home.c_str(), 1);
}
