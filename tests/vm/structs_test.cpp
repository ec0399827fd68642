// Programs that work with structs, methods and arrays.
#include <cmath>

#include <gmock/gmock.h>

#include "script/variables.h"
#include "support/game_program.h"
#include "support/script_pieces.h"
#include "value/ref_array.h"
#include "value/upcalls.h"
#include "vm/instructions.h"

using testing::HasSubstr;

namespace {

// A method value with a captured scope, which the engine can give to game code.
void MakeClosure(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = args[0];
    Function_BindId(result);
    RValue_GetMethod(result)->scope = RValue::Object(args[1].object);
}
void Length(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(args[0].array->length);
}

const std::initializer_list<TestFunction> FUNCTIONS = {{"make_closure", MakeClosure}, {"length", Length}};

std::string Number(int number) { return "push.i.e " + std::to_string(number) + "\nconv.i.v\n"; }

} // namespace

TEST(Structs, ConstructorsMethodsAndStatics) {
    Program program(
        {
            {"animal", R"(
                arguments 1
                    isstaticok
                    bt ready
                    push.i.e 0
                    pop.v.i static.made
                    setstatic
                ready:
                    push.v static.made
                    push.i.e 1
                    add.i.v
                    pop.v.v static.made
                    push.v slot.0
                    pop.v.v self.name
                    push.i function describe
                    conv.i.v
                    pop.v.v self.tell
                    exit.i)",
             true},
            {"cat", R"(
                    push.s "cat"
                    conv.s.v
                    call.i animal 1
                    popz.v
                    push.i.e 4
                    pop.v.i self.legs
                    exit.i)",
             true},
            {"describe", R"(
                    push.v self.name
                    push.s " with "
                    add.s.v
                    push.v self.legs
                    conv.v.s
                    add.s.v
                    ret.v)"},
            {"made", "push.v static.made\nret.v"},
            {"main", R"(
                    push.i function cat
                    conv.i.v
                    call.i @@NewZVLObject@@ 1
                    pop.v.v local.tom
                    push.i function cat
                    conv.i.v
                    call.i @@NewZVLObject@@ 1
                    pop.v.v local.kit
                    push.s "kitten"
                    conv.s.v
                    push.l.v local.kit
                    pop.v.v value.name
                    push.l.v local.tom          ; self of the call
                    push.l.v local.tom
                    push.v value.tell           ; its method
                    call.v 0
                    push.s ", "
                    add.s.v
                    push.l.v local.kit
                    push.l.v local.kit
                    push.v value.tell
                    call.v 0
                    add.v.v
                    ret.v)"},
            {"with_struct", R"(
                    push.i function cat
                    conv.i.v
                    call.i @@NewZVLObject@@ 1
                    pop.v.v local.tom
                    push.l.v local.tom
                    push.i.e -9
                    pushenv leave
                inside:
                    push.i.e 3
                    pop.v.i self.legs
                    push.i.e 1
                    pop.v.i other.seen
                leave:
                    popenv inside
                    push.l.v local.tom
                    push.v value.legs
                    push.g.v global.seen
                    add.v.v
                    ret.v)"},
            {"not_callable", "push.i.e 1\nconv.i.v\npush.s \"x\"\nconv.s.v\ncall.v 0\nret.v"},
            {"not_set", "push.v self.nothing\nret.v"},
        },
        FUNCTIONS);
    EXPECT_EQ(program.Answer("main"), "cat with 4, kitten with 4");
    EXPECT_EQ(program.Answer("with_struct"), "4");
    EXPECT_EQ(program.Answer("not_callable"), "error: Invalid callv target #2");
    EXPECT_THAT(program.Answer("not_set"), HasSubstr(".nothing("));
}

