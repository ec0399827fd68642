// Calls take the careful way the first time, and short cuts from then on. Nobody must be able to tell which.
#include <gmock/gmock.h>

#include <cmath>

#include "support/game_program.h"
#include "support/script_pieces.h"
#include "value/comparison.h"
#include "value/ref_array.h"

using namespace pieces;

namespace {

const Place A = Local("a"), E = Local("e"), I = Local("i"), FIRST = Argument(0), SECOND = Argument(1);
const Expression STACK = Call("debug_get_callstack"), COUNT = {"push.b.v builtin.argument_count\n", 'v'};

Expression Execute(const std::string& script, Expressions arguments = {}) {
    arguments.insert(arguments.begin(), Function(script));
    return Call("script_execute", arguments);
}
Expression Struct(int kept) { return Call("@@NewObject@@", {"kept", kept}); }
Expression SelfOf(const Expression& method) { return Call("method_get_self", {method}); }
Expression ArgumentAt(const Expression& number) { return Place("", "argument")[number]; }

} // namespace

TEST(Shortcuts, LaterCallsDoWhatTheFirstOneDid) {
    const Place text = Global("text"), bound = Global("bound");
    const std::vector<packer::Script> scripts = {
        {"thing", Body(2, {Set(Self("kept"), Array({SECOND, COUNT, STACK})), Return(FIRST)}), true},
        {"heir", Body(0, {Do(Call("thing", {1, 2})), Do(Call("@@CopyStatic@@", {Function("thing")}))}), true},
        {"asks", Body(0, {Set(Self("kept"), Call("method_get_self", {bound}))}), true},
        {"nests", Body(1, {Set(Self("kept"), Execute("makes", {FIRST}))}), true},
        {"makes", Body(1, {Return(New("thing", {FIRST, 1, FIRST}))})},
        {"fails", Body(1, {Set(A, Array({FIRST})), Do(Call("@@throw@@", {STACK}))}), true},
        {"passes", Body(1, {Return(New("fails", {FIRST}))})},
        {"leaves", "arguments 1\n" + FIRST.code},
        {"exits", Body(1, {})},
        {"lists",
         Body(2, {Return(Array({COUNT, SECOND, Argument(2), ArgumentAt(COUNT - 1), ArgumentAt(9)}))})},
        {"sums", Body(0, {Set(A, 0), For(I, 0, COUNT, {Increase(A, ArgumentAt(I))}), Return(A)})},
    };
    const auto kept = [](const Expression& made) { return Place(made.code, "value.kept"); };
    const std::pair<Statements, const char*> cases[] = {
        {{Return(kept(New("thing", {text})))},
         R"([ undefined,2,[ "debug_get_callstack","@@NewZVLObject@@",0 ] ])"},
        {{Return(kept(New("heir")))}, R"([ 2,2,[ "debug_get_callstack","@@NewZVLObject@@",0 ] ])"},
        {{Return(kept(kept(New("nests", {text}))))},
         R"([ 1,3,[ "debug_get_callstack","@@NewZVLObject@@","script_execute","@@NewZVLObject@@",0 ] ])"},
        // A constructor is bound to nothing while it runs, and only then.
        {{Set(A, Call("@@NewObject@@", {"kept", 1})), Set(bound, Call("method", {A, Function("asks")})),
          Return(Array({kept(Call("@@NewZVLObject@@", {bound})), kept(Call("method_get_self", {bound}))}))},
         "[ undefined,1 ]"},
        {{Try({Do(Array({Execute("passes", {text}), text}))}, E, {Set(A, Array({E, STACK}))}), Return(A)},
         R"([ [ "debug_get_callstack","@@NewZVLObject@@","script_execute",0 ],[ "debug_get_callstack",0 ] ])"},
        {{Return(Array({Execute("leaves", {"left"}), Call("leaves", {text}), Execute("exits", {text})}))},
         R"([ "left",0,undefined ])"},
        {{Return(Array({Call("lists", {1}), CallValue(Function("lists"), {}), Execute("lists", {1, 2, 3})}))},
         "[ [ 2,undefined,undefined,undefined,undefined ],[ 2,undefined,undefined,undefined,undefined ],"
         "[ 3,2,3,3,undefined ] ]"},
        {{Set(A, Array({Function("sums"), Call("method", {-1, Function("exits")}), Function("sums")})),
          For(I, 0, 3, {Set(A[I], CallValue(A[I], {I, 10}))}), Return(A)},
         "[ 10,undefined,12 ]"},
        // A method is bound anew where it stands only if nobody else has it.
        {{Set(A, Call("method", {Struct(1), Call("method", {Struct(2), Function("sums")})})),
          Set(I,
              Call("method", {Struct(3), {Call("method", {Struct(4), A}).code + "dup.v\n" + E.store, 'v'}})),
          Return(Array({kept(SelfOf(A)), kept(SelfOf(I)), kept(SelfOf(E)),
                        SelfOf(Call("method", {UNDEFINED, Call("method", {Struct(5), A})}))}))},
         "[ 1,3,4,undefined ]"},
        {{Return(Call("@@NewZVLObject@@", {Function("sums"), text}))},
         "error: target function for 'new' must be a constructor"},
    };
    for (const auto& [statements, expected] : cases) {
        std::vector<packer::Script> all = scripts;
        all.push_back({"run", Body(0, statements)});
        Program program(all);
        const ScopedValue given("text");
        GlobalObject->Add("text", given, PROPERTY_NORMAL);
        for (int turn = 0; turn < 3; ++turn) {
            EXPECT_THAT(program.Answer("run"), testing::StartsWith(expected)) << turn;
            EXPECT_TRUE(!Frame_Chain() && !CurrentBuiltin && !GC_GetOwner()) << expected;
        }
        GC_Collect();
        EXPECT_EQ(given.string->Holders(), 2) << expected;
    }
}

