// Programs of some length, as a compiler would write them.
#include <gmock/gmock.h>

#include "script/errors.h"
#include "script/variables.h"
#include "support/game_program.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"

namespace {

// What the compiler writes for the parts of a try statement. An exception arrives on the stack.
std::string Open(const char* onCatch, const char* onFinally = nullptr) {
    const auto position = [](const char* label) {
        return label ? "push.i position " + std::string(label) + "\nconv.i.v\n" : "push.i.e -1\nconv.i.v\n";
    };
    return position(onFinally) + position(onCatch) + "call.i @@try_hook@@ 2\npopz.v\n";
}
const std::string CLOSE = "call.i @@try_unhook@@ 0\npopz.v\n";
const std::string END_CATCH = "call.i @@finish_catch@@ 0\npopz.v\n";
const std::string END_FINALLY = "call.i @@finish_finally@@ 0\npopz.v\n";

std::string Note(const char* text) {
    return "push.s \"" + std::string(text) + "\"\nconv.s.v\ncall.i note 1\npopz.v\n";
}
const std::string THROW = "push.s \"thrown\"\nconv.s.v\ncall.i @@throw@@ 1\npopz.v\n";

// What a program did, in order.
std::string Notes;

void NoteText(RValue&, CInstance*, CInstance*, int, RValue* args) { Notes += Program::TextOf(args[0]) + " "; }
void Raise(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Error_Raise("%s", Program::TextOf(args[0]).c_str());
}
void CountGiven(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    int set = 0;
    for (int i = 0; i < std::max(argc, 16); ++i)
        set += RValue_GetKind(args[i]) != VALUE_UNDEFINED;
    result = RValue::Real(argc * 10000 + set);
}
// Calls back, as sorting and iterating do.
void CallBack(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    RValue* rest[] = {&args[1]};
    Script_CallMethod(Caller_Object(self), Caller_Object(other), result, argc - 1, args[0], rest);
    Notes += "back ";
}

const std::initializer_list<TestFunction> FUNCTIONS = {
    {"note", NoteText}, {"raise", Raise}, {"count_given", CountGiven}, {"call_back", CallBack}};

std::string RunNoted(Program& program, const char* script, std::vector<RValue> arguments = {}) {
    Notes.clear();
    const std::string answer = program.Answer(script, std::move(arguments));
    return Notes + "= " + answer;
}

} // namespace

