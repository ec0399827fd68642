// Settings in text files that players edit by hand and games write.
#include "files/formats/ini_file.h"

#include "files/builtin_tables.h"
#include "files/game_places.h"

namespace {

class IniFiles : public GamePlaces {
  protected:
    template<class... Arguments> static ScopedValue Ini(const char* function, const Arguments&... arguments) {
        return CallBuiltin(Ini_Builtins(), std::string("ini_") + function, ScopedValue(arguments)...);
    }
    static std::string Text(const ScopedValue& value) { return RValue_GetText(value); }
};

} // namespace

TEST_F(IniFiles, AreReadAsPeopleWriteThem) {
    const IniFile ini = IniFile::FromText("\xEF\xBB\xBF"
                                          "; a comment with [brackets]\n"
                                          "ignored = before\n"
                                          "[main] # the first\r\n"
                                          "plain \t=  some words  ; comment\n"
                                          "quoted = \"a; b # c '\" ignored = yes\r\n"
                                          "single=' \"x\" '\n"
                                          "open=\"to the end\n"
                                          "dropped=\n"
                                          "dropped2=#x\n"
                                          "# lone line end\n"
                                          "next=1\n"
                                          "Next=2\rold=3\n"
                                          "twice=first\ntwice=second\n"
                                          "two\nlines=4\n"
                                          "[main]\nx=5\n"
                                          "[odd\nname]\nlast=");
    const auto read = [](const IniSection& section, const char* key) {
        const IniKey* found = IniFile::FindKey(section, key);
        return found ? found->value : "(none)";
    };
    ASSERT_EQ(ini.Sections().size(), 3u);
    const IniSection& main = ini.Sections().front();
    const std::pair<const char*, const char*> cases[] = {{"plain", "some words"},
                                                         {"quoted", "a; b # c '"},
                                                         {"single", " \"x\" "},
                                                         {"open", "to the end"},
                                                         {"dropped", "(none)"},
                                                         {"dropped2", "(none)"},
                                                         {"next", "1"},
                                                         {"Next", "2"},
                                                         {"old", "3"},
                                                         {"twice", "second"},
                                                         {"two\nlines", "4"},
                                                         {"ignored", "(none)"}};
    for (const auto& [key, value] : cases)
        EXPECT_EQ(read(main, key), value) << key;
    EXPECT_STREQ(ini.ReadString("main", "x", "?"), "5") << "the later section counts";
    EXPECT_STREQ(ini.ReadString("main", "plain", "?"), "?");
    EXPECT_STREQ(ini.ReadString("odd\nname", "last", "?"), "");
    for (const char* damaged :
         {"", "no section", "[never closed", "[a]x", "[a]=", "[a]\nkey;", "\xEF\xBB\xBF"})
        EXPECT_STREQ(IniFile::FromText(damaged).ReadString("a", "x", "none"), "none") << damaged;
}

TEST_F(IniFiles, AreRewrittenInReverseOrder) {
    Put("game/settings.ini", "[a]\nx=1\ny=2 ; comment\n[b]\nz=3\n");
    Ini("open", "settings.ini");
    Ini("write_string", "b", "z", "4");
    const std::string text = "[b]\r\nz=\"4\"\r\n[a]\r\ny=\"2\"\r\nx=\"1\"\r\n";
    EXPECT_EQ(Text(Ini("close")), text);
    EXPECT_EQ(Get("home/Saga/settings.ini"), text);
    EXPECT_EQ(Text(Ini("close")), "");

    Put("home/Saga/settings.ini", "[a]\nx=1\nx=2\n[a]\nx=3\nx=4\n[b]\n");
    for (int times = 0; times < 2; ++times) {
        Ini("open", "settings.ini");
        EXPECT_EQ(Text(Ini("read_string", "a", "x", "")), "4") << "whatever else was hidden by it";
        Ini("write_string", "b", "z", "");
    }
    Ini("open_from_string", "[a]\nx=5");
    Ini("key_delete", "a", "x");
    EXPECT_EQ(Text(Ini("close")), "[a]\r\n");
}

