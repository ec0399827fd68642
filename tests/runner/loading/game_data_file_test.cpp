#include <cstring>

#include <gmock/gmock.h>

#include "core/game_format.h"
#include "packer/data_writer.h"
#include "runner/loading/code_chunks.h"
#include "runner/loading/game_data_file.h"
#include "runner/loading/game_header.h"
#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/game_code.h"
#include "script/methods.h"
#include "script/scripts.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/scoped_value.h"
#include "value/text/text_form.h"
#include "vm/instructions.h"

using packer::DataWriter;

namespace {

constexpr uint8_t VERSION = 17;

void WriteHeader(DataWriter& writer, uint8_t version = VERSION) {
    writer.Chunk("GEN8", [&] {
        writer.Byte(0);
        writer.Byte(version);
        writer.Int16(0);
        writer.UInt32(0);
        writer.Text("Default");
        writer.Int32(100007); // last instance id
        writer.Int32(0);
        writer.Int32(4711); // game id
        writer.Zeros(16);
        writer.Text("project"); // at 40
        writer.Int32(2);        // layers
        writer.Zeros(12);
        writer.Int32(320);
        writer.Int32(240);
        writer.UInt32(HEADER_FULL_SCREEN);
        writer.Zeros(28);
        writer.Text("A game"); // at 100
        writer.Zeros(8);
        writer.Int64(5);
        writer.Zeros(8);
        writer.Int32(2); // rooms
        writer.Int32(1);
        writer.Int32(0);
        writer.Zeros(40);
        writer.Float(60);
    });
}

// A script of two instructions that calls a function with a variable, twice.
constexpr int INSTRUCTION_BYTES = 8;
struct CodeChunks {
    std::string function = "clamp";
    uint32_t references = 2;
    uint32_t distance = 2 * INSTRUCTION_BYTES;
};

void WriteCode(DataWriter& writer, const CodeChunks& code) {
    const DataWriter::Place stream = writer.NewPlace();
    writer.Chunk("CODE", [&] {
        writer.List(std::vector<std::string>{"zvl_Script_jump", "inner"}, [&](const std::string& name) {
            writer.Text(name);
            writer.UInt32(4 * INSTRUCTION_BYTES);
            writer.Int16(3);                           // locals
            writer.Int16(2 | (name == "inner") << 14); // arguments, flags
            writer.RelativeOffset(stream);
            writer.UInt32(name == "inner" ? 2 * INSTRUCTION_BYTES : 0);
        });
        writer.Mark(stream);
        for (int round = 0; round < 2; ++round) {
            writer.UInt32(0xC0050000); // push.v
            writer.UInt32(0xA0000000 | (round == 0 ? code.distance : 0));
            writer.UInt32(0xD9020001);                              // call.i
            writer.UInt32(round == 0 ? code.distance : 0x7fffffff); // nobody follows the last distance
        }
    });
    writer.Chunk("VARI", [&] {
        writer.Int32(1);
        writer.Int32(0);
        writer.Int32(3);
        writer.Text("lives_left");
        writer.Int32(-1);
        writer.Int32(0);
        writer.UInt32(code.references);
        writer.Offset(stream);
    });
    writer.Chunk("SCPT", [&] {
        writer.UInt32(1);
        const DataWriter::Place script = writer.OffsetToLater();
        writer.Mark(script);
        writer.Text("zvl_Script_jump");
        writer.UInt32(0);
    });
    writer.Chunk("FUNC", [&] {
        writer.UInt32(1);
        writer.Text(code.function);
        writer.UInt32(code.references);
        writer.Offset(stream, INSTRUCTION_BYTES + 4);
        writer.Int32(-1); // the names of local variables, as some compiler has them
    });
}

} // namespace

class GameDataFile : public testing::Test {
  protected:
    ~GameDataFile() override {
        Script_Free();
        Function_FreeAll();
        GlobalObject = GlobalScope = nullptr;
        GC_Shutdown();
    }

    bool Load() {
        return Code_Load(image.data(), image.size()) && LoadGameChunks(image.data(), image.size());
    }

    void Pack(const CodeChunks& code) {
        DataWriter writer;
        WriteHeader(writer);
        WriteCode(writer, code);
        image = writer.Finish();
    }

    static uint32_t Word(const CodeEntryRecord& entry, int position) {
        uint32_t word;
        std::memcpy(&word, entry.code + position * 4, sizeof word);
        return word;
    }

    static void PrepareAllCode() {
        for (size_t index = 0; index < GameCode.entries.size(); ++index)
            if (GameCode.entries[index].size > 0) CCode(static_cast<uint32_t>(index)).buffer->Prepare();
    }

    std::vector<uint8_t> image;
};