TEST(Shortcuts, ASuppressedErrorEndsOnlyTheConstructor) {
    Program program({{"fails", Body(0, {Set(A, Self("missing"))}), true},
                     {"run", Body(0, {For(I, 0, 3, {Do(New("fails"))}), Return(I)})}});
    const ErrorSuppression quiet;
    EXPECT_EQ(program.Answer("run"), "3");
}

TEST(Shortcuts, ACircleOfConstructorsEndsLongBeforeItFillsTheMemory) {
    const Statement goesOn = If(FIRST > 0, {Set(Self("next"), New("link", {FIRST - 1}))});
    Program program(
        {{"link", Body(1, {goesOn}), true}, {"run", Body(1, {Do(New("link", {FIRST})), Return(1)})}});
    EXPECT_EQ(program.Answer("run", {RValue::Real(5000)}), "1");
    EXPECT_EXIT(program.Answer("run", {RValue::Real(500000)}), testing::ExitedWithCode(1), "");
}

TEST(Shortcuts, ASwitchFindsTheCaseThatItsComparisonsWould) {
    std::vector<std::pair<Expression, Statement>> cases;
    Statements comparisons;
    const Expressions keys = {3, -2, 4, 3, 7, 5.5, 6, 100000, 0, 1, 2, 8, "3"};
    for (int index = 0; index < static_cast<int>(keys.size()); ++index) {
        cases.emplace_back(keys[index], Return(index));
        comparisons.push_back(If(Equal(FIRST, keys[index]), {Return(index)}));
    }
    Program program({{"switches", Body(1, {Switch(FIRST, cases)})}, {"compares", Body(1, comparisons)}});
    std::vector<RValue> values = {
        RValue::Bool(true),  RValue::Int64(7),       RValue::Int64((1ll << 32) + 3), RValue::Int32(-2),
        RValue::Undefined(), RValue::Real(3.000001), RValue::Real(std::nan("")),     RValue::Real(100000)};
    for (double number = -3; number < 10; number += 0.5)
        values.push_back(RValue::Real(number));
    const double usual = Math_Epsilon;
    for (const double epsilon : {0.0, 0.5, 1.0, usual}) {
        Math_Epsilon = epsilon;
        for (const RValue& value : values)
            EXPECT_EQ(program.Answer("switches", {value}), program.Answer("compares", {value}))
                << Program::TextOf(value) << " within " << epsilon;
    }
}
