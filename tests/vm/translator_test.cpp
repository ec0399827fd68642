// Shapes of code in which the translator could lose track of what lies on the stack.
#include <gmock/gmock.h>

#include "support/game_program.h"
#include "support/listed_steps.h"
#include "support/script_pieces.h"

using testing::HasSubstr;

namespace {

std::string Integer(int number) { return "push.i.e " + std::to_string(number) + "\n"; }
std::string Number(int number) { return Integer(number) + "conv.i.v\n"; }
const std::string TEN_TWENTY = Number(20) + Number(10) + "call.i @@NewZVLArray@@ 2\n";

// global.yes ? 1 : 0
std::string Chosen(const std::string& label) {
    return "push.v global.yes\nconv.v.b\nbf no_" + label + "\n" + Integer(1) + "b " + label + "\nno_" +
           label + ":\n" + Integer(0) + label + ":\n";
}

// Whose array: how to name the whole of it, and the kind that an access to an element begins with.
struct Owner {
    std::string scope;
    int kind;
    std::string name = "a";

    std::string Target() const { return kind == -9 ? "push.v global.thing\n" : ""; }
    std::string Whole(const std::string& instruction) const {
        return Target() + instruction + " " + scope + "." + name + "\n";
    }
    std::string Begin(bool computed) const {
        return Target() +
               (computed ? Number(kind) + "pop.v.v self.kind\npush.v self.kind\nconv.v.i\n" : Integer(kind));
    }
};

// a[yes ? 1 : 0] = 7;  a[0] += yes ? 1 : 0;  global.old = a[yes ? 1 : 0]++;
std::string Accesses(const Owner& owner, bool computed) {
    const std::string element = " target." + owner.name + "[]\n", begin = owner.Begin(computed);
    const std::string words = owner.kind == -9 ? "6" : "2", below = owner.kind == -9 ? "10" : "6";
    return Number(7) + begin + Chosen("a") + "pop.v.v" + element + //
           begin + Integer(0) + "dup.i " + words + "\npush.v" + element + Chosen("b") + "add.i.v\npop.i.v" +
           element + begin + Chosen("c") + "dup.i " + words + "\npush.v" + element + "dup.v\npop.e.v " +
           below + "\n" + Integer(1) + "add.i.v\npop.i.v" + element + "pop.v.v global.old\n";
}

} // namespace

TEST(Translator, ElementsAreFoundAcrossBranchesAndExchanges) {
    const Owner owners[] = {{"local", -7},   {"self", -1},  {"global", -5},
                            {"static", -16}, {"value", -9}, {"argument", -15, "argument0"}};
    for (const Owner& owner : owners) {
        for (const bool computed : {false, true}) {
            // Twice, in a loop with a value below: a wrong guess about the stack shows there. The condition
            // is not 1, or it could pass for the index that takes its slot.
            const std::string code =
                "arguments 1\n" + Integer(3) + "pop.v.i global.yes\ncall.i @@NewObject@@ 0\n" +
                "pop.v.v global.thing\n" + TEN_TWENTY + owner.Whole("pop.v.v") + Integer(2) + "again:\n" +
                Number(0) + Accesses(owner, computed) + "popz.v\n" + Integer(1) +
                "sub.i.i\ndup.i\nconv.i.b\nbt again\npopz.i\n" + owner.Whole("push.v") +
                "push.v global.old\ncall.i @@NewZVLArray@@ 2\nret.v";
            Program program({{"run", code}});
            EXPECT_EQ(program.Answer("run"), "[ 7,[ 12,8 ] ]")
                << owner.scope << (computed ? ", computed" : "");
        }
    }
}

TEST(Translator, RowsAreWrittenWhereverTheirArrayLives) {
    const auto writes = [](const std::string& variable, const std::string& whole) {
        return Number(5) + Integer(0) + "push.v &" + variable + "[+]\n" + Integer(1) + "popaf\npush.v " +
               whole + "\nret.v";
    };
    Program program({{"undeclared", writes("argument0", "argument0")},
                     {"by_number", writes("argument.argument", "argument0")},
                     {"own_local", TEN_TWENTY + "pop.v.v local.a\n" + writes("own.a", "local.a")},
                     {"own_member", writes("own.b", "self.b")}});
    EXPECT_EQ(program.Answer("undeclared", {RValue::Real(0)}), "[ [ 0,5 ] ]");
    EXPECT_EQ(program.Answer("by_number", {RValue::Real(0)}), "[ 0,5 ]");
    EXPECT_EQ(program.Answer("own_local"), "[ [ 0,5 ],20 ]");
    EXPECT_EQ(program.Answer("own_member"), "[ [ 0,5 ] ]");
    EXPECT_THAT(program.Answer("undeclared"), HasSubstr("error: "));
}

