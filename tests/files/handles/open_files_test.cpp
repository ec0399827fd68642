// Files that game code reads and writes piece by piece.
#include "files/builtin_tables.h"
#include "files/game_places.h"
#include "support/played_game.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class OpenFiles : public GamePlaces {
  protected:
    template<class... Arguments>
    static ScopedValue Text(const char* function, const Arguments&... arguments) {
        return CallBuiltin(TextFile_Builtins(), std::string("file_text_") + function, Value(arguments)...);
    }
    template<class... Arguments> static double Bin(const char* function, const Arguments&... arguments) {
        return CallBuiltin(BinaryFile_Builtins(), std::string("file_bin_") + function, Value(arguments)...)
            .real;
    }
    static std::string Line(const char* function, double file) {
        return RValue_GetText(Text(function, file));
    }

  private:
    static ScopedValue Value(const char* text) { return ScopedValue(text); }
    static ScopedValue Value(double number) { return Real(number); }
};

} // namespace

TEST_F(OpenFiles, HoldLinesOfText) {
    const double out = Text("open_write", "notes/diary.txt").real;
    Text("write_string", out, "\na\nb\r\n");
    Text("write_real", out, 1.5);
    Text("write_real", out, 1e20);
    Text("write_real", out, 1234567);
    Text("write_real", out, 45000.123456);
    Text("writeln", out);
    EXPECT_EQ(Get("home/Saga/notes/diary.txt"), "(none)") << "before it is closed";
    Text("close", out);
    EXPECT_EQ(Get("home/Saga/notes/diary.txt"), "\r\na\r\nb\r\n1.5 1e+20 1234567 45000.123456 \r\n");

    Put("home/Saga/read.txt", "\xEF\xBB\xBFx\xFFy\r\nz\r\n \n -12.5e1km\n\nlast");
    const double in = Text("open_read", "read.txt").real;
    EXPECT_EQ(Line("read_string", in), "x\xFFy");
    EXPECT_TRUE(Text("eoln", in).real);
    EXPECT_EQ(Line("read_string", in), "") << "the line end stays";
    EXPECT_EQ(Line("readln", in), "\r\n");
    EXPECT_EQ(Line("readln", in), "z\r\n");
    EXPECT_EQ(Text("read_real", in).real, -125);
    EXPECT_EQ(Text("read_real", in).real, 0) << "no number";
    EXPECT_EQ(Line("read_string", in), "km");
    EXPECT_EQ(Line("readln", in) + Line("readln", in), "\n\n");
    EXPECT_FALSE(Text("eof", in).real);
    EXPECT_EQ(Line("readln", in), "last");
    EXPECT_TRUE(Text("eof", in).real && Text("eoln", in).real);
    EXPECT_EQ(Line("readln", in) + Line("read_string", in), "");

    const double memory = Text("open_from_string", "7 8").real;
    EXPECT_EQ(Text("read_real", memory).real + Text("read_real", memory).real, 15);
}

TEST_F(OpenFiles, GoOnAtTheEndOfACopy) {
    for (const char* line : {"one", "two"}) {
        const double file = Text("open_append", "level.txt").real;
        Text("write_string", file, line);
        Text("close", file);
    }
    EXPECT_EQ(Get("home/Saga/level.txt"), "game/level.txtonetwo");
    EXPECT_EQ(Get("game/level.txt"), "game/level.txt");
}

TEST_F(OpenFiles, HoldBytes) {
    double file = Bin("open", "data.bin", 1);
    for (const int byte : {0, 255, 256 + 65})
        Bin("write_byte", file, byte);
    EXPECT_EQ(Bin("size", file), 3);
    Bin("close", file);
    EXPECT_EQ(Get("home/Saga/data.bin"), std::string("\0\xFF\x41", 3));

    file = Bin("open", "data.bin", 2);
    EXPECT_EQ(Bin("read_byte", file), 0);
    EXPECT_EQ(Bin("read_byte", file), 255);
    Bin("seek", file, 2);
    Bin("write_byte", file, 'B');
    Bin("write_byte", file, 'C');
    EXPECT_EQ(Bin("position", file), 4);
    EXPECT_THROW(Bin("read_byte", file), WZZVLException);
    Bin("close", file);
    EXPECT_EQ(Get("home/Saga/data.bin"), std::string("\0\xFF\x42\x43", 4));

    file = Bin("open", "level.txt", 0);
    Bin("write_byte", file, 'x'); // is ignored
    EXPECT_EQ(Bin("read_byte", file), 'g');
    Bin("rewrite", file);
    Bin("write_byte", file, 'x');
    EXPECT_THROW(Bin("read_byte", file), WZZVLException);
    Bin("close", file);
    EXPECT_EQ(Get("home/Saga/level.txt"), "x");
    EXPECT_EQ(Get("game/level.txt"), "game/level.txt");
}

