#include "packer/listing_assembler.h"

#include <gtest/gtest.h>

#include "packer/data_writer.h"

using packer::AssembledCode;

TEST(ListingAssembler, KeepsNamesForThePacker) {
    const AssembledCode code = packer::AssembleListing("outer", R"(
        arguments 2
        flags keeps-locals
            push.i obj_ball
            push.s "say\r\n\t\"hi\""
            pop.v.s local.text
            call.i show 1
            push.v local.i
        function inner
        arguments 1
            pop.v.v local.text)");
    EXPECT_EQ(code.argumentWord, 2 | 2 << 13);
    EXPECT_EQ(code.localCount, 2);
    ASSERT_EQ(code.resources.size(), 1u);
    EXPECT_EQ(code.resources[0].offset, 4u);
    EXPECT_EQ(code.texts.at(0).name, "say\r\n\t\"hi\"");
    EXPECT_EQ(code.functions.at(0).name, "show");
    EXPECT_EQ(code.variables.size(), 3u);
    ASSERT_EQ(code.inner.size(), 1u);
    EXPECT_EQ(code.inner[0].offset, 40u);
    EXPECT_EQ(code.inner[0].argumentWord, 1);
}

TEST(ListingAssembler, FaultsNameTheirLine) {
    const std::pair<const char*, const char*> faults[] = {
        {"push.i.e 1\njump there", "game.txt:8: 'jump' is no instruction"},
        {"b nowhere", "game.txt:7: There is no label nowhere"},
        {"here:\nhere:", "game.txt:8: The label here: stands here for the second time"},
        {"push.s \"open", "game.txt:7: The text has no end"},
        {R"(push.s "C:\maps")", R"(game.txt:7: A text has no \m; it may have \n, \r, \t, \" and \\)"},
        {"push.v x", "game.txt:7: 'x' does not say whose variable it is"},
        {"pop.v.i self.alarm[0]",
         "game.txt:7: An index is pushed, as the last value, and the variable is then "
         "written self.alarm[]"},
        {"push.v argument[0]", "game.txt:7: An index is pushed, as the last value, and the variable is then "
                               "written builtin.argument[]"},
        {"push.v self.grid[0][1]", "game.txt:7: Arrays within arrays are reached by &self.grid[+] with "
                                   "pushac, pushaf and popaf"},
        {"pop.v.i obj_ball.alarm[]", "game.txt:7: 'obj_ball' is no scope. If it is an object, push its "
                                     "number, then the index, and use target.alarm[]"},
        {"push.v &obj_ball.grid[+]", "game.txt:7: 'obj_ball' is no scope. If it is an object, push its "
                                     "number, then the index, and use &target.grid[+]"},
        {"pop.v.i self.alarm[+]", "game.txt:7: An index is pushed, as the last value, and the variable is "
                                  "then written self.alarm[]"},
        {"pop.v.i obj_ball.x",
         "game.txt:7: 'obj_ball' is no scope. If it is an object, push its number as the "
         "last value and use target.x"},
        {"pop.i.v obj_ball.x",
         "game.txt:7: 'obj_ball' is no scope. If it is an object, push its number, then "
         "the value, and use target.x"},
        {"exit.i 5", "game.txt:7: '5' does not belong here"},
        {"push.d", "game.txt:7: Something is missing at the end of the line"},
        {"push.i.e 50000",
         "game.txt:7: 50000 does not fit in here: -32768 to 32767 do, and push.i takes larger ones"},
        {"push.i 3000000000", "game.txt:7: 3000000000 does not fit in here: -2147483648 to 2147483647 do, "
                              "and push.l takes larger ones"},
        {"push.l 10000000000000000000", "game.txt:7: 10000000000000000000 does not fit in here: "
                                        "-9223372036854775808 to 9223372036854775807 do"},
        {"pop.d.v self.x",
         "game.txt:7: A variable is stored by pop.v and the type of the value, such as pop.v.i"},
        {"call jump 0", "game.txt:7: A function is called by call.i, and a method by call.v"},
        {"push.v 100001.x", "game.txt:7: 100001 does not fit in here: -32768 to 32767 do"},
    };
    for (const auto& [listing, fault] : faults) {
        try {
            packer::AssembleListing("code", {listing, "game.txt", 6});
            ADD_FAILURE() << listing;
        } catch (const packer::PackError& error) {
            EXPECT_STREQ(error.what(), fault);
        }
    }
}
