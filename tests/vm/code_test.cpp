// What surrounds running code: damaged streams, the end of the stack, listings, source lines and the
// debugger's view.
#include <gmock/gmock.h>

#include "core/consoles.h"
#include "script/game_code.h"
#include "script/variables.h"
#include "support/game_program.h"
#include "vm/debugging/debugging.h"
#include "vm/debugging/listing.h"
#include "vm/debugging/source_lines.h"
#include "vm/decoded_code.h"
#include "vm/instructions.h"
#include "vm/run.h"

using testing::HasSubstr;

namespace {

CCode& EntryOf(const char* script) { return *Script_Get(Script_FindByName(script) - FIRST_SCRIPT_ID)->code; }

// Runs words that no assembler would write.
std::string RunWords(std::vector<uint32_t> words) {
    CCode code(0);
    code.buffer = std::make_unique<VMBuffer>();
    code.buffer->code = reinterpret_cast<uint8_t*>(words.data());
    code.buffer->size = static_cast<int64_t>(words.size() * sizeof(uint32_t));
    ScopedValue result;
    try {
        Code_Run(GlobalObject, GlobalObject, &code, result);
    } catch (const WZZVLException& error) {
        return error.what();
    }
    return Program::TextOf(result);
}

} // namespace

TEST(Code, DamagedStreamsDoNotRun) {
    Program world({{"any", "exit.i"}}, {});
    const uint32_t exit = 0x9D000000, pushShort = 0x840F0001, add = 0x0C220000;
    const std::pair<std::vector<uint32_t>, const char*> streams[] = {
        {{0x33000000, exit}, "an unknown instruction at byte 0"},
        {{0xC0000000, 1}, "an instruction without its operand at byte 0"},
        {{0xB6000005, exit}, "a branch to where no instruction begins at byte 0"},
        {{0xB67FFFFE, exit}, "a branch to where no instruction begins at byte 0"},
        {{0xC0060000, 99999, exit}, "a text that does not exist at byte 0"},
        {{pushShort, add, exit}, "takes more from the stack than there is at byte 4"},
        {{pushShort, 0x9C050000}, "takes half a value from the stack at byte 4"},
        {{0xBB000000, exit}, "the end of a with-block that was not begun at byte 0"},
        {{pushShort, 0xB6FFFFFF & 0xB67FFFFF}, "a stack that grows with every turn of a loop"},
        {{0xD9020002, 0, exit}, "a call with more arguments than there are at byte 0"},
    };
    for (const auto& [words, fault] : streams)
        EXPECT_THAT(RunWords(words), HasSubstr(fault));
    EXPECT_EQ(RunWords({pushShort, 0x9C020000}), "1");
    // What is unknown takes the next instruction for its operand, where a branch leads.
    EXPECT_THAT(RunWords({0xB6000002, 0x73020000, exit}), HasSubstr("an unknown instruction at byte 8"));
}

TEST(Code, DamageHarmsNobodyWhereNoCodeComes) {
    Program world({{"any", "exit.i"}}, {});
    const uint32_t pushShort = 0x840F0001, isEqual = 0x15220300, overReturn = 0xB8000003, ret = 0x9C020000;
    const std::vector<uint32_t> damaged[] = {
        {0x33000000}, {0x73020000, 1}, {0xB6000005}, {0xC0060000, 99999}, {0xC0000000, 1}};
    for (const std::vector<uint32_t>& instruction : damaged) {
        std::vector<uint32_t> words = {pushShort, pushShort, isEqual, overReturn, pushShort, ret};
        words.insert(words.end(), instruction.begin(), instruction.end());
        EXPECT_EQ(RunWords(words), "1");
        words[1] = 0x840F0002;
        EXPECT_THAT(RunWords(words), HasSubstr("at byte 24"));
    }
}

TEST(Code, EndlessRecursionEndsWithAMessage) {
    Program program({{"deeper", "push.i.e 1\nconv.i.v\ncall.i deeper 1\nret.v"}}, {});
    EXPECT_EXIT(program.Answer("deeper"), testing::ExitedWithCode(1), "");
}

