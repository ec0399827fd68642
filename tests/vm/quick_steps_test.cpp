// The quick steps are short cuts: whatever they are given, code must do what it does without them.
#include <gmock/gmock.h>

#include <cmath>

#include "support/game_program.h"
#include "support/script_pieces.h"
#include "value/ref_array.h"
#include "vm/instructions.h"
#include "vm/operators/operators.h"
#include "vm/upcalls.h"

using namespace pieces;
using testing::HasSubstr;

namespace {

const Place A = Local("a"), B = Local("b"), I = Local("i");

std::vector<ScopedValue> Samples() {
    std::vector<ScopedValue> samples;
    for (double number : {0.0, -0.0, 1.0, 3.0, -7.0, 2.5, 0.3, 70.0, 5e9, -1e19, HUGE_VAL, std::nan("")})
        samples.push_back(ScopedValue::Owning(RValue::Real(number)));
    for (const RValue& value :
         {RValue::Bool(true), RValue::Int32(3), RValue::Int64(-7), RValue::Undefined(), RValue::String("3"),
          RValue::String("three"), RValue::String(""), RValue::Array(RefDynamicArrayOfRValue_Create())})
        samples.push_back(ScopedValue::Owning(value));
    return samples;
}

// With its kind and the sign of a zero.
template<class Compute> std::string Outcome(Compute compute) {
    try {
        const ScopedValue value = compute();
        if (value.kind != VALUE_REAL) return RValue_KindName(value) + (" " + Program::TextOf(value));
        return std::isnan(value.real) ? "NaN" : testing::PrintToString(value.int64);
    } catch (const WZZVLException& error) {
        return error.what();
    }
}

RValue Copy(const RValue& value) { return ScopedValue::CopyOf(value).Take(); }

// A script that fails leaves its arguments to the caller.
ScopedValue RunWith(const RValue& first, const RValue& second) {
    ScopedValue result, copies[] = {ScopedValue::CopyOf(first), ScopedValue::CopyOf(second)};
    ArgumentList list{2, copies};
    Script_Perform(Script_FindByName("run"), GlobalObject, GlobalObject, list.count, result, list);
    return result;
}

} // namespace

TEST(QuickSteps, OperatorsFollowTheRulesForAllOperands) {
    struct Operator {
        const char* name;
        uint8_t opcode;
        const char* comparison = "";
        int mode = 0;
    };
    const Operator operators[] = {{"add", VMOP_ADD},          {"sub", VMOP_SUB},
                                  {"mul", VMOP_MUL},          {"div", VMOP_DIV},
                                  {"rem", VMOP_REM},          {"mod", VMOP_MOD},
                                  {"and", VMOP_AND},          {"or", VMOP_OR},
                                  {"xor", VMOP_XOR},          {"shl", VMOP_SHL},
                                  {"shr", VMOP_SHR},          {"set", VMOP_SET, "<", 1},
                                  {"set", VMOP_SET, "==", 3}, {"set", VMOP_SET, "!=", 4},
                                  {"set", VMOP_SET, ">=", 5}};
    struct Operand {
        Expression code;
        VMDataType type;
        ScopedValue constant;
    };
    const Operand operands[] = {{Argument(0), VMTYPE_VARIABLE},
                                {Argument(1), VMTYPE_VARIABLE},
                                {3, VMTYPE_INT32, ScopedValue::Owning(RValue::Int32(3))},
                                {2.5, VMTYPE_DOUBLE, ScopedValue::Owning(RValue::Real(2.5))},
                                {"3", VMTYPE_STRING, ScopedValue("3")}};
    constexpr std::pair<int, int> PAIRS[] = {{0, 1}, {0, 2}, {2, 1}, {0, 3}, {3, 1}, {0, 4}};

    for (const Operator& tried : operators) {
        for (const auto& [l, r] : PAIRS) {
            const Expression computed =
                Binary(tried.name, operands[l].code, operands[r].code, tried.comparison);
            // A comparison is made twice: for a branch, and for its value.
            const Statements code =
                tried.mode ? Statements{Set(A, computed), If(computed, {Return(A * 2 - 1)}, {Return(A * 2)})}
                           : Statements{Set(A, "old"), Set(A, computed), Return(A)};
            Program program({{"run", Body(2, code)}});
            const uint32_t word =
                tried.opcode << 24 | operands[l].type << 20 | operands[r].type << 16 | tried.mode << 8;
            const std::vector<ScopedValue> samples = Samples();
            for (size_t pair = 0; pair < samples.size() * samples.size(); ++pair) {
                const RValue &first = samples[pair / samples.size()],
                             &second = samples[pair % samples.size()];
                if ((l != 0 && &first != &samples[0]) || (r != 1 && &second != &samples[0])) continue;
                const RValue &left = l == 0 ? first : operands[l].constant,
                             &right = r == 1 ? second : operands[r].constant;
                if (tried.opcode == VMOP_MUL && left.real == 5e9) continue; // too many copies of a text
                const auto byRules = [&] {
                    if (tried.mode) return ScopedValue::Owning(RValue::Real(VM_Compare(word, left, right)));
                    return ScopedValue::Owning(
                        (tried.opcode <= VMOP_SUB ? VM_Arithmetic : VM_Bitwise)(word, left, right));
                };
                ASSERT_EQ(Outcome([&] { return RunWith(first, second); }), Outcome(byRules))
                    << Program::TextOf(left) << " " << tried.name << tried.comparison << " "
                    << Program::TextOf(right);
            }
        }
    }
}