TEST(Translator, LocalsWithoutAValueAreReportedWhereTheyAreRead) {
    const std::string start = Integer(1) + "pop.v.i local.n\n";
    Program program({
        // n + (u ? 2 : 3)
        {"chooses", start + "push.l.v local.n\npush.l.v local.u\nconv.v.b\nbf no\n" + Number(2) +
                        "b sum\nno:\n" + Number(3) + "sum:\nadd.v.v\nret.v"},
        // try { u == ++n } catch (e) { return n }
        {"counts",
         start + Number(-1) + "push.i position caught\nconv.i.v\ncall.i @@try_hook@@ 2\npopz.v\n" +
             "push.l.v local.u\npush.l.v local.n\n" + Integer(1) +
             "add.i.v\ndup.v\npop.v.v local.n\nset.v.v ==\nret.b\ncaught:\npush.l.v local.n\nret.v"},
    });
    EXPECT_THAT(program.Answer("chooses"), HasSubstr("local variable u("));
    EXPECT_EQ(program.Answer("counts"), "1");
}

// The switch keeps its value on the stack meanwhile, and the literal its elements.
TEST(Translator, HandlersAndBranchesFindWhatLiesBelow) {
    using namespace pieces;
    const Place caught = Local("caught");
    const Statement attempt = Try({Do(Call("@@throw@@", {"thrown"}))}, caught, {});
    const Expression chosen = {Chosen("first") + "conv.i.v\n", 'v'},
                     other = {Chosen("second") + "conv.i.v\n", 'v'};
    Program program(
        {{"in_switch", Switch(1, {{1, Switch(2, {{2, attempt}})}}) + Return(caught)},
         {"in_literal", Set(Global("yes"), 1) + Return(pieces::Array({7, chosen, 8, other, 9}))}});
    EXPECT_EQ(program.Answer("in_switch"), "thrown");
    EXPECT_EQ(program.Answer("in_literal"), "[ 7,1,8,1,9 ]");
}

TEST(Translator, StepsTakeNoDetours) {
    using namespace pieces;
    const Place a = Local("a"), i = Local("i"), list = Argument(0);
    const struct {
        const char* name;
        Statements code;
        std::vector<std::string> steps; // what stands behind them is for other ways through the code
    } cases[] = {
        {"a loop decides at its end, and joined conditions go where they lead",
         {For(i, 0, 10, {If((i > 3 && i < 8) || Equal(list[i], "x"), {Increase(a, i)})}), Return(a)},
         {"LOAD_LOCAL local.i, 0", //
          "JUMP_GREATER_EQUAL_NUMBER local.i, 10 -> 9", "JUMP_LESS_EQUAL_NUMBER local.i, 3 -> 4",
          "JUMP_LESS_NUMBER local.i, 8 -> 6", "GET_ELEMENT %0, argument0, local.i",
          "JUMP_NOT_EQUAL_TEXT %0, \"x\" -> 7", "ADD_LOCAL local.a, local.a, local.i as ADD_IN_PLACE",
          "ADD_NUMBER_LOCAL local.i, local.i, 1 as COUNT_THEN_LESS_NUMBER",
          "JUMP_LESS_NUMBER local.i, 10 -> 2", "CHECK_IS_SET local.a"}},
        {"operands are read where they stand",
         {Set(Self("b"), list[i] * Global("c")), Set(a, Call("max", {i, 2.5})), Return(a)},
         {"GET_ELEMENT %0, argument0, local.i", "GET_GLOBAL %1, global.c", "MUL %0, %0, %1",
          "SET_SELF_MEMBER %0, self.b", "CALL_QUICK_2 local.a, max, local.i, 2.5", "RETURN local.a"}},
        {"variables of objects are read by the step that uses them, unless another one needs them too",
         {Increase(Self("b"), 1), Increase(Global("c"), 1), If(Self("b") < 3, {Set(a, i - list("b"))}),
          Switch(Self("b"), {{1, Set(a, i)}}), Set(Self("d"), Self("b") + 1)},
         {"GET_SELF_MEMBER %0, self.b as ADD_TO_SELF_MEMBER", "ADD_NUMBER %0, %0, 1",
          "SET_SELF_MEMBER %0, self.b", "GET_GLOBAL %0, global.c as ADD_TO_GLOBAL", "ADD_NUMBER %0, %0, 1",
          "SET_GLOBAL %0, global.c", "GET_SELF_MEMBER %0, self.b as SELF_MEMBER_GREATER_EQUAL",
          "JUMP_GREATER_EQUAL_NUMBER %0, 3 -> 10", "GET_MEMBER %1, argument0, value.b as MINUS_MEMBER",
          "SUB_LOCAL local.a, local.i, %1", "GET_SELF_MEMBER %0, self.b", "JUMP_EQUAL_NUMBER %0, 1 -> 18",
          "DISCARD %0", "GET_SELF_MEMBER %0, self.b", "ADD_NUMBER %0, %0, 1", "SET_SELF_MEMBER %0, self.d"}},
    };
    for (const auto& [name, code, steps] : cases) {
        Program program({{"run", Body(1, code)}});
        std::vector<std::string> found = StepsOf("run");
        found.resize(steps.size());
        EXPECT_EQ(found, steps) << name;
    }
}