TEST(Code, ListingsShowTheAssemblersWords) {
    Program program({{"shown", R"(
            push.i.e -3
            pop.v.i self.speed
        again:
            push.v self.speed
            push.d 1.5
            set.d.v <
            bf again
            push.s "done"
            conv.s.v
            call.i @@throw@@ 1
            ret.v)"}},
                    {});
    TErrStreamConsole console;
    VM_DumpCode(*EntryOf("shown").buffer, console);
    std::vector<std::string> lines;
    std::istringstream text(console.Text());
    for (std::string line; std::getline(text, line);)
        lines.push_back(line.substr(11)); // without the address
    ASSERT_EQ(lines.size(), 10u);
    EXPECT_EQ(lines[0], "00000000 : fdff0f84                 push.i.e  -3");
    EXPECT_THAT(lines[1], HasSubstr("pop.v.i   $speed$"));
    EXPECT_THAT(lines[3], HasSubstr("push.d    1.500000"));
    EXPECT_THAT(lines[5], HasSubstr("bf        0x0000000c"));
    EXPECT_THAT(lines[6], HasSubstr("push.s    \"done\""));
    EXPECT_THAT(lines[8], HasSubstr("call.i    @@throw@@"));
    EXPECT_STREQ(VM_OpcodeName(VMOP_BREAK, 0xFFFFFFFD), "popaf");
}

TEST(Code, PlacesInTheCodeHaveSourceLines) {
    const char* source = "first\nsecönd\n#line helper 10\ncalled\nlast";
    const int32_t table[] = {4, 0, 8, 6, 16, 30, 24, 37, 32, 999};
    VMBuffer lines;
    lines.code = reinterpret_cast<uint8_t*>(const_cast<int32_t*>(table));
    lines.size = sizeof(table);
    const auto at = [&](int offset) {
        std::string name;
        const LineTableEntry* entry = Debug_FindLineEntry(&lines, offset);
        const int line = Debug_GetSourceLine(entry, source, &name);
        return name + ":" + std::to_string(line) + " " + Debug_GetSourceLineText(entry, source);
    };
    EXPECT_EQ(at(0), ":-1 <unknown source line>");
    EXPECT_EQ(at(4), ":1 first");
    EXPECT_EQ(at(15), ":2 secönd");
    EXPECT_EQ(at(16), "helper:11 called");
    EXPECT_EQ(at(1000), "helper:12 last");
    Debug_ForgetSourceLines();
}

TEST(Code, ErrorsTellTheLineThatRead) {
    Program program({{"reads", "push.l.v local.a\npush.i.e 1\nconv.i.v\nadd.v.v\nret.v"}}, {});
    // One line for each instruction; the sum is what fails, but the first line is what is wrong.
    const int32_t table[] = {0, 0, 8, 2, 12, 4, 16, 6, 20, 8};
    CCode& entry = EntryOf("reads");
    entry.source = "a\nb\nc\nd\ne\n";
    entry.lineTable = std::make_unique<VMBuffer>();
    entry.lineTable->code = reinterpret_cast<uint8_t*>(const_cast<int32_t*>(table));
    entry.lineTable->size = sizeof(table);
    try {
        program.Call("reads");
        FAIL();
    } catch (const WZZVLException& error) {
        EXPECT_EQ(error.Value().object->GetVarByName("line").real, 1);
        EXPECT_THAT(error.what(), HasSubstr("local variable a("));
    }
    Debug_ForgetSourceLines();
}

TEST(Code, DebuggerSeesCallsAndSharesLocals) {
    static std::string seen;
    const auto look = [](RValue&, CInstance*, CInstance*, int, RValue*) {
        VMCallView calls[3];
        const size_t count = VM_Calls(calls);
        seen = std::to_string(count) + " " + Program::TextOf(calls[0].arguments[0]) + " " +
               Program::TextOf(*VM_Locals(calls[0]).at(0).second);
        // What a watch would run: read the local, write it, leave a value behind.
        packer::GameBuilder none;
        const int id = Code_Variable_Lookup("inner");
        const uint32_t reference = VMREF_KIND_IN_WORD | VMREF_NO_INDEX | static_cast<uint32_t>(id);
        uint32_t words[] = {0xC0050000 | (VMKIND_LOCAL & 0xFFFF),
                            reference,
                            0x840F0001,
                            0x0C520000,
                            0x45550000 | (VMKIND_LOCAL & 0xFFFF),
                            reference,
                            0xC0050000 | (VMKIND_LOCAL & 0xFFFF),
                            reference};
        VMBuffer code;
        code.code = reinterpret_cast<uint8_t*>(words);
        code.size = sizeof(words);
        ScopedValue answer;
        VM_RunDebugCode(code, {}, GlobalObject, GlobalObject, answer);
        seen += " " + Program::TextOf(answer);
    };
    Program program(
        {{"inner",
          "arguments 1\npush.i.e 6\npop.v.i local.inner\ncall.i look 0\npopz.v\npush.l.v local.inner\nret.v"},
         {"outer", "push.i.e 3\nconv.i.v\ncall.i inner 1\nret.v"}},
        {{"look", look}});
    EXPECT_EQ(program.Answer("outer"), "7");
    EXPECT_EQ(seen, "2 3 6 7");
}

TEST(Code, TracedCodeDoesTheSame) {
    Program program({{"work", R"(
            push.i.e 0
            pop.v.i local.i
        next:
            push.l.v local.i
            push.i.e 10
            set.i.v <
            bf end
            push.l.v local.i
            push.l.v local.i
            push.i.e 1
            add.i.v
            pop.v.v local.i
            popz.v
            b next
        end:
            push.l.v local.i
            ret.v)"}},
                    {});
    CCode& entry = EntryOf("work");
    entry.buffer->Prepare();
    VMFunction* traced = entry.buffer->decoded->FunctionOf(entry, VMLocalsPlace::inFrame, {.debugger = true});
    ScopedValue result;
    VM_PauseRequested = true;
    {
        VMRun run(&result, 0, nullptr);
        run.Run({.entry = &entry, .function = traced, .self = GlobalObject, .other = GlobalObject});
    }
    EXPECT_EQ(Program::TextOf(result), "10");
    EXPECT_FALSE(VM_PauseRequested);
}
