// Names, whole files and folders, searches and tables.
#include "files/builtin_tables.h"
#include "files/disk_paths.h"
#include "files/formats/csv.h"
#include "files/game_places.h"

namespace fs = std::filesystem;

namespace {

class FileNames : public GamePlaces {
  protected:
    static std::string Name(const char* function, const std::string& path) {
        return RValue_GetText(CallBuiltin(FileName_Builtins(), function, ScopedValue(path.c_str())));
    }
    template<class... Arguments> static double File(const char* function, const Arguments&... arguments) {
        return CallBuiltin(File_Builtins(), function, ScopedValue(arguments)...).real;
    }
    static std::vector<std::string> Find(const char* mask, double attributes) {
        std::vector<std::string> names;
        ScopedValue found =
            CallBuiltin(FileSearch_Builtins(), "file_find_first", ScopedValue(mask), Real(attributes));
        for (; *RValue_GetText(found); found = CallBuiltin(FileSearch_Builtins(), "file_find_next"))
            names.push_back(RValue_GetText(found));
        return names;
    }
};

} // namespace

TEST_F(FileNames, FallIntoParts) {
    Put("home/Saga/saved", "");
    const struct {
        std::string path, name, folder, folderWithSeparator, extension, drive;
    } cases[] = {
        {"C:\\games/saga\\level.tar.gz", "level.tar.gz", "C:\\games/saga", "C:\\games/saga\\", ".gz", "C:"},
        {"a.b\\c", "c", "a.b", "a.b\\", "", ""},
        {"/x", "x", "", "/", "", ""},
        {"nowhere", "nowhere", "", "", "", ""},
        {"level.txt", "level.txt", root + "/game", root + "/game/", ".txt", ""},
        {"saved", "saved", root + "/home/Saga", root + "/home/Saga/", "", ""},
        {"", "", "", "", "", ""},
    };
    for (const auto& [path, name, folder, folderWithSeparator, extension, drive] : cases) {
        EXPECT_EQ(Name("filename_name", path), name);
        EXPECT_EQ(Name("filename_dir", path), folder) << path;
        EXPECT_EQ(Name("filename_path", path), folderWithSeparator) << path;
        EXPECT_EQ(Name("filename_ext", path), extension);
        EXPECT_EQ(Name("filename_drive", path), drive);
    }
    const auto change = [](const char* path, const char* extension) {
        return std::string(RValue_GetText(CallBuiltin(FileName_Builtins(), "filename_change_ext",
                                                      ScopedValue(path), ScopedValue(extension))));
    };
    EXPECT_EQ(change("a.b\\c", ".txt") + change("data", "txt") + change("data", "") + change("d.x", ""),
              "a.b\\c.txtdata.txtdatad");
    EXPECT_EQ(ErrorOf(FileName_Builtins(), "filename_path"), "null string passed to "); // no function runs
    EXPECT_EQ(Name("environment_get_variable", "XDG_DATA_HOME"), root + "/home");
}

TEST_F(FileNames, StandForFilesAndFolders) {
    EXPECT_TRUE(File("file_exists", "LEVEL.TXT"));
    EXPECT_EQ(File("file_copy", "level.txt", "new/copy.txt"), 0);
    EXPECT_EQ(Get("home/Saga/new/copy.txt"), "game/level.txt");
    EXPECT_TRUE(File("directory_exists", "new") && File("directory_exists", "maps"));
    EXPECT_FALSE(File("directory_exists", "level.txt") || File("file_exists", "new"));
    EXPECT_TRUE(File("file_rename", "new/copy.txt", "b.txt"));
    File("file_copy", "b.txt", "c.txt");
    EXPECT_FALSE(File("file_rename", "b.txt", "c.txt")) << "the name is taken";
    EXPECT_EQ(CallBuiltin(File_Builtins(), "file_rename", ScopedValue("level.txt"), ScopedValue("d")).kind,
              VALUE_UNDEFINED);
    EXPECT_FALSE(File("file_delete", "level.txt"));
    EXPECT_TRUE(File("file_delete", "B.txt"));

    EXPECT_TRUE(File("directory_create", "deep/er\\folder/"));
    EXPECT_TRUE(File("directory_create", "deep"));
    EXPECT_TRUE(fs::is_directory(root + "/home/Saga/deep/er/folder"));
    EXPECT_FALSE(File("directory_create", "c.txt/x"));
    Put("home/Saga/deep/er/locked", "");
    fs::permissions(root + "/home/Saga/deep/er/locked", fs::perms::owner_read);
    fs::permissions(root + "/home/Saga/deep/er", fs::perms::owner_read | fs::perms::owner_exec);
    File("directory_destroy", "deep");
    EXPECT_FALSE(fs::exists(root + "/home/Saga/deep"));
}