TEST(Programs, LoopsAndRecursion) {
    Program program({{"fib", R"(
            arguments 1
                push.v slot.0
                push.i.e 2
                set.i.v <
                bf again
                push.v slot.0
                ret.v
            again:
                push.v slot.0
                push.i.e 1
                sub.i.v
                call.i fib 1
                push.v slot.0
                push.i.e 2
                sub.i.v
                call.i fib 1
                add.v.v
                ret.v)"},
                     {"sum", R"(
            arguments 1
                push.i.e 0
                pop.v.i local.total
                push.i.e 0
                pop.v.i local.i
            next:
                push.v local.i
                push.v slot.0
                set.v.v <
                bf end
                push.l.v local.total
                push.l.v local.i
                push.i.e 2
                mul.i.v
                add.v.v
                pop.v.v local.total
                push.l.v local.i
                push.i.e 1
                add.i.v
                pop.v.v local.i
                b next
            end:
                push.l.v local.total
                ret.v)"},
                     // repeat keeps its count on the stack
                     {"repeat", R"(
            arguments 1
                push.s ""
                pop.v.s local.text
                push.v slot.0
                conv.v.i
                dup.i
                push.i.e 0
                set.i.i <=
                bt end
            again:
                push.l.v local.text
                push.s "*"
                add.s.v
                pop.v.v local.text
                push.i.e 1
                sub.i.i
                dup.i
                conv.i.b
                bt again
            end:
                popz.i
                push.l.v local.text
                ret.v)"}});
    EXPECT_EQ(program.Answer("fib", {RValue::Real(15)}), "610");
    EXPECT_EQ(program.Answer("sum", {RValue::Real(1000)}), "999000");
    EXPECT_EQ(program.Answer("repeat", {RValue::Real(3)}), "***");
    EXPECT_EQ(program.Answer("repeat", {RValue::Real(-3)}), "");
}

TEST(Programs, ArgumentsAndResults) {
    const std::string many = [] {
        std::string text;
        for (int i = 0; i < 1000; ++i)
            text += "push.i.e " + std::to_string(i) + "\nconv.i.v\n";
        return text;
    }();
    Program program(
        {{"second", "arguments 2\npush.v slot.1\nret.v"},
         {"too_few", "push.i.e 5\nconv.i.v\ncall.i second 1\nret.v"},
         {"too_many",
          "push.i.e 7\nconv.i.v\npush.i.e 6\nconv.i.v\npush.i.e 5\nconv.i.v\ncall.i second 3\nret.v"},
         {"last_of_many", "push.v slot.255\nret.v"},
         {"thousand", many + "call.i last_of_many 1000\nret.v"},
         {"thousand_built_in", many + "call.i count_given 1000\nret.v"},
         {"built_in", "push.i.e 5\nconv.i.v\npush.i.e 5\nconv.i.v\ncall.i count_given 2\nret.v"},
         {"ends", "push.i.e 1\npop.v.i local.a"},
         {"exits", "exit.i"},
         {"returns_number", "push.i.e 4\nret.i"},
         {"results",
          "call.i ends 0\ncall.i exits 0\ncall.i returns_number 0\ncall.i @@NewZVLArray@@ 3\nret.v"},
         {"writes", "arguments 1\npush.s \"new\"\npop.v.s slot.0\npush.s \"text\"\npop.v.s local.a\n"
                    "push.i.e 0\npop.v.i local.a\nexit.i"},
         {"missing", "push.i.e 1\nconv.i.v\ncall.i 99999 1\nret.v"},
         {"by_number", "push.i.e 8\nconv.i.v\npush.i function second\nconv.i.v\ncall.i 499999 2\nret.v"}},
        FUNCTIONS);
    EXPECT_EQ(program.Answer("too_few"), "undefined");
    EXPECT_EQ(program.Answer("too_many"), "6");
    EXPECT_EQ(program.Answer("thousand"), "744");
    EXPECT_EQ(program.Answer("thousand_built_in"), "10001000");
    EXPECT_EQ(program.Answer("built_in"), "20002");
    EXPECT_EQ(program.Answer("results"), "[ 4,undefined,0 ]");
    EXPECT_EQ(program.Answer("missing"),
              "error: attempting to call invalid function with script index 99999");
    EXPECT_EQ(program.Answer("by_number"), "undefined");

    // What a function writes into an argument reaches whoever gave it.
    ScopedValue argument("old"), result;
    VM_ArgumentArea = &argument;
    VM_ArgumentCount = 1;
    Code_Run(GlobalObject, GlobalObject,
             Script_Get(Script_FindByName("writes") - FIRST_SCRIPT_ID)->code.get(), result);
    VM_ArgumentArea = nullptr;
    VM_ArgumentCount = 0;
    EXPECT_STREQ(RValue_GetText(argument), "new");
    EXPECT_EQ(Program::TextOf(result), "undefined"); // a function that ends leaves the result alone
}

TEST(Programs, ExceptionsFindTheirHandlers) {
    const std::string caught = "pop.v.v local.e\n" + CLOSE + Note("caught") + END_CATCH;
    const std::string inner = Open("inner", "inner_last") + "call.i raises 0\npopz.v\n" + CLOSE +
                              "b inner_last\ninner:\npopz.v\n" + CLOSE + Note("inner") + END_CATCH +
                              "inner_last:\n" + Note("over") + END_FINALLY;
    Program program(
        {
            {"throws", "push.i.e 1\nconv.i.v\npop.v.v local.unused\n" + THROW + Note("never") + "exit.i"},
            {"raises", "push.s \"raised\"\nconv.s.v\ncall.i raise 1\nret.v"},
            {"quiet", "exit.i"},

            // The value of the exception; what was on the stack before the block stays there.
            {"catches", "push.s \"kept \"\n" + Open("handler") +
                            "push.s \"lost\"\ncall.i throws 0\nadd.v.s\npopz.v\n" + CLOSE +
                            "b end\nhandler:\n" + caught + "end:\npush.l.v local.e\nadd.v.s\nret.v"},
            {"catches_error", Open("handler") + "call.i raises 0\npopz.v\n" + CLOSE + "b end\nhandler:\n" +
                                  caught + "end:\npush.l.v local.e\npush.v value.message\nret.v"},
            // Through engine code that calls back.
            {"catches_deep", Open("handler") +
                                 "push.i function throws\nconv.i.v\ncall.i call_back 1\npopz.v\n" + CLOSE +
                                 "b end\nhandler:\n" + caught + "end:\npush.l.v local.e\nret.v"},

            {"finally_alone", Open(nullptr, "last") + "call.i throws 0\npopz.v\n" + CLOSE + "last:\n" +
                                  Note("finally") + END_FINALLY + Note("after") + "exit.i"},
            {"finally_quiet", Open(nullptr, "last") + "call.i quiet 0\npopz.v\n" + CLOSE + "last:\n" +
                                  Note("finally") + END_FINALLY + Note("after") + "exit.i"},
            {"outer", Open("handler") + "call.i finally_alone 0\npopz.v\n" + CLOSE + "b end\nhandler:\n" +
                          caught + "end:\npush.l.v local.e\nret.v"},
            // A catch block may run try statements of its own, and throw out of itself.
            {"nested", Open("handler") + "call.i throws 0\npopz.v\n" + CLOSE +
                           "b end\nhandler:\npop.v.v local.e\n" + CLOSE +
                           "call.i finally_quiet 0\npopz.v\ncall.i finally_quiet 0\npopz.v\n" +
                           Note("caught") + END_CATCH + "end:\npush.l.v local.e\nret.v"},
            {"second_throw", Open("handler") + Open("inner") + "call.i throws 0\npopz.v\n" + CLOSE +
                                 "b end\ninner:\npopz.v\n" + CLOSE + Note("inner") +
                                 "call.i raises 0\npopz.v\n" + END_CATCH + CLOSE + "b end\nhandler:\n" +
                                 caught + "end:\npush.l.v local.e\npush.v value.message\nret.v"},
            // A try statement that ended badly leaves nothing behind: no value on the stack of the loop
            // around it, no other self, and no handler that a later exception could come to.
            {"in_loop", "push.i.e 2\nagain:\n" + Open("handler", "outer_last") + Open(nullptr, "last") +
                            "push.v global.thing\npush.i.e -9\npushenv leave\ninside:\n" + THROW +
                            "leave:\npopenv inside\n" + CLOSE + "last:\npush.v self.mark\ncall.i note 1\n" +
                            "popz.v\n" + END_FINALLY + CLOSE + "b outer_last\nhandler:\n" + caught +
                            "outer_last:\n" + Note("finally") + END_FINALLY +
                            "push.i.e 1\nsub.i.i\ndup.i\nconv.i.b\nbt again\npopz.i\n" + THROW + "exit.i"},
            // Handlers with try statements inside: the inner exception is over, the outer one is not.
            {"in_catch", Open("handler") + THROW + CLOSE + "exit.i\nhandler:\npop.v.v local.e\n" + CLOSE +
                             inner + Note("caught") + END_CATCH + "exit.i"},
            {"in_finally", Open("handler") + Open(nullptr, "last") + "call.i throws 0\npopz.v\n" + CLOSE +
                               "last:\n" + inner + Note("finally") + END_FINALLY + CLOSE +
                               "exit.i\nhandler:\n" + caught + "push.l.v local.e\nret.v"},
            {"uncaught", "call.i throws 0\nret.v"},
            {"replaces", "arguments 1\npush.s \"new\"\npop.v.s slot.0\ncall.i raises 0\nret.v"},
            {"executes", "push.s \"a\"\npush.s \"b\"\nadd.s.s\nconv.s.v\npush.i function replaces\nconv.i.v\n"
                         "call.i script_execute 2\nret.v"},
            {"unset", Open("handler") + "push.l.v local.missing\npopz.v\n" + CLOSE + "exit.i\nhandler:\n" +
                          caught + "push.l.v local.e\npush.v value.message\nret.v"},
        },
        FUNCTIONS);
    EXPECT_EQ(RunNoted(program, "catches"), "caught = kept thrown");
    EXPECT_EQ(RunNoted(program, "catches_error"), "caught = raised");
    EXPECT_EQ(RunNoted(program, "catches_deep"), "caught = thrown");
    EXPECT_EQ(RunNoted(program, "finally_quiet"), "finally after = undefined");
    EXPECT_EQ(RunNoted(program, "outer"), "finally caught = thrown");
    EXPECT_EQ(RunNoted(program, "nested"), "finally after finally after caught = thrown");
    EXPECT_EQ(RunNoted(program, "second_throw"), "inner caught = raised");
    ScopedValue thing;
    JS_NewPlainObject(thing);
    GlobalObject->Add("thing", thing, PROPERTY_NORMAL);
    GlobalObject->AddString("mark", "own", PROPERTY_NORMAL);
    EXPECT_EQ(RunNoted(program, "in_loop"), "own caught finally own caught finally "
                                            "= error: Unable to find a handler for exception thrown\n");
    EXPECT_EQ(RunNoted(program, "in_catch"), "inner over caught = undefined");
    EXPECT_EQ(RunNoted(program, "in_finally"), "inner over finally caught = thrown");
    EXPECT_EQ(RunNoted(program, "uncaught"), "= error: Unable to find a handler for exception thrown\n");
    EXPECT_EQ(RunNoted(program, "executes"), "= error: raised");
    EXPECT_THAT(RunNoted(program, "unset"), testing::HasSubstr("local variable missing("));
    EXPECT_EQ(VM_ArgumentCount, 0);
}

// Compilers write finally blocks in several ways, and any of them may stand inside any other.
TEST(Programs, FinallyBlocksPassOnTheExceptionThatEnteredThem) {
    using Form = std::string (*)(const std::string& name, const std::string& body, const std::string& last);
    const Form forms[] = {
        // One copy for both ways, which leaves the exception where it lies.
        [](const std::string& name, const std::string& body, const std::string& last) {
            return Open(nullptr, name.c_str()) + body + name + ":\n" + CLOSE + last + END_FINALLY;
        },
        // The exception is popped first.
        [](const std::string& name, const std::string& body, const std::string& last) {
            return Open(nullptr, name.c_str()) + body + "b shared_" + name + "\n" + name +
                   ":\npopz.v\nshared_" + name + ":\n" + CLOSE + last + END_FINALLY;
        },
        // The normal way has its own copy, empty here, without the closing call and with it.
        [](const std::string& name, const std::string& body, const std::string& last) {
            return Open(nullptr, name.c_str()) + body + CLOSE + "b end_" + name + "\n" + name + ":\n" +
                   CLOSE + last + END_FINALLY + "popz.v\nend_" + name + ":\n";
        },
        [](const std::string& name, const std::string& body, const std::string& last) {
            return Open(nullptr, name.c_str()) + body + CLOSE + END_FINALLY + "b end_" + name + "\n" + name +
                   ":\npopz.v\n" + CLOSE + last + END_FINALLY + "end_" + name + ":\n";
        },
        // A catch block hooks the position again.
        [](const std::string& name, const std::string& body, const std::string& last) {
            return Open(("catch_" + name).c_str(), name.c_str()) + body + "b " + name + "\ncatch_" + name +
                   ":\npopz.v\n" + CLOSE + Open(nullptr, name.c_str()) + THROW + END_CATCH + name + ":\n" +
                   CLOSE + last + END_FINALLY;
        },
    };
    for (const Form& outer : forms) {
        for (const Form& inner : forms) {
            const std::string code = Open("handler") +
                                     outer("outer", THROW, inner("inner", "", "") + Note("finally")) +
                                     Note("never") + "exit.i\nhandler:\nret.v";
            Program program({{"run", code}}, FUNCTIONS);
            EXPECT_EQ(RunNoted(program, "run"), "finally = thrown")
                << &outer - forms << " " << &inner - forms;
        }
    }

    // A jump out of the block ends the exception: the last turn, which throws nothing, finds none waiting.
    const std::string unlessLast = "push.l.v local.turns\nconv.v.b\nbf ";
    for (const Form& form : {forms[0], forms[1]}) {
        const std::string code =
            "push.i.e 100\npop.v.i local.turns\nagain:\npush.l.v local.turns\npush.i.e 1\n"
            "sub.i.v\npop.v.v local.turns\n" +
            form("last", unlessLast + "quiet\n" + THROW + "quiet:\n", unlessLast + "stay\nb again\nstay:\n") +
            Note("after") + "exit.i";
        Program program({{"run", code}}, FUNCTIONS);
        EXPECT_EQ(RunNoted(program, "run"), "after = undefined");
    }
}

TEST(Programs, BuiltInsSurviveTheGameCodeThatTheyRun) {
    const auto reading = [](const std::string& function) {
        return "push.i function " + function +
               "\nconv.i.v\ncall.i @@NullObject@@ 0\ncall.i method 2\npush.s \"toString\"\nconv.s.v\n"
               "call.i @@NewObject@@ 2\n";
    };
    const auto caught = [](const std::string& code, const std::string& answer) {
        return Open("handler") + code + "exit.i\nhandler:\n" + answer + "ret.v";
    };
    const std::string two = "push.i.e 2\nconv.i.v\n";
    Program program(
        {{"xyz", "push.s \"xyz\"\nret.s"},
         {"abc", two + "call.i string_length 1\npopz.v\npush.s \"abc\"\nret.s"},
         {"throws", THROW},
         {"texts", two + reading("abc") + reading("xyz") + "call.i string_insert 3\nret.v"},
         {"stops", "call.i @@NewObject@@ 0\npop.v.v local.s\n" +
                       caught(two + reading("throws") + "push.l.v local.s\ncall.i variable_struct_set 3\n",
                              "push.l.v local.s\ncall.i variable_struct_names_count 1\n")},
         {"exhausts", caught("call.i exhaust 0\n", "push.v value.message\n")},
         {"removes", "push.s \"a\"\nconv.s.v\npush.v global.s\ncall.i variable_struct_remove 2\npopz.v\n"
                     "push.s \"b\"\nconv.s.v\npush.v global.s\ncall.i variable_struct_remove 2\npopz.v\n" +
                         two + "pop.v.v global.takes_the_cell\n" + two + "pop.v.v global.takes_the_other\n" +
                         "push.s \"gone\"\nret.s"},
         {"shrinks", "push.i function empty\nconv.i.v\ncall.i @@NewZVLObject@@ 1\npop.v.v global.s\n" +
                         reading("removes") + "push.v global.s\npop.v.v value.a\n" + reading("removes") +
                         "push.v global.s\npop.v.v value.b\npush.v global.s\nret.v"},
         {"empty", "exit.i", true}},
        {{"exhaust", [](RValue&, CInstance*, CInstance*, int, RValue*) { throw std::bad_alloc(); }}});
    EXPECT_EQ(program.Answer("texts"), "axyzbc");
    EXPECT_EQ(program.Answer("stops"), "0");
    EXPECT_EQ(program.Answer("exhausts"), "Memory allocation failed\n");
    EXPECT_THAT(program.Answer("shrinks"), testing::MatchesRegex("\\{ [ab] : gone \\}"));
}

TEST(Programs, AThrowOutOfAWithBlockGivesTheConstructorsSelfItsPrototypeBack) {
    Program program(
        {{"parent", "push.v global.visited\npush.i.e -9\npushenv end\neach:\n" + THROW + "end:\npopenv each",
          true},
         {"child", Open("handler") + "call.i parent 0\nexit.i\nhandler:\nret.v"}});
    ScopedValue self, visited, prototype;
    for (ScopedValue* value : {&self, &visited, &prototype})
        JS_NewPlainObject(*value);
    self.object->SetPrototype(prototype.object);
    GlobalObject->Add("visited", visited, PROPERTY_NORMAL);
    EXPECT_EQ(program.Answer("child", {}, self.object), "thrown");
    EXPECT_EQ(self.object->prototype, prototype.object);
    EXPECT_EQ(visited.object->prototype, nullptr);
}
