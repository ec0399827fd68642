#include "files/formats/high_scores.h"

#include "files/builtin_tables.h"
#include "files/game_places.h"

namespace {

class HighScores : public GamePlaces {
  protected:
    HighScores() { Highscore_Reset(); }
    ~HighScores() override { Highscore_Reset(); }

    static std::string Table() {
        std::string table;
        for (int position = 1; position <= HIGHSCORE_COUNT; ++position)
            table += Highscore_GetName(position) + " " + std::to_string(Highscore_GetValue(position)) + "\n";
        return table;
    }
    static std::string Nobody(int count) {
        std::string table;
        while (count-- > 0)
            table += "<nobody> 0\n";
        return table;
    }
};

} // namespace

TEST_F(HighScores, AreSorted) {
    for (const auto& [name, value] : {std::pair("a", 5), {"b", 7}, {"c", 5}, {"d", 0}, {"e", -1}})
        CallBuiltin(Highscore_Builtins(), "highscore_add", ScopedValue(name), Real(value));
    EXPECT_EQ(Table(), "b 7\na 5\nc 5\n" + Nobody(7));
    for (int value = 10; value < 20; ++value)
        Highscore_Add("x", value);
    EXPECT_EQ(Highscore_GetValue(10), 10);
    CallBuiltin(Highscore_Builtins(), "highscore_add", ScopedValue("Zoe"), Real(3e9));
    EXPECT_EQ(Highscore_GetName(1), "Zoe") << "billions are not cut to a small number";
    for (const int outside : {0, 11, -2147483647 - 1})
        EXPECT_EQ(Highscore_GetName(outside) + std::to_string(Highscore_GetValue(outside)), "0");
}

TEST_F(HighScores, AreSavedInTheirFormat) {
    Highscore_Save();
    EXPECT_EQ(Get("home/Saga/hiscore.dat"), "(none)") << "nothing has changed";
    Highscore_Add("Ann E", -1);         // is not a score
    Highscore_Add("Ann E", 0x01020304); // from here on no crash can take it
    const std::string file = Get("home/Saga/hiscore.dat");
    const std::string nobody("\x08\0\0\0<nobody>\0\0\0\0", 16);
    EXPECT_EQ(file.substr(0, 40),
              std::string("HISC\xA8\0\0\0\x05\0\0\0Ann E\xF0\xF0\xF0\x04\x03\x02\x01", 24) + nobody);
    EXPECT_EQ(file.size(), 0xA8u);

    Highscore_Reset(); // as the program does at its start
    Highscore_Save();
    Highscore_Load();
    EXPECT_EQ(Table(), "Ann E 16909060\n" + Nobody(9));
    Highscore_Clear();
    Highscore_Save();
    Highscore_Load();
    EXPECT_EQ(Table(), Nobody(10));
}

TEST_F(HighScores, SurviveLongNamesAndDamage) {
    std::string longName(255, 'n');
    longName += "\xC3\xA9 and more";
    Highscore_Add(longName, 9);
    Highscore_Add("next", 8);
    Highscore_Save();
    Highscore_Load();
    EXPECT_EQ(Highscore_GetName(1), std::string(255, 'n')) << "no half character";
    EXPECT_EQ(Highscore_GetName(2), "next");

    const std::string whole = Get("home/Saga/hiscore.dat");
    std::string endless = whole.substr(0, 272) + "\xFF\xFF\xFF\x7F";
    endless.replace(4, 4, std::string(4, '\0'));
    for (const std::string& damaged :
         {whole.substr(0, whole.size() - 1), "HISX" + whole.substr(4), std::string("HISC"), std::string()}) {
        Put("home/Saga/hiscore.dat", damaged);
        Highscore_Reset();
        Highscore_Load();
        EXPECT_EQ(Table(), Nobody(10)) << damaged.size();
    }
    Put("home/Saga/hiscore.dat", endless);
    Highscore_Load();
    EXPECT_EQ(Highscore_GetValue(1), 9);
    EXPECT_EQ(Highscore_GetName(2), "<nobody>");
}

TEST_F(HighScores, AreKeptUntilTheyCanBeSaved) {
    Put("home/Saga", "a file in the way");
    Highscore_Add("Ann", 1);
    EXPECT_THAT(ConsoleOf(Highscore_Save), testing::HasSubstr("cannot be made: File exists"));
    std::filesystem::remove(root + "/home/Saga");
    Highscore_Save();
    Highscore_Reset();
    Highscore_Load();
    EXPECT_EQ(Highscore_GetName(1), "Ann");
}