TEST_F(GameDataFile, JoinsCodeTextsVariablesAndFunctions) {
    Pack({});
    ASSERT_TRUE(Load());
    EXPECT_TRUE(LayersEnabled);
    EXPECT_EQ(Header.displayName, "A game");
    EXPECT_EQ(Header.projectName, "project");
    EXPECT_EQ(Header.gameId, 4711);
    EXPECT_EQ(Header.lastInstanceId, 100007);
    EXPECT_EQ(Header.windowHeight, 240);
    EXPECT_THAT(Header.roomOrder, testing::ElementsAre(1, 0));
    EXPECT_EQ(Header.frameRate, 60);
    EXPECT_EQ(g_HeaderFeatureMask, 5u);

    ASSERT_EQ(GameCode.entries.size(), 2u);
    const CodeEntryRecord& jump = GameCode.entries[0];
    EXPECT_STREQ(jump.name, "zvl_Script_jump");
    EXPECT_EQ(jump.code, GameCode.entries[1].code);
    EXPECT_EQ(GameCode.entries[1].startOffset, 16u);
    EXPECT_EQ(GameCode.maxLocalCount, 3);

    int function;
    ASSERT_TRUE(Code_Function_Find("clamp", function));
    const uint32_t variable = Code_Variable_Lookup("lives_left");
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(Word(jump, round * 4 + 1), 0xA0000000 | variable);
        EXPECT_EQ(Word(jump, round * 4 + 3), static_cast<uint32_t>(function));
    }
    EXPECT_EQ(Script_FindByName("jump"), FIRST_SCRIPT_ID);
    EXPECT_TRUE(GlobalObject->HasVar("ObjectContainer"));
    EXPECT_EQ(GC_GetCurrentGeneration(), 0);
}

// Entries that are missing, empty or of their own length, in any order, and scripts without one.
TEST_F(GameDataFile, EveryCompilerDescribesItsCodeInItsOwnWay) {
    constexpr uint32_t PUSH_1 = 0x840F0001, PUSH_2 = 0x840F0002, RETURN = 0x9C020000, UNKNOWN = 0x33000000;
    constexpr uint32_t CODE[] = {PUSH_1, RETURN, PUSH_2, RETURN, UNKNOWN};
    const struct {
        bool exists;
        uint32_t size, start;
        const char* answer;
    } entries[] = {
        {true, 8, 8, "2"},           {false, 0, 0, "undefined"},  {true, 0, 0, "undefined"},
        {true, sizeof CODE, 0, "1"}, {true, sizeof CODE, 8, "2"},
    };
    constexpr uint32_t NO_ENTRY = 0xffffffff;
    DataWriter writer;
    WriteHeader(writer);
    const DataWriter::Place stream = writer.NewPlace();
    writer.Chunk("CODE", [&] {
        std::vector<DataWriter::Place> records;
        writer.UInt32(std::size(entries));
        for (const auto& entry : entries) {
            if (entry.exists)
                records.push_back(writer.OffsetToLater());
            else
                writer.NoOffset();
        }
        auto record = records.begin();
        for (const auto& entry : entries) {
            if (!entry.exists) continue;
            writer.Mark(*record++);
            writer.Text("code");
            writer.UInt32(entry.size);
            writer.UInt32(0);
            writer.RelativeOffset(stream);
            writer.UInt32(entry.start);
        }
        writer.Mark(stream);
        writer.Bytes(CODE, sizeof CODE);
    });
    writer.Chunk("SCPT", [&] {
        writer.List(std::vector<uint32_t>{0, 1, 2, 3, 4, NO_ENTRY}, [&](uint32_t entry) {
            writer.Text("script");
            writer.UInt32(entry);
        });
    });
    image = writer.Finish();
    ASSERT_TRUE(Load());
    ASSERT_TRUE(Script_Prepare());
    for (int script = 0; script < Script_Count(); ++script) {
        const std::string wanted = script < std::ssize(entries) ? entries[script].answer : "undefined";
        ScopedValue performed, called, method;
        ArgumentList none{0, nullptr};
        EXPECT_TRUE(Script_Perform(script, GlobalObject, GlobalObject, 0, performed, none));
        EXPECT_EQ(RValue_AsText(performed), wanted) << script;
        Method_Bind(method, nullptr, FIRST_SCRIPT_ID + script);
        Script_CallMethod(GlobalObject, GlobalObject, called, 0, method, nullptr);
        EXPECT_EQ(RValue_AsText(called), wanted) << script;
    }
}

TEST_F(GameDataFile, DamageEndsTheLoadWithItsReason) {
    Pack({});
    const std::vector<uint8_t> whole = image;
    const auto expectFailure = [&] {
        EXPECT_FALSE(Load());
        EXPECT_THAT(GameDataFault, testing::StartsWith("The game cannot start: "));
    };
    image.pop_back();
    expectFailure();
    image.assign(5000, 0x5A);
    expectFailure();
    image.clear();
    expectFailure();

    // Chains that would write outside of the code, or run for ever.
    for (const CodeChunks& chain :
         {CodeChunks{.distance = 0x07000000}, CodeChunks{.references = 0xffffffff}}) {
        Pack(chain);
        expectFailure();
    }

    image = whole;
    constexpr std::string_view SCRIPTS = "SCPT";
    std::memcpy(std::search(image.begin(), image.end(), SCRIPTS.begin(), SCRIPTS.end()).base(), "WHAT", 4);
    testing::internal::CaptureStdout();
    EXPECT_THROW(Load() || (Error_Raise("failed"), false), WZZVLException);
    EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::HasSubstr("unknown Chunk WHAT:"));
}