TEST_F(OpenFiles, AreThirtyOneOfEachKindAtMost) {
    for (int handle = 1; handle <= 31; ++handle) {
        EXPECT_EQ(Text("open_read", "level.txt").real, handle);
        EXPECT_EQ(Bin("open", "level.txt", 0), handle);
    }
    const ScopedValue name("level.txt");
    EXPECT_EQ(ErrorOf(TextFile_Builtins(), "file_text_open_from_string", name),
              "Cannot open another file (maximum exceeded).");
    EXPECT_EQ(ErrorOf(BinaryFile_Builtins(), "file_bin_open", name, Real(0)),
              "Cannot open another file (maximum exceeded).");
    Text("close", 7);
    Text("close", 7);
    EXPECT_EQ(Text("open_write", "x").real, 7);
}

TEST_F(OpenFiles, TellOfMisuse) {
    const ScopedValue in = Text("open_read", "level.txt"), out = Text("open_write", "out.txt"), word("x");
    const struct {
        BuiltinTable table;
        const char* function;
        const ScopedValue& handle;
        const char* error;
    } cases[] = {
        {TextFile_Builtins(), "file_text_read_string", out, "File is not opened for reading."},
        {TextFile_Builtins(), "file_text_eof", Real(5), "File is not opened for reading."},
        {TextFile_Builtins(), "file_text_write_string", in, "File not opened for writing."},
        {TextFile_Builtins(), "file_text_close", Real(32),
         "Trying to close text file that has not been opened."},
        {BinaryFile_Builtins(), "file_bin_close", Real(1), "Trying to close unopened file."},
        {BinaryFile_Builtins(), "file_bin_rewrite", Real(-2147483648.0), "Trying to rewrite unopened file."},
        {BinaryFile_Builtins(), "file_bin_size", Real(0), "File is not opened."},
    };
    for (const auto& [table, function, handle, error] : cases)
        EXPECT_EQ(ErrorOf(table, function, handle, word), error) << function;
    EXPECT_EQ(ConsoleOf([] {
                  EXPECT_EQ(Text("open_read", "none").real, -1);
                  EXPECT_EQ(Bin("open", "none", 0), -1);
                  EXPECT_EQ(Text("open_from_string", 1).real, -1);
              }),
              "ERROR!!! :: Failed to open file: none\nError opening binary file none\n"
              "ERROR!!! :: wrong type for filename\n");
}

TEST_F(OpenFiles, AreLostWhenTheGameEndsUnlessTheyHoldBytes) {
    const auto playOnce = [](const std::string& code) {
        packer::GameBuilder game{.name = "Saga"};
        game.objects = {{.name = "obj", .events = {{"Create", code}}}};
        game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
        PlayedGame played(std::move(game));
        return played.FrameNotes();
    };
    const std::string code =
        "push.s \"left open\"\nconv.s.v\npush.s \"text.txt\"\nconv.s.v\ncall.i file_text_open_write 1\n"
        "call.i file_text_write_string 2\npopz.v\n"
        "push.s \"level.txt\"\nconv.s.v\ncall.i file_text_open_append 1\npopz.v\n"
        "push.i 88\nconv.i.v\npush.i 1\nconv.i.v\npush.s \"bytes.bin\"\nconv.s.v\n"
        "call.i file_bin_open 2\ncall.i file_bin_write_byte 2\npopz.v\n"
        "push.s \"settings.ini\"\nconv.s.v\ncall.i ini_open 1\npopz.v\n"
        "push.s \"loud\"\nconv.s.v\npush.s \"volume\"\nconv.s.v\npush.s \"sound\"\nconv.s.v\n"
        "call.i ini_write_string 3\npopz.v\n"
        "push.i 70\nconv.i.v\npush.s \"Ann\"\nconv.s.v\ncall.i highscore_add 2\npopz.v";
    const std::string log = ConsoleOf([&] { playOnce(code); });
    EXPECT_THAT(log, AllOf(HasSubstr("'text.txt' is lost"), HasSubstr("'settings.ini' is lost"),
                           Not(HasSubstr("level.txt")), Not(HasSubstr("bytes.bin"))));
    EXPECT_EQ(Get("home/Saga/text.txt"), "(none)");
    EXPECT_EQ(Get("home/Saga/bytes.bin"), "X");
    EXPECT_EQ(Get("home/Saga/settings.ini"), "(none)");
    EXPECT_EQ(playOnce("push.i 1\nconv.i.v\ncall.i highscore_name 1\npop.v.v global.best\n" +
                       NoteValue("global.best")),
              "Ann");
}
