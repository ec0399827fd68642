// Buffers, secured maps, tables and archives on the disk.
#include <zlib.h>

#include "data/buffers/buffer_table.h"
#include "data/builtin_tables.h"
#include "data/structures/ds_tables.h"
#include "files/builtin_tables.h"
#include "files/game_places.h"
#include "support/function_cases.h"
#include "support/zip_archive.h"

namespace {

class StoredData : public GamePlaces {
  protected:
    StoredData() {
        for (BuiltinTable table : {Buffer_Builtins(), BufferFile_Builtins(), DsGrid_Builtins(),
                                   Json_Builtins(), SecureMap_Builtins(), Import_Builtins()})
            for (const BuiltinRow& row : table)
                Function_Add(row.name, row.routine, row.argumentCount);
    }
    ~StoredData() override {
        DS_FreeAll();
        Buffer_FreeAll();
        Function_FreeAll();
    }
    static std::string Bytes(int index) {
        return {Buffer_Get(index)->data, Buffer_Get(index)->data + Buffer_Get(index)->size};
    }
};

TEST_F(StoredData, BuffersSaveTheirUsedPartAndLoadWhatFits) {
    Buffer_Create(100, buffer_fixed, 1);
    Buffer_Create(4, buffer_wrap, 1);
    Check({{"buffer_save", {0, "empty"}, "0"},
           {"buffer_write", {0, int(buffer_text), "abcdef"}, "0"},
           {"buffer_save", {0, "level.txt"}, "0"},
           {"buffer_save_ext", {0, "deep/part", 4, 99}, "undefined"},
           {"buffer_load", {"http://level.txt"}, "-1"},
           {"buffer_load", {"../outside/secret.txt"}, "-1"},
           {"buffer_load", {"level.txt"}, "2"},
           {"buffer_load", {"maps/forest.txt"}, "3"},
           {"buffer_load", {"empty"}, "4"},
           {"buffer_load_ext", {1, "level.txt", 1}, "undefined"},
           {"buffer_load_partial", {2, "level.txt", 99, 5, 0}, "undefined"},
           {"buffer_load_partial", {2, "level.txt", 1, 2, 6}, "undefined"}});
    EXPECT_EQ(Get("home/Saga/deep/part"), "ef");
    EXPECT_EQ(Bytes(1), "defc");
    EXPECT_EQ(Bytes(2), "fbcdefbc");
    EXPECT_EQ(Bytes(3), "game/Maps/Forest.txt");
    EXPECT_EQ(Bytes(4), "");
}

TEST_F(StoredData, SecuredMapsLoadOnlyBehindThisMachinesPrefix) {
    const std::string json = R"({ "a": [ 1.0 ] })";
    Buffer_Create(1, buffer_grow, 1);
    Check({{"json_decode", {json.c_str()}, "0"},
           {"ds_map_secure_save", {0, "map"}, "0"},
           {"ds_map_secure_load", {"map"}, "1"},
           {"json_encode", {1}, "'" + json + "'"},
           {"ds_map_secure_save_buffer", {0, 0}, "0"},
           {"ds_map_secure_load_buffer", {0}, "-1"},
           {"buffer_seek", {0, 0, 0}, "0"},
           {"ds_map_secure_load_buffer", {0}, "2"},
           {"json_encode", {2}, "'" + json + "'"},
           {"ds_map_secure_load_buffer", {9}, "-1"},
           {"ds_map_secure_load", {"missing"}, "-1"}});
    const std::string saved = Get("home/Saga/map");
    EXPECT_THAT(saved, testing::MatchesRegex("[0-9a-f]{80}eyAiYSI6IFsgMS4wIF0gfQ=="));
    for (const std::string& damaged : {"x" + saved.substr(1), saved.substr(0, 79), saved.substr(0, 90)}) {
        Put("home/Saga/map", damaged);
        EXPECT_EQ(ConsoleOf([] { Check({{"ds_map_secure_load", {"map"}, "-1"}}); }), "");
    }
}

TEST_F(StoredData, TablesBecomeGridsOfTexts) {
    Put("game/table.csv", "name,\"a,b\"\r\n12\r\n");
    std::string huge(20000, ',');
    for (int i = 0; i < 20000; ++i)
        huge += "\na";
    Put("game/huge.csv", huge);
    Check({{"load_csv", {"table.csv"}, "0"},
           {"ds_grid_get", {0, 1, 0}, "'a,b'"},
           {"ds_grid_get", {0, 0, 1}, "'12'"},
           {"ds_grid_get", {0, 1, 1}, "0"},
           {"load_csv", {"huge.csv"}, "-1"},
           {"load_csv", {"missing.csv"}, "-1"},
           {"load_csv", {1}, "error: load_csv - parameter should be a filename"}});
}

TEST_F(StoredData, ArchivesWriteTheirSoundEntriesAndNothingOutsideTheTarget) {
    std::string longName;
    while (longName.size() < 1100)
        longName += "folder/";
    Put("game/pack.zip", Zip({{"folder/", ""},
                              {"folder/file", "content"},
                              {"empty", ""},
                              {"../save", "x"},
                              {"..\\..\\Saga2\\secret.txt", "x"},
                              {"../out2/file", "x"},
                              {longName + "file", "x"},
                              {"short", "x", 2'000'000'000},
                              {"long", "xxxx", 1},
                              {"garbled", "x", 1, 0},
                              {"twin", "first"},
                              {"TWIN", "second"}}));
    Put("game/sound.zip", Zip({{"folder/", ""}, {"empty", ""}, {"../save", "x"}, {"twin", "first"}}));
    Put("home/Saga/save", "progress");
    const auto outside = Outside();
    Check({{"zip_unzip", {"pack.zip", "out"}, "0"},
           {"zip_unzip", {"pack.zip", "../outside"}, "12"},
           {"zip_unzip", {"sound.zip", "sound"}, "4"}});
    std::map<std::string, std::string> written;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(root + "/home/Saga"))
        if (const std::string name = entry.path().lexically_relative(root); entry.is_regular_file())
            written[name.substr(strlen("home/Saga/"))] = Get(name);
    EXPECT_EQ(written, (std::map<std::string, std::string>{{"out/folder/file", "content"},
                                                           {"out/twin", "second"},
                                                           {"save", "progress"},
                                                           {"sound/twin", "first"}}));
    EXPECT_EQ(Outside(), outside);
    EXPECT_THAT(ConsoleOf([] {
                    Check({{"zip_unzip", {"level.txt", "out"}, "0"}});
                }),
                testing::EndsWith("level.txt for decompression\n"));
}

} // namespace