TEST_F(IniFiles, KeepWhatGamesWrite) {
    const std::pair<std::string, std::string> values[] = {
        {"", ""},
        {" blanks ", " blanks "},
        {"semi;colon#", "semi;colon#"},
        {"say \"yes\"", "say \"yes\""},
        {"it's", "it's"},
        {"=[x]=", "=[x]="},
        {"both \"and' it", "both \"and' it"},
        {"two\r\nlines", "two  lines"},
        {"\"both'; ", "'both'; "}, // cannot be told by any kind of quotes
    };
    IniFile ini;
    for (size_t i = 0; i < std::size(values); ++i)
        ini.WriteString("values", "key " + std::to_string(i), values[i].first);
    // These names would take the following lines along.
    for (const char* name : {"[pro]", ";", "a=b", " x"})
        ini.WriteString("values", name, "lost");
    ini.WriteString("a]b", "x", "lost");
    std::string text;
    EXPECT_THAT(ConsoleOf([&] { text = ini.Flush(); }),
                testing::HasSubstr("Error! This cannot be the name of a key in an INI file: [pro]\n"));

    const IniFile again = IniFile::FromText(text);
    ASSERT_EQ(again.Sections().size(), 1u);
    const std::list<IniKey>& read = again.Sections().front().keys.All();
    const std::vector<IniKey> keys(read.rbegin(), read.rend());
    ASSERT_EQ(keys.size(), std::size(values));
    for (size_t i = 0; i < keys.size(); ++i)
        EXPECT_EQ(keys[i].value, values[i].second);
}

TEST_F(IniFiles, AnswerGameCode) {
    EXPECT_EQ(ErrorOf(Ini_Builtins(), "ini_key_exists", ScopedValue("a"), ScopedValue("b")),
              "Trying to read from undefined INI file");
    EXPECT_EQ(ErrorOf(Ini_Builtins(), "ini_write_real", ScopedValue("a"), ScopedValue("b"), Real(1)),
              "Trying to write to undefined INI file");
    EXPECT_EQ(ErrorOf(Ini_Builtins(), "ini_section_delete", ScopedValue("a")),
              "Trying to change undefined INI file");

    Ini("open", "new.ini");
    const ScopedValue section("s"), key("k"), number = Real(0.5), huge = Real(-1e300);
    EXPECT_EQ(Text(CallBuiltin(Ini_Builtins(), "ini_read_string", section, key, Real(3))), "3");
    EXPECT_EQ(CallBuiltin(Ini_Builtins(), "ini_read_real", section, key, number).real, 0.5);
    CallBuiltin(Ini_Builtins(), "ini_write_real", section, key, huge);
    EXPECT_EQ(CallBuiltin(Ini_Builtins(), "ini_read_real", section, key, number).real, -1e300);
    CallBuiltin(Ini_Builtins(), "ini_write_real", section, key, number);
    EXPECT_EQ(Text(Ini("read_string", "s", "k", "")), "0.500000");
    Ini("write_string", "s", "k", "12 apples");
    EXPECT_EQ(CallBuiltin(Ini_Builtins(), "ini_read_real", section, key, number).real, 12);
    EXPECT_TRUE(Ini("section_exists", "s").real && Ini("key_exists", "s", "k").real);
    EXPECT_FALSE(Ini("section_exists", "S").real || Ini("key_exists", "s", "K").real);

    Ini("write_string", "SYSTEM_COMMAND", "INI_FILE_FLUSH", "NOW");
    EXPECT_EQ(Get("home/Saga/new.ini"), "[s]\r\nk=\"12 apples\"\r\n");
    Ini("section_delete", "s");
    Ini("open", ""); // changes nothing
    Ini("open", "other.ini");
    EXPECT_EQ(Get("home/Saga/new.ini"), "");
    Ini("close");
    EXPECT_EQ(Get("home/Saga/other.ini"), "(none)") << "nothing was written to it";
}