TEST_F(FileNames, AreFoundByMaskAndAttributes) {
    for (const char* file :
         {"home/Saga/level.txt", "home/Saga/b.TXT", "home/Saga/.hidden", "home/Saga/Own/x"})
        Put(file, "");
    fs::permissions(root + "/home/Saga/b.TXT", fs::perms::owner_read);
    using testing::ElementsAre;
    EXPECT_THAT(Find("*.txt", 0), ElementsAre("b.TXT", "level.txt"));
    EXPECT_THAT(Find("*.*", 0), ElementsAre(".hidden", "b.TXT", "level.txt", "data.win"));
    EXPECT_THAT(Find("*", 0x10), ElementsAre(".hidden", "b.TXT", "level.txt", "Own", "data.win", "Maps"));
    EXPECT_THAT(Find("*", 1), ElementsAre("b.TXT"));
    EXPECT_THAT(Find("*", 2), ElementsAre(".hidden"));
    EXPECT_THAT(Find("maps/f*", 0), ElementsAre("Forest.txt"));
    EXPECT_THAT(Find("nothing*", 0x37), ElementsAre());
    EXPECT_EQ(CallBuiltin(File_Builtins(), "file_attributes", ScopedValue("b.txt"), Real(-1)).real, 0x21);
    EXPECT_EQ(CallBuiltin(File_Builtins(), "file_attributes", ScopedValue("maps"), Real(0x1F)).real, 0x10);
    Find("*", 0);
    CallBuiltin(FileSearch_Builtins(), "file_find_first", ScopedValue("*"), Real(0));
    CallBuiltin(FileSearch_Builtins(), "file_find_close");
    EXPECT_STREQ(RValue_GetText(CallBuiltin(FileSearch_Builtins(), "file_find_next")), "");
}

TEST_F(FileNames, LeadToTables) {
    using Rows = std::vector<std::vector<std::string>>;
    const std::pair<std::string, Rows> cases[] = {
        {"a,b\r\n\r\nc", {{"a", "b"}, {"c"}}},
        {"\n\rx\ny", {{"x"}, {"y"}}},
        {"\"x,y\",\"a\"\"b\",c\"\"d\n1,2,3,4", {{"x,y", "a\"b", "c\"d"}, {"1", "2", "3"}}},
        {R"("say ""hi"", then go","""","a"",b)", {{R"(say "hi", then go)", "\"", "a", "b"}}},
        {",\"\",\n", {{"", "", ""}}},
        {std::string("a\0b", 3), {{"a"}}},
        {"\xEF\xBB\xBF\"a,b\",c", {{"a,b", "c"}}},
        {"\r\n", {}},
    };
    for (const auto& [text, rows] : cases) {
        const CsvTable table = Csv_Parse(text);
        EXPECT_EQ(table.rows, rows) << text;
        EXPECT_EQ(table.columns, rows.empty() ? 0 : rows[0].size()) << text;
    }
    Put("game/prices.csv", "sword,5");
    EXPECT_EQ(Csv_Load("Prices.csv")->rows[0][1], "5");
    EXPECT_FALSE(Csv_Load("none.csv"));
}
