// The packer as authors start it: it asks the engine whether it would run the game's code.
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include <gtest/gtest.h>

#include "support/own_folder.h"

namespace {

class CodeCheck : public testing::Test {
  protected:
    // What the packer says of an object that has this code, which begins in line 3.
    std::string Answer(const std::string& listing) {
        std::ofstream description(folder / "game.txt");
        description << "[object obj_dot]\non = Draw\n";
        std::istringstream lines(listing);
        for (std::string line; std::getline(lines, line);)
            description << "    " << line << "\n";
        description << "[script twice]\ncode =\n    exit.i\n[room room_start]\n";
        description.close();
        const std::string command = std::string(PACKER_PROGRAM) + " " + (folder / "game.txt").string() + " " +
                                    (folder / "data.win").string() + " 2>&1";
        std::string answer;
        FILE* packer = popen(command.c_str(), "r");
        for (int byte; (byte = std::fgetc(packer)) != EOF;)
            answer += static_cast<char>(byte);
        const bool succeeded = pclose(packer) == 0;
        EXPECT_EQ(succeeded, answer.empty()) << answer;
        return answer.substr(std::min(answer.find("game.txt"), answer.size()));
    }

    OwnFolder own;
    const std::filesystem::path& folder = own.path;
};

TEST_F(CodeCheck, TellsMistakesInTheAuthorsWords) {
    const std::string circle = "push.i.e 0\nconv.i.v\npush.i.e 20\nconv.i.v\npush.v self.y\npush.v self.x\n";
    // Whose x is read is known only when the game runs. The engine then has two guesses how the code goes on.
    const std::string guess = "push.v self.y\npush.v self.y\npush.v self.enemy\nconv.v.i\npush.v target.x\n"
                              "call.i draw_circle 4";
    const std::pair<std::string, std::string> cases[] = {
        {circle + "call.i draw_circle 4", ""},
        {circle + "call.i draw_circle 3", "game.txt:9: draw_circle takes 4 arguments, not 3"},
        {"call.i draw_circle 4",
         "game.txt:3: draw_circle is called with 4 arguments, but fewer values lie on the stack"},
        {"push.v self.x\ncall.i abs 2", "game.txt:4: abs takes 1 argument, not 2"},
        {"push.v self.x\ncall.i layer_create 0", "game.txt:4: layer_create takes 1 argument or more, not 0"},
        {"push.v self.x\npush.v self.x\npush.v self.x\ncall.i layer_create 3", ""},
        {"push.v self.x\ncall.i os_is_network_connected 1\ncall.i rollback_display_events 0", ""},
        {"push.v self.x\ncall.i game_restart 1", "game.txt:4: game_restart takes no arguments, not 1"},
        {"call.i twice 0\npush.i.e 5\nconv.i.v\ncall.i choose 1", ""},
        {"push.i.e 5\n\npush.v self.x\ncall.i max 2",
         "game.txt:6: max: the second argument is a number that still needs conv.i.v (see line 3)"},
        {"push.i.e 0\n" + guess,
         "game.txt:9: draw_circle: the fourth argument is a number that still needs conv.i.v (see line 3)"},
        {"push.i.e 0\nconv.i.v\n" + guess, ""},
        {"push.s \"a\"\nagain: pop.v.v self.name",
         "game.txt:4: pop.v.v takes type v, but gets a text that still needs conv.s.v (see line 3)"},
        {"push.v self.x\npush.v self.y\nset.v.v <\npop.v.v self.a",
         "game.txt:6: pop.v.v takes type v, but gets true or false that still needs conv.b.v (see line 5)"},
        {"push.i.e 1\nconv.i.v\nconv.i.v",
         "game.txt:5: conv.i.v takes type i, but gets a variable's value already (see line 4)"},
        {"push.d 0.5\nconv.i.v",
         "game.txt:4: conv.i.v takes type i, but gets a number of type d (see line 3)"},
        {"push.d 0.5\npop.v.i self.vspeed",
         "game.txt:4: pop.v.i takes type i, but gets a number of type d (see line 3)"},
        {"push.d 0.5\npush.v self.x\nadd.v.i\npop.v.v self.x",
         "game.txt:5: add.v.i takes type i, but gets a number of type d (see line 3)"},
        {"push.v self.x\npop.v.l self.y",
         "game.txt:4: pop.v.l takes type l, but gets a variable's value of type v (see line 3)"},
        {"push.i.e 2\npush.d 2\ndiv.d.d",
         "game.txt:5: div.d.d takes type d, but gets a number that still needs conv.i.d (see line 3)"},
        {"push.i.e 0\npush.i.e 5\nconv.i.v\npop.v.v self.list[]",
         "game.txt:6: pop.v.v: the index, which is pushed last, is a variable's value that still needs "
         "conv.v.i (see line 5)"},
        {"push.i.e 0\npush.v &self.list[+]\npush.i.e 5\nconv.i.v\npopaf",
         "game.txt:7: popaf: the index, which is pushed last, is a variable's value that still needs "
         "conv.v.i (see line 6)"},
        {"push.v self.x\npush.v self.y\npop.i.v self.list[]",
         "game.txt:5: pop.i.v: the index is a variable's value that still needs conv.v.i (see line 3)"},
        {"push.v self.enemy\npush.v target.x",
         "game.txt:4: push.v: the number for target is a variable's value that still needs conv.v.i "
         "(see line 3)"},
        {"push.v self.enemy\npushenv end\nend: popenv end",
         "game.txt:4: pushenv takes type i, but gets a variable's value that still needs conv.v.i (see line "
         "3)"},
        {"again:\ncall.i twice 0\nb again", "game.txt:4: Every turn of this loop leaves a value more on the "
                                            "stack: popz.v drops one that nobody needs (see line 4)"},
        {"push.i obj_dot\npushenv end\neach: call.i twice 0\nend: popenv each",
         "game.txt:6: The block ends with a value left on the stack: popz.v drops one that nobody needs "
         "(see line 5)"},
        {"popz.v", "game.txt:3: popz.v: an instruction that takes more from the stack than there is"},
        {"push.i.e 1\nconv.i.u", "game.txt:4: conv.i.u: there is no such instruction for these types"},
        {"b end\npopz.v\nend:", ""}, // nothing leads to the mistake
    };
    for (const auto& [listing, answer] : cases)
        EXPECT_EQ(Answer(listing), answer.empty() ? "" : answer + "\n") << listing;
}

TEST_F(CodeCheck, ARefusedGameLeavesTheOldOne) {
    Answer("exit.i");
    const auto size = file_size(folder / "data.win");
    EXPECT_NE(Answer("push.s \"a longer game\"\npopz.v"), "");
    EXPECT_EQ(file_size(folder / "data.win"), size);
}

} // namespace