TEST(QuickSteps, BuiltinsAnswerAndFailAsTheirRoutinesDo) {
    const std::pair<const char*, int> functions[] = {{"sqrt", 1},
                                                     {"round", 1},
                                                     {"string", 1},
                                                     {"ord", 1},
                                                     {"is_real", 1},
                                                     {"array_length", 1},
                                                     {"array_pop", 1},
                                                     {"max", 2},
                                                     {"string_char_at", 2},
                                                     {"ds_list_size", 1},
                                                     {"ds_list_find_value", 2},
                                                     {"ds_queue_head", 1},
                                                     {"ds_grid_width", 1}};
    for (const auto& [name, count] : functions) {
        const Expressions given =
            count == 1 ? Expressions{Argument(0)} : Expressions{Argument(0), Argument(1)};
        Program program({{"run", Body(2, {Return(Call(name, given))})},
                         {"fill", Body(0, {Set(A, Call("ds_list_create")),
                                           Do(Call("ds_list_add", {A, "first", 2})), Return(A)})},
                         {"end", Body(1, {Do(Call("ds_list_destroy", {Argument(0)}))})}});
        ASSERT_TRUE(Function_FindQuickForm(Function_FindBuiltin(name)->routine, count)) << name;
        const ScopedValue list = program.Call("fill");
        const std::vector<ScopedValue> samples = Samples();
        for (const RValue& first : samples) {
            for (const RValue& second : samples) {
                const auto byRoutine = [&] {
                    ScopedValue result;
                    RValue copies[] = {first, second}, *arguments[] = {&copies[0], &copies[1]};
                    const auto id = static_cast<int>(Function_FindBuiltin(name) - BuiltinFunctions.data());
                    Function_CallBuiltin(nullptr, nullptr, result, count, id, arguments);
                    return result;
                };
                ASSERT_EQ(Outcome([&] { return RunWith(first, second); }), Outcome(byRoutine))
                    << name << " " << Program::TextOf(first) << ", " << Program::TextOf(second);
            }
        }
        program.Call("end", {list});
    }
}

TEST(QuickSteps, JoinedConditionsDecideAlikeAsJumpsAndAsValues) {
    const Place a = Argument(0), b = Argument(1), c = Argument(2);
    const auto condition = [&] { return (!(a && b > 0) || Equal(c, 1)) && !(!a && !c); };
    Program program({{"jumps", Body(3, {If(condition(), {Return(1)}), Return(0)})},
                     {"keeps", Body(3, {Set(A, condition()), Return(A + 0)})}});
    for (int bits = 0; bits < 8; ++bits) {
        const bool x = bits & 1, y = bits & 2, z = bits & 4;
        for (const char* script : {"jumps", "keeps"})
            EXPECT_EQ(program.Call(script, {RValue::Real(x), RValue::Real(y), RValue::Real(z)}).real,
                      (!(x && y) || z) && (x || z))
                << script << " " << bits;
    }
}

