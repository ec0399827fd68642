// Games that bring the library of data/test_extension.cpp along.
#include <gmock/gmock.h>

#include "core/byte_reader.h"
#include "packer/description/description.h"
#include "support/async_notes.h"
#include "support/function_cases.h"
#include "support/own_folder.h"
#include "system/extensions/extension_packages.h"
#include "system/extensions/library_calls.h"

namespace {

using enum packer::ExtensionType;

class Extensions : public testing::Test {
  protected:
    Extensions() {
        std::filesystem::copy_file(TEST_EXTENSION, folder.path / "tool_x64.dll");
        std::filesystem::copy_file(TEST_NEIGHBOUR,
                                   folder.path / std::filesystem::path(TEST_NEIGHBOUR).filename());
        game.objects = {{.name = "obj", .events = {{"Other 70", NoteAsyncValues({"type"})}}}};
        game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    }
    static Value Define(const char* symbol, int result, const std::vector<int>& types) {
        std::vector<Value> arguments = {"tool_x64.dll", symbol, 0, result, int(types.size())};
        arguments.insert(arguments.end(), types.begin(), types.end());
        return Call("external_define", arguments);
    }

    OwnFolder folder;
    packer::GameBuilder game;
};

TEST_F(Extensions, APackageIsStartedCalledAndCallsBack) {
    std::ofstream(folder.path / "options.ini")
        << "[Tool]\nPreGraphicsInitFile=\"|gone.dll||tool_x64.dll\"\nPreGraphicsInitArg=early\n";
    game.scripts = {{"tool_end", Note("end")}};
    game.objects[0].events.push_back({"Create", "push.s \"hello\"\nconv.s.v\ncall.i tool_post 1\npopz.v"});
    game.extensions = {{"Tool",
                        {{"tool.dll",
                          "tool_start",
                          "tool_end",
                          {{"tool_post", "Post", number, {text}}, // has the id 0
                           {"tool_start", "Start"},
                           {"tool_seen", "TakeSeen", text},
                           {"tool_describe", "Describe"},
                           {"tool_missing", "Missing"},
                           {"tool_refused", "Weigh", number, {text, number, number, number, number}}}}}}};
    PlayedGame played(game);
    EXPECT_EQ(played.FrameNotes(), "hello");
    Check({{"tool_seen", {}, "'early; record 752 without 31; start; '"},
           {"tool_post", {}, "0"},
           {"tool_missing", {}, "0"},
           {"tool_refused", {"a", 1, 1, 1, 1}, "0"},
           {"external_call",
            {Define("Describe", 0, {}), 1},
            "error: external_call argument 1 incorrect type (number) expecting a struct (object)"},
           {"extension_get_string", {"Tool", "PreGraphicsInitArg"}, "'early'"},
           {"extension_get_string", {"Tool", "other"}, "'<none>'"},
           {"extension_get_string",
            {"Other", "other"},
            "error: extension_get_string() - Extension not found, extension name not listed with options"}});
    const Value described = Call("tool_describe", {Call("json_parse", {"{\"size\": 7}"}), 0});
    Check({{"variable_struct_get", {described, "arguments"}, "2"},
           {"variable_struct_get", {described, "first"}, "'size'"},
           {"variable_struct_get", {described, "value"}, "7"},
           {"variable_struct_get", {described, "lacks"}, "true"}});
    Call("game_restart");
    EXPECT_EQ(played.FrameNotes(2), "end hello");
    Check({{"tool_seen", {}, "'start; '"}});
}

TEST_F(Extensions, EveryShapeOfArgumentsArrives) {
    PlayedGame played(game);
    const Value expect = Define("ExpectShape", 0, {1});
    for (int count = 0; count <= 4; ++count) {
        for (int texts = 0; texts < 1 << count; ++texts) {
            std::vector<int> types;
            std::vector<Value> arguments = {0};
            std::string shape, echo;
            for (int place = 0; place < count; ++place) {
                types.push_back(texts >> place & 1);
                shape += types.back() ? 't' : 'n';
                const std::string word =
                    types.back() ? std::string(1, char('a' + place)) : std::to_string(place + 1);
                arguments.push_back(types.back() ? Value(word.c_str()) : Value(place + 1));
                echo += word;
            }
            Call("external_call", {expect, shape.c_str()});
            arguments[0] = Define("Echo", 1, types);
            Check({{"external_call", arguments, "'" + echo + "'"}});
        }
    }
    Check({{"external_call",
            {Define("Weigh", 0, std::vector(16, 0)), 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, "1", true, 1},
            "32771"},
           {"external_call", {-5}, "-1"},
           {"external_call", {99}, "0"},
           {"external_define",
            {"tool_x64.dll", "Echo", 0, 0, 1},
            "error: Wrong number of arguments to external_define()"},
           {"external_define",
            {"tool_x64.dll", "Echo", 0, 0, 5, 0, 0, 0, 0, 1},
            "error: DLL functions with more than 4 arguments cannot have string arguments"},
           {"external_define", {"", "system", 0, 0, 0}, "error: Error defining an external function."}});
}

TEST_F(Extensions, AFreedLibraryAnswersNothingUntilItIsDefinedAgain) {
    PlayedGame played(game);
    const Value seen = Define("TakeSeen", 1, {});
    Call("external_free", {"tool_x64.dll"});
    Check({{"external_call", {seen}, "0"}});
    EXPECT_EQ(Show(Define("TakeSeen", 1, {})), Show(seen));
    Check({{"external_call", {seen}, "''"}});
    LibraryCallsSkipped = true;
    Check({{"external_call", {seen}, "0"}});
    LibraryCallsSkipped = false;
    Define("RegisterCallbacks", 0, {1, 1, 1, 1});
    EXPECT_EQ(played.FrameNotes(), "registered");
}

TEST_F(Extensions, ALibraryIsFoundUnderThisSystemsNamesAndItsNeighboursBesideIt) {
    std::filesystem::rename(folder.path / "tool_x64.dll", folder.path / "libtool.so");
    game.extensions = {{"Tool", {{"tool.dll", "", "", {{"quadruple", "Quadruple", number, {number}}}}}}};
    PlayedGame played(game);
    Check({{"quadruple", {3}, "12"}});
    Extension_FreeAll();
}

TEST_F(Extensions, ADescribedPackageRunsAndAMissingFinaliserIsAnError) {
    std::ofstream(folder.path / "game.txt") << "[extension Maths]\nfile = libm.so.6\nat-end = gone\n"
                                               "function = larger fmax number number number\n";
    game.extensions = packer::ReadDescription(folder.path / "game.txt").extensions;
    PlayedGame played(game);
    Check({{"larger", {2, 3}, "3"}});
    EXPECT_THAT(Extension_RunFinalisers, testing::ThrowsMessage<WZZVLException>(
                                             testing::StrEq("Could not locate finalization function gone")));
    Extension_FreeAll();
}

TEST_F(Extensions, DamagedRecordsAreRefused) {
    const auto load = [](const std::vector<uint32_t>& words) {
        const ByteReader file(words.data(), words.size() * 4, "EXTN");
        Extension_Load(file, file);
    };
    // One package with one file with one function, none of which has a name.
    const std::vector<uint32_t> sound = {1, 8, 0,  0, 0,           1,  28, 0, 0, 0,
                                         0, 1, 52, 0, 400'000'000, 12, 2,  0, 0};
    EXPECT_NO_THROW(load(sound));
    for (const auto& [place, word] :
         {std::pair(0, 1000), {1, 9999}, {2, 9999}, {11, 1 << 30}, {14, INT32_MAX}, {18, 3}}) {
        std::vector<uint32_t> damaged = sound;
        damaged[place] = word;
        EXPECT_THROW(load(damaged), DamagedData) << place;
    }
    Extension_FreeAll();
}

TEST_F(Extensions, ALibraryOfAnotherSystemCostsALineInTheLog) {
    std::ofstream(folder.path / "foreign.dll") << "MZ" << std::string(200, '\0');
    game.extensions = {
        {"Foreign", {{"foreign.dll", "first", "", {{"first", "First"}, {"second", "Second"}}}}}};
    testing::internal::CaptureStdout();
    PlayedGame played(game);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::HasSubstr("foreign.dll failed with error code 193\n"));
    Check({{"second", {}, "0"}});
}

TEST_F(Extensions, TheLogTellsWhatIsWrongWithALibraryOfAnotherName) {
    for (const char* name : {"foreign_x64.dll", "libforeign.so"})
        std::ofstream(folder.path / name) << std::string(200, '?');
    PlayedGame played(game);
    testing::internal::CaptureStdout();
    EXPECT_FALSE(DLL_Load("foreign.dll"));
    const std::string log = testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, testing::HasSubstr("foreign_x64.dll: invalid"));
    EXPECT_THAT(log, testing::HasSubstr("libforeign.so: invalid"));
}

} // namespace
