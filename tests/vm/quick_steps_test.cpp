// The quick steps are short cuts: whatever they are given, code must do what it does without them.
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "support/game_program.h"
#include "support/played_game.h"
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
         {RValue::Bool(true), RValue::Int32(3), RValue::Int32(INT32_MIN), RValue::Int64(-7),
          RValue::Int64((1ll << 60) + 1), RValue::String("thrice"), RValue::Undefined(), RValue::String("3"),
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
ScopedValue RunWith(const RValue& first, const RValue& second, const std::string& script = "run") {
    ScopedValue result, copies[] = {ScopedValue::CopyOf(first), ScopedValue::CopyOf(second)};
    ArgumentList list{2, copies};
    Script_Perform(Script_FindByName(script.c_str()), GlobalObject, GlobalObject, list.count, result, list);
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
    const Operand operands[] = {
        {Argument(0), VMTYPE_VARIABLE},
        {Argument(1), VMTYPE_VARIABLE},
        {3, VMTYPE_INT32, ScopedValue::Owning(RValue::Int32(3))},
        {2.5, VMTYPE_DOUBLE, ScopedValue::Owning(RValue::Real(2.5))},
        {"3", VMTYPE_STRING, ScopedValue("3")},
        {{"push.l 3\n", 'l'}, VMTYPE_INT64, ScopedValue::Owning(RValue::Int64(3))},
        {{"push.l 3\nconv.l.v\n", 'v'}, VMTYPE_VARIABLE, ScopedValue::Owning(RValue::Int64(3))}};
    constexpr std::pair<int, int> PAIRS[] = {{0, 1}, {0, 2}, {2, 1}, {0, 3}, {3, 1},
                                             {0, 4}, {0, 5}, {5, 1}, {0, 6}, {6, 1}};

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

TEST(QuickSteps, RemaindersAreExactUpToTheLastBit) {
    Program program({{"run", Body(2, {Return(Argument(0) % Argument(1))})}});
    std::mt19937_64 random(1);
    const auto whole = [&] { return static_cast<double>(random() >> (12 + random() % 52)); };
    for (int turn = 0; turn < 20000; ++turn) {
        // Around a multiple, where a quotient that is rounded goes wrong.
        const double right = whole() + 1, multiple = std::floor(whole() / right) * right;
        for (const double left : {multiple, multiple + right - 1, multiple + right - 0.5, multiple + 0.1,
                                  std::nextafter(multiple, 0), std::nextafter(multiple, HUGE_VAL)})
            ASSERT_EQ(RunWith(RValue::Real(left), RValue::Real(right)).int64,
                      RValue::Real(std::fmod(left, right)).int64)
                << std::hexfloat << left << " mod " << right;
    }
}

// By way of another variable, counting and comparing are steps like any other.
TEST(QuickSteps, LoopsCountAlikeWithAnyCounterAndBound) {
    const Place bound = Argument(1);
    const auto loop = [](const Statement& count, const Expression& goesOn) {
        const std::string head = NewLabel();
        return Body(2, {Set(I, Argument(0)), Set(B, 0), head + ":\n",
                        If(goesOn, {Increase(B, 1), If(B < 9, {count, "b " + head + "\n"})}),
                        Return(Array({B, Call("typeof", {I}), I}))});
    };
    for (const char* comparison : {"<", "<=", ">=", ">"}) {
        for (const Expression& next : {I + 1, I - 2, I + 0.5}) {
            for (const Expression& limit : Expressions{bound, 3}) {
                const auto outcomes = [&](const Statement& count) {
                    Program program({{"run", loop(count, Binary("set", I, limit, comparison))}});
                    std::vector<std::string> all;
                    const std::vector<ScopedValue> samples = Samples();
                    for (const RValue& first : samples)
                        for (const RValue& second : samples)
                            all.push_back(Outcome([&] { return RunWith(first, second); }));
                    return all;
                };
                ASSERT_EQ(outcomes(Set(I, next)), outcomes(Set(A, next) + Set(I, A)))
                    << next.code << comparison << limit.code;
            }
        }
    }
}

// Variables of objects are read along with what is done with them, and locals are not.
TEST(QuickSteps, VariablesOfObjectsCalculateAndDecideAsLocalsDo) {
    const Expression given = Argument(1), choice = {"push.l 1\n", 'l'};
    const auto usesOf = [&](const Place& v) {
        const Place neighbour = {v.operands, v.variable + "2"};
        std::vector<Statements> uses = {
            {Set(neighbour, v + 1), Return(Array({v, neighbour}))},
            {Switch(v, {{1, Set(A, "one")}, {3, Set(A, "three")}}), Return(A)},
        };
        for (const Expression& next : {v + 1, v - 0.5, v * 3, v + choice, Expression(1) + v, given - 1})
            uses.push_back({Set(v, next), Return(v)});
        for (const Expression& result : {v + given, v - given, v * given, given + v, given - v, given * v,
                                         v - v, v % given, Expression(v.code + "dup.v\nmul.v.v\n", 'v')}) {
            uses.push_back({Return(result)});
            uses.push_back({Set(A, result), Return(A)});
        }
        Expressions conditions = {v, !v};
        for (const char* comparison : {"<", "<=", "==", "!=", ">=", ">"})
            for (const Expression& number : Expressions{3, choice})
                conditions.push_back(Binary("set", v, number, comparison));
        for (const Expression& condition : conditions)
            uses.push_back({If(condition, {Set(A, "yes")}), Return(A)});
        return uses;
    };
    const auto outcomes = [&](const Place& v) {
        // The last one leaves its value where the first intermediate value will be.
        const Statement start =
            Set(A, "no") + Set(B, Call("@@NewObject@@")) + Set(v, Argument(0)) + Set(Global("last"), 7);
        std::vector<packer::Script> scripts;
        for (const Statements& use : usesOf(v))
            scripts.push_back({"use" + std::to_string(scripts.size()), Body(2, {start, Joined(use)})});
        Program program(scripts);
        std::vector<std::string> all;
        const std::vector<ScopedValue> samples = Samples();
        for (size_t number = 0; number < scripts.size(); ++number) {
            const std::string use = "use" + std::to_string(number);
            for (const RValue& first : samples)
                for (const RValue& second : samples)
                    all.push_back(use + "(" + Program::TextOf(first) + ", " + Program::TextOf(second) +
                                  "): " + Outcome([&] { return RunWith(first, second, use); }));
        }
        return all;
    };
    const std::vector<std::string> expected = outcomes(I);
    for (const Place& v : {Self("v"), Global("v"), B("v")}) {
        const std::vector<std::string> found = outcomes(v);
        for (size_t index = 0; index < expected.size(); ++index)
            ASSERT_EQ(found[index], expected[index]) << v.variable;
    }
}

TEST(QuickSteps, CountingWithinAnExpressionGivesTheOldOrTheNewValue) {
    const auto after = [](const Place& i) {
        return Expression(i.code + "dup.v\npush.i 1\nadd.i.v\n" + i.store, 'v');
    };
    for (const Place& i : {I, Self("i"), Global("i")}) {
        const Expression before = {(i - 1).code + "dup.v\n" + i.store, 'v'};
        Program program(
            {{"run", Body(1, {Set(i, Argument(0)), Return(Array({i, before, i, after(i), after(i), i}))})}});
        // Arguments are computed from the last to the first.
        EXPECT_EQ(program.Answer("run", {RValue::Real(5)}), "[ 6,6,7,6,5,5 ]") << i.variable;
        EXPECT_EQ(program.Answer("run", {RValue::Int64(5)}), "[ 6,6,7,6,5,5 ]") << i.variable;
    }
    Program program({{"unset", Body(0, {If(Global("never"), {Set(I, 0)}), Return(after(I))})}});
    GlobalObject->AddReal("never", 0, PROPERTY_NORMAL);
    EXPECT_THAT(program.Answer("unset"), HasSubstr("not set before reading it"));
}

namespace {

// One structure of each kind, all with the number 0, a struct and an array; and all that they hold, as a
// text.
std::vector<packer::Script> ScriptsOfContainers() {
    Statements fill = {
        Set(Global("thing"), Call("@@NewObject@@", {"three", 3, "x", "text", "3", Array({1})})),
        Set(Global("row"), Array({1, "three", 2.5, 4})),
        Do(Call("random_set_seed", {7})),
        Do(Call("ds_grid_create", {4, 4})),
        Do(Call("ds_grid_set", {0, 1, 0, "three"})),
        Do(Call("buffer_create", {24, 0, 2})),
        Do(Call("buffer_write", {0, 11, "some text"}))};
    Statements dump = {
        Set(A, Call("string", {Array({Global("thing"), Global("row"), Call("random", {1}),
                                      Call("buffer_tell", {0}), Call("buffer_md5", {0, 0, -1})})})),
        Do(Call("buffer_delete", {0}))};
    for (const std::string kind : {"list", "map", "stack", "queue", "priority", "grid"}) {
        if (kind != "grid") fill.push_back(Do(Call("ds_" + kind + "_create")));
        dump.push_back(Increase(A, Call("ds_" + kind + "_write", {0})) +
                       Do(Call("ds_" + kind + "_destroy", {0})));
    }
    for (const Expression& value : Expressions{1, "three", 3, "3"})
        fill.push_back(Do(Call("ds_list_add", {0, value})) + Do(Call("ds_map_add", {0, value, value})) +
                       Do(Call("ds_stack_push", {0, value})) + Do(Call("ds_queue_enqueue", {0, value})));
    fill.push_back(Do(Call("ds_list_add", {0, 99})) + Do(Call("ds_list_mark_as_map", {0, 3})));
    return {{"fill", Body(0, fill)}, {"dump", Body(0, {Joined(dump), Return(A)})}};
}

// Mostly what the letter of a quick form asks for, and what names something that exists.
ScopedValue DrawArgument(std::mt19937& random, char letter, bool isFirst) {
    const RValue numbers[] = {
        RValue::Real(0),    RValue::Real(1),    RValue::Real(3),  RValue::Real(2.5),
        RValue::Real(-1),   RValue::Real(-0.0), RValue::Real(11), RValue::Real(std::nan("")),
        RValue::Bool(true), RValue::Int32(3),   RValue::Int64(1), RValue::Int64((1ll << 60) + 1),
        RValue::Undefined()};
    const char* texts[] = {"three", "3", "", "x", "@@new", "new", "gr\u00fcn"};
    if (random() % 8 == 0) letter = 'v';
    if (letter == 'v') letter = (isFirst ? "ntoa" : "nnnt")[random() % 4];
    if (letter == 't') return ScopedValue(texts[random() % std::size(texts)]);
    if (letter == 'o' || letter == 'a')
        return ScopedValue::CopyOf(GlobalObject->GetVarByName(letter == 'o' ? "thing" : "row"));
    return ScopedValue::Owning(numbers[isFirst && random() % 3 ? 0 : random() % std::size(numbers)]);
}

} // namespace

TEST(QuickSteps, BuiltinsAnswerFailAndStoreAsTheirRoutinesDo) {
    struct Form {
        std::string name, parameters;
        int id;
    };
    std::vector<Form> forms;
    std::vector<packer::Script> scripts = ScriptsOfContainers();
    if (Program program(scripts); true)
        for (int id = 0; id < std::ssize(BuiltinFunctions); ++id)
            for (int count = 1; count <= MOST_QUICK_NUMBERS; ++count)
                if (const QuickForm* form = Function_FindQuickForm(BuiltinFunctions[id].routine, count))
                    forms.push_back({BuiltinFunctions[id].name, std::string(form->parameters), id});
    ASSERT_GT(forms.size(), 100u);
    for (const Form& form : forms) {
        Expressions given;
        while (given.size() < form.parameters.size())
            given.push_back(Argument(static_cast<int>(given.size())));
        const int count = static_cast<int>(given.size());
        scripts.push_back(
            {"value_" + form.name + form.parameters, Body(count, {Return(Call(form.name, given))})});
        scripts.push_back(
            {"statement_" + form.name + form.parameters, Body(count, {Do(Call(form.name, given))})});
    }

    Program program(scripts);
    for (const Form& form : forms) {
        for (unsigned seed = 0; seed < 150; ++seed) {
            const bool isStatement = seed % 2;
            const auto outcome = [&](bool isQuick) {
                program.Call("fill");
                std::mt19937 random(seed);
                ScopedValue values[MOST_QUICK_NUMBERS];
                RValue* arguments[MOST_QUICK_NUMBERS];
                ArgumentList list{static_cast<int>(form.parameters.size()), values};
                std::string shown;
                for (int index = 0; index < list.count; ++index) {
                    values[index] = DrawArgument(random, form.parameters[index], index == 0);
                    arguments[index] = &values[index];
                    shown += Program::TextOf(values[index]) + ", ";
                }
                shown += Outcome([&] {
                    ScopedValue result;
                    const std::string script =
                        (isStatement ? "statement_" : "value_") + form.name + form.parameters;
                    if (isQuick)
                        Script_Perform(Script_FindByName(script.c_str()), GlobalObject, GlobalObject,
                                       list.count, result, list);
                    else
                        Function_CallBuiltin(Object_AsCaller(GlobalObject), nullptr, result, list.count,
                                             form.id, arguments);
                    return isStatement ? ScopedValue() : std::move(result);
                });
                return shown + program.Answer("dump");
            };
            const std::string quick = outcome(true);
            ASSERT_EQ(quick, outcome(false)) << form.name;
        }
    }
}

// What a text has noted of itself must not outlast a piece that is added in place, and no other holder may
// see that piece.
TEST(QuickSteps, ATextThatGrowsInPlaceIsAnotherKeyAndAnotherName) {
    const Place map = Local("map"), thing = Local("thing"), seen = Local("seen");
    const auto note = [&](const Expression& value) { return Increase(seen, Call("string", {value}) + " "); };
    const auto look = [&] {
        return note(Call("ds_map_find_value", {map, A})) + note(Call("variable_struct_get", {thing, A})) +
               note(Call("string_length", {A})) + If(Equal(A, "k1\u00e9"), {note("same")});
    };
    Program program(
        {{"run",
          Body(0, {Set(map, Call("ds_map_create")), Set(seen, ""), Do(Call("ds_map_set", {map, "k1", 1})),
                   Do(Call("ds_map_set", {map, "k1\u00e9", 2})),
                   Set(thing, Call("@@NewObject@@", {"k1", 3, "k1\u00e9", 4})),
                   Set(A, "k" + Call("string", {1})), look(), Increase(A, "\u00e9"), look(), Set(B, A),
                   Increase(A, A), Do(Call("ds_map_set", {map, A, 5})), Increase(A, "!"), note(B),
                   note(Call("ds_map_find_value", {map, B + B})), note(A), Do(Call("ds_map_destroy", {map})),
                   Return(seen)})}});
    for (int run = 0; run < 2; ++run) // the constants are as they were
        EXPECT_EQ(program.Answer("run"), "1 3 2 2 4 3 same k1\u00e9 5 k1\u00e9k1\u00e9! ");
}

TEST(QuickSteps, AMapKeepsItsKeysWhoeverAsksForThem) {
    const Place map = Local("map"), seen = Local("seen");
    const auto note = [&](const Expression& value) { return Increase(seen, Call("string", {value}) + " "); };
    const Statement ask = note(Call("ds_map_find_value", {map, "k1"})) +
                          note(Call("ds_map_find_value", {map, "k" + Call("string", {1})})) +
                          note(Call("ds_map_find_first", {map}));
    Program program({{"run", Body(1, {Set(seen, ""), Set(map, Call("json_decode", {Argument(0)})), ask, ask,
                                      Do(Call("ds_map_destroy", {map})), Return(seen + "k1")})}});
    for (int run = 0; run < 2; ++run) // the constant has outlived the map
        EXPECT_EQ(program.Answer("run", {RValue::String(R"({"k1": 4})")}), "4 4 k1 4 4 k1 k1");
}

TEST(QuickSteps, BuiltInVariablesByNameGoThroughTheirRoutines) {
    const auto set = [](const char* name, const Expression& value) {
        return Do(Call("variable_instance_set", {A, name, value}));
    };
    const auto get = [](const char* name) { return Call("variable_instance_get", {A, name}); };
    const Statement create = Set(A, Call("instance_create_depth", {0, 0, 0, 0}));
    packer::GameBuilder described;
    described.objects = {{.name = "thing"}};
    described.rooms = {{.name = "room"}};
    described.scripts = {
        {"run", Body(0, {create, set("hspeed", 3.0), set("vspeed", 4.0), set("x", "2.5"),
                         Return(Array({get("speed"), A("x"), Call("variable_instance_exists", {A, "y"}),
                                       Call("variable_instance_names_count", {A})}))})},
        {"fails", Body(0, {create, set("bbox_left", 1.0)})}};
    PlayedGame game(described);
    const auto run = [](const char* script) {
        ScopedValue result;
        ArgumentList none{0, nullptr};
        Script_Perform(Script_FindByName(script), GlobalObject, GlobalObject, 0, result, none);
        return result;
    };
    EXPECT_EQ(Program::TextOf(run("run")), "[ 5,2.50,1,0 ]");
    EXPECT_THAT(Outcome([&] { return run("fails"); }),
                HasSubstr("unable to set built in variable bbox_left"));
}

TEST(QuickSteps, ANameThatOutlivesItsGameMeansNothingOfIt) {
    const ScopedValue name("second");
    const auto read = [&](const Expression& thing, const char* askedFirst) {
        Program program({{"run", Body(2, {Set(A, thing), Do(Call("variable_struct_get", {A, askedFirst})),
                                          Return(Call("variable_struct_get", {A, Argument(0)}))})}});
        return Program::TextOf(RunWith(name, name));
    };
    EXPECT_EQ(read(Call("@@NewObject@@", {"second", 2}), "second"), "2");
    EXPECT_EQ(read(Call("@@NewObject@@", {"first", 1, "second", 3}), "first"), "3");
    EXPECT_EQ(read(Call("@@NewObject@@", {"first", 1}), "first"), "undefined");
}

TEST(QuickSteps, LoopsUpToALengthEndWhereTheComparisonSays) {
    for (const bool isList : {false, true}) {
        const auto turns = [](const Expression& bound) {
            return Set(B, 0) + For(I, Argument(0), bound, {Increase(B, 1), If(B > 20, {Set(I, 99)})});
        };
        const Place expected = Local("expected");
        const Statement fill = isList ? Set(A, Call("ds_list_create")) + Do(Call("ds_list_add", {A, 1, 2, 3}))
                                      : Set(A, Array({1, 2, 3}));
        Program program(
            {{"run", Body(2, {fill, turns(3), Set(expected, B),
                              turns(Call(isList ? "ds_list_size" : "array_length", {A})),
                              isList ? Do(Call("ds_list_destroy", {A})) : "", Return(B - expected)})}});
        for (const RValue& first :
             {RValue::Real(0), RValue::Real(0.999999), RValue::Real(0.9), RValue::Real(3),
              RValue::Real(-HUGE_VAL), RValue::Real(std::nan("")), RValue::Int32(1), RValue::Bool(true)})
            EXPECT_EQ(RunWith(first, first).real, 0) << Program::TextOf(first);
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

// However deep the element lies, the arrays on the way to it are copied as well. One owner writes all in
// place.
TEST(QuickSteps, WhoWritesDeepIntoAnArrayOfAnotherLeavesTheOthersAlone) {
    for (const Place& place : {A, Self("a"), Global("a"), B("a"), Argument(0)}) {
        Expression grid = 1;
        std::string before = "1", after = "9";
        Place element = place;
        for (int depth = 1; depth <= 4; ++depth) {
            grid = Array({grid, depth});
            element = element[0];
            for (std::string* text : {&before, &after})
                *text = "[ " + *text + "," + std::to_string(depth) + " ]";
            const auto writes = [&](int owner) {
                const std::string takesOver = "push.i.e " + std::to_string(owner) + "\nsetowner\n";
                return Body(1, {Set(B, Call("@@NewObject@@")), "push.i.e 1\nsetowner\n", Set(place, grid),
                                Set(Local("kept"), place), takesOver, Set(element, 9), Set(element, 9),
                                Return(Array({Local("kept"), place}))});
            };
            Program program({{"own", writes(1)}, {"foreign", writes(2)}});
            EXPECT_EQ(program.Answer("own"), "[ " + after + "," + after + " ]") << place.variable;
            EXPECT_EQ(program.Answer("foreign"), "[ " + before + "," + after + " ]") << place.variable;
        }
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
        Set(thing("kept"), 0),
        Set(B, text),
        Set(B, I - thing("kept"))};
    Program program({{"holder", Body(1, {StaticMethods({"same"}), Set(Self("kept"), text)}), true},
                     {"same", Body(1, {Return(text)})},
                     {"run", Body(1, uses)},
                     // Its first step lies in a loop, though its first instruction does not.
                     {"loops", Body(1, {"b head\nhead:\n", Set(A, text), Increase(Global("turns"), 1),
                                        If(Global("turns") < 3, {"b head\n"})})},
                     // The index is no intermediate value, though its place held the text a moment ago.
                     {"fails", Body(1, {Joined(uses), Set(B, Call("same", {text})), Return(A[I])})}});
    const ScopedValue given("text");
    EXPECT_EQ(program.Answer("run", {Copy(given)}), "undefined");
    EXPECT_EQ(given.string->Holders(), 1);
    GlobalObject->AddReal("turns", 0, PROPERTY_NORMAL);
    program.Call("loops", {Copy(given)});
    EXPECT_EQ(given.string->Holders(), 1);
    ScopedValue argument = ScopedValue::CopyOf(given); // stays with the caller when the script fails
    EXPECT_THAT(program.Answer("fails", {argument}), HasSubstr("out of range"));
    EXPECT_EQ(given.string->Holders(), 2);
}

TEST(QuickSteps, StructuresCountTheTextsAndKeepTheStructsThatReplaceOthers) {
    const auto store = [](const Expression& value) {
        return Do(Call("ds_list_set", {A, 0, value})) + Do(Call("ds_grid_set", {A, 0, 0, value})) +
               Do(Call("ds_map_set", {A, "key", value}));
    };
    const auto mark = [](const Expression& holder) { return Place(holder.code, "value.kept"); };
    const Statement first = Set(A, 0); // of each kind
    Program program({{"holder", Body(1, {Set(Self("kept"), Argument(0))}), true},
                     {"make", Body(0, {first, Do(Call("ds_list_create")), Do(Call("ds_grid_create", {1, 1})),
                                       Do(Call("ds_map_create")), store(New("holder", {0}))})},
                     {"texts", Body(1, {first, store(Argument(0)), store(Call("string", {Argument(0)}))})},
                     {"structs", Body(0, {first, store(New("holder", {5}))})},
                     {"look", Body(0, {For(I, 0, 9, {Do(New("holder", {7}))}),
                                       Set(B, Array({mark(Call("ds_list_find_value", {0, 0})),
                                                     mark(Call("ds_grid_get", {0, 0, 0})),
                                                     mark(Call("ds_map_find_value", {0, "key"}))})),
                                       Do(Call("ds_list_destroy", {0})), Do(Call("ds_grid_destroy", {0})),
                                       Do(Call("ds_map_destroy", {0})), Return(B)})}});
    program.Call("make");
    GC_Collect();
    GC_Collect();
    const ScopedValue given("text");
    program.Call("texts", {Copy(given)});
    EXPECT_EQ(given.string->Holders(), 4);
    program.Call("structs");
    EXPECT_EQ(given.string->Holders(), 1);
    GC_CollectGenerations(0);
    GC_CollectGenerations(0);
    EXPECT_EQ(program.Answer("look"), "[ 5,5,5 ]");
}

// Only a name that has been asked for before is looked up by the loop itself.
TEST(QuickSteps, MembersByNameAreTheSameTheSecondTime) {
    const auto get = [](const char* name) { return Call("variable_struct_get", {A, name}); };
    const auto set = [](const char* name, const Expression& value) {
        return Do(Call("variable_struct_set", {A, name, value}));
    };
    Program program(
        {{"run", Body(0, {Set(A, Call("@@NewObject@@", {"count", 1, "x", 2, "label", "a", "@@own", 3})),
                          set("count", get("count") + 1), set("x", get("x") + 1), set("label", 4),
                          set("added", get("@@own")), Try({set("@@own", 5)}, B, {}),
                          Return(Array({A("count"), A("x"), get("label"), get("added"), get("@@own"),
                                        get("none")}))})}});
    for (int run = 0; run < 2; ++run)
        EXPECT_EQ(program.Answer("run"), "[ 2,3,4,3,3,undefined ]");
}

TEST(QuickSteps, ANumberNamesTheMemberThatItsTextDoes) {
    const Place key = Argument(0);
    const Expression text = Call("string", {key});
    Program program(
        {{"run",
          Body(2, {Set(A, Call("@@NewObject@@")), Do(Call("variable_struct_set", {A, text, 1})),
                   Do(Call("variable_struct_set", {A, key, Call("variable_struct_get", {A, key}) + 1})),
                   Return(Array({Call("variable_struct_get", {A, text}),
                                 Call("variable_struct_names_count", {A})}))})}});
    for (const double number : {0.0, 7.0, 4095.0, 4096.0, -1.0, 2.5})
        EXPECT_EQ(Program::TextOf(RunWith(RValue::Real(number), RValue::Undefined())), "[ 2,1 ]") << number;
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