TEST(QuickSteps, ALocalThatOnlySomeWaysSetIsStillChecked) {
    // The way that sets it is translated first, and the read stands behind two joins.
    Program program({{"run", Body(1, {If(Argument(0), {Set(A, "set")}, {Set(B, 0)}),
                                      For(I, 0, 2, {Set(B, I)}), Return(Call("typeof", {A}))})}});
    EXPECT_EQ(program.Answer("run", {RValue::Real(1)}), "string");
    EXPECT_THAT(program.Answer("run", {RValue::Real(0)}), HasSubstr("not set before reading it"));
}

TEST(QuickSteps, SharedArraysAreCopiedBeforeTheyAreWritten) {
    const auto asOwner = [](int owner) { return "push.i.e " + std::to_string(owner) + "\nsetowner\n"; };
    for (const Place& place : {A, Self("a"), Global("a"), B("a")}) {
        const auto writes = [&](const Place& element) {
            return Body(0, {Set(B, Call("@@NewObject@@")), asOwner(1), Set(place, Array({Array({1}), 2})),
                            Set(Local("kept"), place), asOwner(2), Set(element, 9),
                            Return(Array({Local("kept")[1], place}))});
        };
        Program program({{"flat", writes(place[1])}, {"nested", writes(place[1][0])}});
        EXPECT_EQ(program.Answer("flat"), "[ 2,[ [ 1 ],9 ] ]") << place.variable;
        EXPECT_EQ(program.Answer("nested"), "[ 2,[ [ 1 ],[ 9 ] ] ]") << place.variable;
    }
}

TEST(QuickSteps, TextsAreCountedOnEveryWayAndAfterAnError) {
    const Place text = Argument(0), thing = Local("thing");
    const Statements uses = {
        Set(thing, New("holder", {text})),
        Set(A, Array({0, Array({0})})),
        For(I, 0, 3,
            {Set(A[0], thing("kept")), Set(A[1][0], A[0]),
             Set(thing("kept"), CallMethod(thing, "same", {A[1][0]})),
             Set(B, Call("string", {thing("kept")})), If(Equal(thing("kept"), "other"), {Return(0)}),
             Do(Call("string_length", {A[0]}))}),
        Set(A[0], 0),
        Set(A[1][0], 0),
        Set(thing("kept"), 0)};
    Program program({{"holder", Body(1, {StaticMethods({"same"}), Set(Self("kept"), text)}), true},
                     {"same", Body(1, {Return(text)})},
                     {"run", Body(1, uses)},
                     // The index is no intermediate value, though its place held the text a moment ago.
                     {"fails", Body(1, {Joined(uses), Set(B, Call("same", {text})), Return(A[I])})}});
    const ScopedValue given("text");
    EXPECT_EQ(program.Answer("run", {Copy(given)}), "undefined");
    EXPECT_EQ(given.string->Holders(), 1);
    ScopedValue argument = ScopedValue::CopyOf(given); // stays with the caller when the script fails
    EXPECT_THAT(program.Answer("fails", {argument}), HasSubstr("out of range"));
    EXPECT_EQ(given.string->Holders(), 2);
}

TEST(QuickSteps, TheCollectorKnowsWhatTheyStore) {
    const Place old = Global("old");
    const auto young = [](int mark) { return New("holder", {mark}); };
    Program program({{"holder", Body(1, {Set(Self("kept"), Argument(0))}), true},
                     {"make", Body(0, {Set(old, young(0)), Set(old("list"), Array({0, Array({0})}))})},
                     {"store", Body(0, {Set(old("kept"), young(1)), Set(old("added"), young(2)),
                                        Set(old("list")[0], young(3)), Set(old("list")[1][0], young(4))})},
                     {"look", Body(0, {For(I, 0, 9, {Do(young(7))}), Set(A, old("list")[1][0]),
                                       Return(Array({old("kept")("kept"), old("added")("kept"),
                                                     old("list")[0]("kept"), A("kept")}))})}});
    program.Call("make");
    GC_Collect();
    GC_Collect();
    program.Call("store");
    GC_CollectGenerations(0);
    GC_CollectGenerations(0);
    EXPECT_EQ(program.Answer("look"), "[ 1,2,3,4 ]");
}