// Every word of a good file in turn becomes something else. Whatever that leads to, it stays inside of the
// file: the sanitizers watch.
TEST_F(GameDataFile, NoSingleWrongWordDoesHarm) {
    Pack({});
    const std::vector<uint8_t> whole = image;
    const uint32_t size = static_cast<uint32_t>(whole.size());
    testing::internal::CaptureStdout();
    for (uint32_t offset = 0; offset + 4 <= size; offset += 4) {
        for (uint32_t word : {0u, 1u, 0x7fffffffu, 0xffffffffu, size - 2, offset}) {
            image = whole;
            std::memcpy(&image[offset], &word, sizeof word);
            image.shrink_to_fit();
            try {
                if (Load()) PrepareAllCode();
            } catch (const WZZVLException&) { // a function of another name, or instructions that are none
            }
            Script_Free();
            Function_FreeAll();
        }
    }
    testing::internal::GetCapturedStdout();
}

TEST_F(GameDataFile, AMissingFunctionIsNamed) {
    Pack({.function = "no_such_function"});
    try {
        Load();
        FAIL();
    } catch (const WZZVLException& error) {
        EXPECT_STREQ(error.what(), "Error on load\nUnable to find function no_such_function\n");
    }
    EXPECT_EQ(GC_GetCurrentGeneration(), 0);
}

// lives = 5; abs(lives); return lives;
TEST_F(GameDataFile, AnOldGameCallsFunctionsAndKnowsItsOnlyVariable) {
    constexpr uint32_t SELF = 0xFFFF, VARIABLE = 0xA0000000;
    constexpr uint32_t CODE[] = {0xC0020000,        5,
                                 0x41250000 | SELF, VARIABLE | 2 * 4, // push.i, pop.v.i
                                 0xC0050000 | SELF, VARIABLE | 5 * 4, // push.v
                                 0xDA020001,        0,
                                 0x9F050000, // call.i, popz.v
                                 0xC0050000 | SELF, VARIABLE,
                                 0x9D050000}; // push.v, ret.v
    DataWriter writer;
    const DataWriter::Place code = writer.NewPlace();
    const auto writeUses = [&](const char* name, uint32_t count, uint32_t first) {
        writer.Text(name);
        writer.UInt32(count);
        writer.Offset(code, first * 4);
    };
    WriteHeader(writer, 14);
    writer.Chunk("CODE", [&] {
        writer.List(std::vector<int>{0}, [&](int) {
            writer.Text("zvl_Script_live");
            writer.UInt32(sizeof CODE);
            writer.Mark(code);
            writer.Bytes(CODE, sizeof CODE);
        });
    });
    writer.Chunk("SCPT", [&] {
        writer.List(std::vector<int>{0}, [&](int) {
            writer.Text("zvl_Script_live");
            writer.UInt32(0);
        });
    });
    writer.Chunk("FUNC", [&] { writeUses("abs", 1, 6); });
    writer.Chunk("VARI", [&] { writeUses("lives_left", 3, 2); });
    image = writer.Finish();
    ASSERT_TRUE(Load());
    ASSERT_TRUE(Script_Prepare());
    ScopedValue answer;
    ArgumentList none{0, nullptr};
    EXPECT_TRUE(Script_Perform(FIRST_SCRIPT_ID, GlobalObject, GlobalObject, 0, answer, none));
    EXPECT_EQ(answer.real, 5);
}

TEST_F(GameDataFile, OldInstructionsGetTheirNewNumbers) {
    const struct {
        uint32_t before, after;
    } cases[] = {
        {0x12345678, 0x15340278}, // a comparison: its kind moves beside it
        {0x41050000, 0x45050000}, // with an operand
        {0x03520000, 0x07520000}, {0x9D000000, 0x9C000000}, {0x9F050000, 0x9E050000},
        {0xFFFF0000, 0xFFFF0000}, {0xC0020000, 0xC0020000},
    };
    DataWriter writer;
    WriteHeader(writer, 14);
    writer.Chunk("CODE", [&] {
        writer.List(std::vector<int>{0}, [&](int) {
            writer.Text("old");
            writer.UInt32(sizeof cases / 2 + 2 * 4);
            for (const auto& c : cases) {
                writer.UInt32(c.before);
                if (c.before >> 24 & VMOP_HAS_OPERAND && c.before >> 24 != 0xFF)
                    writer.UInt32(0x12345678); // an operand stays as it is
            }
        });
    });
    image = writer.Finish();
    ASSERT_TRUE(Load());
    int position = 0;
    for (const auto& c : cases) {
        EXPECT_EQ(Word(GameCode.entries[0], position++), c.after);
        if (c.before >> 24 & VMOP_HAS_OPERAND && c.before >> 24 != 0xFF) {
            EXPECT_EQ(Word(GameCode.entries[0], position++), 0x12345678u);
        }
    }
}