TEST(Structs, ClosuresReachTheVariablesAroundThem) {
    Program program({{"counter", R"(
                    push.v outer.count
                    push.i.e 1
                    add.i.v
                    pop.v.v outer.count
                    push.v outer.count
                    ret.v)"},
                     {"main", R"(
                    push.i.e 5
                    conv.i.v
                    push.s "count"
                    conv.s.v
                    call.i @@NewObject@@ 2
                    pop.v.v local.scope
                    push.l.v local.scope
                    push.i function counter
                    conv.i.v
                    call.i make_closure 2
                    pop.v.v local.next
                    call.i @@This@@ 0
                    push.l.v local.next
                    call.v 0
                    popz.v
                    call.i @@This@@ 0
                    push.l.v local.next
                    call.v 0
                    ret.v)"}},
                    FUNCTIONS);
    EXPECT_EQ(program.Answer("main"), "7");
}

TEST(Structs, ArraysOfArrays) {
    // list[1] = 7, read back through an element, and one level further in
    const std::string fill = Number(7) + "push.i.e 1\npop.v.v local.list[]\n";
    const std::string nested = Number(9) + "push.i.e 2\npush.v &local.list[+]\npush.i.e 3\npopaf\n";
    Program program(
        {
            {"element", fill + "push.l.v local.list\npush.i.e 1\npushaf\nret.v"},
            {"old_form", fill + "push.i.e 1\npush.v local.list[]\nret.v"},
            {"old_form_of_locals", fill + "push.i.e 1\npush.l.v local.list[]\nret.v"},
            {"reference_to_local",
             fill + nested + "push.i.e 2\npush.l.v &local.list[+]\npush.i.e 3\npushaf\nret.v"},
            {"gap",
             fill + "push.l.v local.list\ncall.i length 1\npush.i.e 0\npush.v local.list[]\nadd.v.v\nret.v"},
            {"beyond", fill + "push.i.e 2\npush.v local.list[]\nret.v"},
            {"beyond_element", fill + "push.l.v local.list\npush.i.e 2\npushaf\nret.v"},
            {"nested", fill + nested + "push.l.v local.list\npush.i.e 2\npushaf\npush.i.e 3\npushaf\nret.v"},
            {"deeper",
             fill + Number(5) +
                 "push.i.e 2\npush.v &local.list[+]\npush.i.e 0\npushac\npush.i.e 1\npopaf\n"
                 "push.l.v local.list\npush.i.e 2\npushaf\npush.i.e 0\npushaf\npush.i.e 1\npushaf\nret.v"},
            {"of_self", Number(3) + "push.i.e 4\npop.v.v self.list[]\n" + Number(6) +
                            "push.i.e 5\npush.v &self.list[+]\npush.i.e 0\npopaf\npush.v self.list\nret.v"},
            // An index that is worked out while its array loses the element
            {"lost", fill + nested + Number(1) + "push.i.e 2\npush.v &local.list[+]\n" +
                         "push.i.e 0\npop.v.i local.list\npush.i.e 3\npopaf\nexit.i"},
            {"no_reference", fill + Number(1) + "push.l.v local.list\npush.i.e 0\npopaf\nexit.i"},
            {"no_array", "push.i.e 3\npop.v.i local.list\npush.l.v local.list\npush.i.e 0\npushaf\nret.v"},
            {"copied", fill + "push.l.v local.list\npop.v.v local.copy\n" + "push.i.e 1\nsetowner\n" +
                           Number(8) +
                           "push.i.e 1\npop.v.v local.copy[]\npush.i.e 1\npush.v local.list[]\nret.v"},
            {"by_key", fill + Number(2) + "push.i.e 1\nconv.i.v\npush.l.v local.list\npopv.v.v\n" +
                           "push.i.e 1\nconv.i.v\npush.l.v local.list\npushv.v\nret.v"},
            {"index_high", "push.i.e 32000\nchkindex\npopz.i\nexit.i"},
            {"index_fine", "push.i.e 31999\nchkindex\nret.i"},
        },
        FUNCTIONS);
    EXPECT_EQ(program.Answer("element"), "7");
    EXPECT_EQ(program.Answer("old_form"), "7");
    EXPECT_EQ(program.Answer("old_form_of_locals"), "7");
    EXPECT_EQ(program.Answer("reference_to_local"), "9");
    EXPECT_EQ(program.Answer("gap"), "2");
    EXPECT_THAT(program.Answer("beyond"),
                HasSubstr("Push :: Execution Error - Variable Index [2] out of range [2] - -7.list("));
    EXPECT_EQ(program.Answer("beyond_element"), "error: Variable Index [2] out of range [2]");
    EXPECT_EQ(program.Answer("nested"), "9");
    EXPECT_EQ(program.Answer("deeper"), "5");
    EXPECT_EQ(program.Answer("of_self"), "[ 0,0,0,0,3,[ 6 ] ]");
    EXPECT_EQ(program.Answer("lost"), "undefined");
    EXPECT_EQ(program.Answer("no_reference"), "error: Array setup incorrect");
    EXPECT_EQ(program.Answer("no_array"), "error: trying to index a variable which is not an array");
    EXPECT_EQ(program.Answer("copied"), "7");
    EXPECT_EQ(program.Answer("by_key"), "2");
    EXPECT_EQ(program.Answer("index_high"), "error: Array index must be < 32000");
    EXPECT_EQ(program.Answer("index_fine"), "31999");
}

TEST(Structs, ValuesOnTheStack) {
    Program program({
        {"exchange", Number(1) + Number(2) + "pop.e.v 4\nsub.v.v\nret.v"},
        // The value goes below the reference to an element: a container and an index.
        {"under_reference", Number(1) + "push.i.e 5\n" + Number(9) + "pop.e.v 5\n" +
                                "conv.i.v\nadd.v.v\npop.v.v local.a\n" +
                                "push.i.e 10\npush.l.v local.a\nmul.v.i\nadd.v.v\nret.v"},
        {"blocks", Number(1) + Number(2) + Number(3) +
                       "dup.v exchange 1 2\npush.i.e 10\nmul.i.v\nadd.v.v\npush.i.e 10\n"
                       "mul.i.v\nadd.v.v\nret.v"},
        {"copies",
         "push.s \"a\"\nconv.s.v\npush.s \"b\"\nconv.s.v\ndup.v 2\nadd.v.v\nadd.v.v\nadd.v.v\nret.v"},
        {"unset", "push.i.e 1\npop.v.i local.a\npop.v.u local.a\npush.l.v local.a\nret.v"},
        {"nullish", "push.v self.nil\nisnullish\nconv.b.v\npop.v.v local.a\npopz.v\npush.l.v local.a\nret.v"},
    });
    GlobalObject->Add("nil", RValue::Undefined(), PROPERTY_NORMAL);
    EXPECT_EQ(program.Answer("exchange"), "1");
    EXPECT_EQ(program.Answer("under_reference"), "69");
    EXPECT_EQ(program.Answer("blocks"), "213");
    EXPECT_EQ(program.Answer("copies"), "abab");
    EXPECT_THAT(program.Answer("unset"), HasSubstr("not set before reading it."));
    EXPECT_EQ(program.Answer("nullish"), "1");
}

// As an integer such an index is the number that stands for the whole variable.
TEST(Structs, AnIndexThatIsNoNumberOfAnElementIsAnError) {
    using namespace pieces;
    const Place index = Argument(0), local = Local("a");
    for (const Place& place :
         {local, Self("a"), Global("a"), Local("b")("a"), Place("", "static.a"), Argument(1)}) {
        const auto tries = [&](const Expression& value, const Statement& use) {
            return Body(2, {Set(Local("b"), Call("@@NewObject@@")), Set(place, value),
                            Try({use, Set(place, "no error")}, Local("error"), {}), Return(place)});
        };
        Program program({{"write", tries(Array({1, 2}), Set(place[index], 9))},
                         {"write_inner", tries(Array({1, 2}), Set(place[index][0], 9))},
                         {"read", tries(Array({1, 2}), Set(Local("c"), place[index]))},
                         {"write_number", tries(5, Set(place[index], 9))}});
        for (const RValue& number :
             {RValue::Real(std::nan("")), RValue::Real(HUGE_VAL), RValue::Real(-HUGE_VAL), RValue::Real(3e9),
              RValue::Int64(int64_t{1} << 32)}) {
            const std::string what = " " + place.variable + " " + Program::TextOf(number);
            for (const char* script : {"write", "write_inner", "read"})
                EXPECT_EQ(program.Answer(script, {number}), "[ 1,2 ]") << script << what;
            EXPECT_EQ(program.Answer("write_number", {number}), "5") << what;
        }
    }
}

TEST(Structs, ACaughtErrorLeavesTheOwnerOfArraysAsItWas) {
    using namespace pieces;
    const Place mine = Local("mine"), kept = Local("kept");
    for (const char* function : {"debug_get_callstack", "@@throw@@"}) {
        Program program({{"run", Body(0, {"push.i.e 7\nsetowner\n", Set(mine, Array({1})), Set(kept, mine),
                                          Try({Do(Call(function, {1}))}, Local("error"), {}), Set(mine[0], 9),
                                          Return(kept)})}});
        EXPECT_EQ(program.Answer("run"), "[ 9 ]") << function;
    }
}

TEST(Structs, NumbersForSelfAndGlobalCanBeWrittenThrough) {
    using namespace pieces;
    const Place target = Local("target");
    Program program(
        {{"run", Body(1, {Set(target, Argument(0)), Set(target("found"), 1), Increase(target("found"), 1),
                          Set(target("list")[1], 3), Return(Array({Self("found"), Self("list")}))})}});
    ScopedValue self;
    Struct_NewValue(self);
    for (const int number : {VMKIND_SELF, VMKIND_OTHER}) // which are one here
        EXPECT_EQ(program.Answer("run", {RValue::Real(number)}, self.object), "[ 2,[ 0,3 ] ]");
    EXPECT_EQ(program.Answer("run", {RValue::Real(VMKIND_GLOBAL)}), "[ 2,[ 0,3 ] ]");
    EXPECT_THAT(program.Answer("run", {RValue::Real(VMKIND_NONE)}), HasSubstr("Unable to find any instance"));
}

TEST(Structs, ScriptExecuteTakesMethodValues) {
    using namespace pieces;
    const Place method = Local("method"), self = Local("self");
    const Statement make = Joined({Set(self, Call("@@NewObject@@", {"kept", 40})),
                                   Set(method, Call("method", {self, Function("adds")}))});
    Program program({{"adds", Body(1, {Return(Self("kept") + Argument(0))})},
                     {"run", Body(0, {make, Return(Call("script_execute", {method, 2}))})},
                     {"run_list", Body(0, {make, Return(Call("script_execute_ext", {method, Array({3})}))})},
                     {"exists", Body(0, {make, Return(Call("script_exists", {method}))})},
                     {"struct", Body(0, {make, Return(Call("script_execute", {self}))})}});
    EXPECT_EQ(program.Answer("run"), "42");
    EXPECT_EQ(program.Answer("run_list"), "43");
    EXPECT_EQ(program.Answer("exists"), "1");
    EXPECT_EQ(program.Answer("struct"), "error: Trying to execute non-existing script.");
}

// Arrays outlive the object that made them, and its memory is soon another's.
TEST(Structs, WhoeverIsBornWhereAnArraysMakerDiedWritesToACopy) {
    using namespace pieces;
    const Place stats = Global("stats"), own = Self("own");
    Program program({{"make", Set(stats, Array({10, 5})) + Set(own, stats) + Set(own[0], 11) + "exit.i\n"},
                     {"use", Set(own, stats) + Set(own[0], 9) + "exit.i\n"},
                     {"use_after_error", Try({Do(Call("@@throw@@", {1}))}, Local("error"), {}) +
                                             Set(own, stats) + Set(own[0], 9) + "exit.i\n"},
                     {"read", Return(stats)}});
    for (const char* use : {"use", "use_after_error"}) {
        ScopedValue maker, user;
        Struct_NewValue(maker);
        program.Call("make", {}, maker.object);
        EXPECT_EQ(program.Answer("read"), "[ 11,5 ]"); // its own, written in place
        WZObjectBase::Dispose(maker.object);
        Struct_NewValue(user);
        program.Call(use, {}, user.object);
        EXPECT_EQ(program.Answer("read"), "[ 11,5 ]") << use;
    }
}
