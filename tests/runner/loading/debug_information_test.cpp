#include "runner/loading/debug_information.h"

#include <gmock/gmock.h>

#include "packer/data_writer.h"
#include "script/game_code.h"
#include "support/played_game.h"

using packer::DataWriter;

namespace {

std::vector<uint8_t> MakeFile() {
    DataWriter writer;
    writer.Chunk("DBGI", [&] {
        writer.UInt32(3); // code entries: the second has no lines
        for (int table : {1, -1, 0})
            writer.Int32(table);
        writer.List(std::vector<std::vector<int>>{{0, 5}, {0, 0, 8, 12}}, [&](const std::vector<int>& table) {
            writer.UInt32(static_cast<uint32_t>(table.size()));
            for (int number : table)
                writer.Int32(number);
        });
    });
    writer.Chunk("SCPT", [&] {
        writer.List(std::vector<std::string>{"x = 1;\ny = 2;", "z = 3;"},
                    [&](const std::string& source) { writer.Text(source); });
    });
    return writer.Finish();
}

} // namespace

TEST(DebugInformation, GivesCodeItsSourceAndItsLines) {
    const std::vector<uint8_t> whole = MakeFile();
    const TemporaryFile file(whole, ".wzdebug");
    const std::string game = file.path.substr(0, file.path.rfind('.')) + ".win";
    DebugInformation_Load(game);
    ASSERT_EQ(GameCode.sources.size(), 2u);
    EXPECT_STREQ(GameCode.sources[1], "z = 3;");
    EXPECT_THAT(Code_GetDebugLineTable(0), testing::ElementsAre(0, 0, 8, 12));
    EXPECT_THAT(Code_GetDebugLineTable(1), testing::IsEmpty());
    DebugInformation_Free();

    // Whatever number is wrong, the game goes on without.
    testing::internal::CaptureStdout();
    for (size_t offset = 8; offset < whole.size(); offset += 4) {
        std::vector<uint8_t> damaged = whole;
        damaged[offset + 3] = 0x7F;
        std::ofstream(file.path, std::ios::binary)
            .write(reinterpret_cast<char*>(damaged.data()), damaged.size());
        DebugInformation_Load(game);
        DebugInformation_Free();
    }
    EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::HasSubstr("debug information is damaged"));
}
