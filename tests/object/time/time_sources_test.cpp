#include "object/time/time_sources.h"

#include <gmock/gmock.h>

#include "object/builtin_tables.h"
#include "script/methods.h"
#include "script/variables.h"
#include "support/call_builtin.h"
#include "support/game_program.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

std::string Notes;
std::function<void()> DuringNextNote;

// Sources call the script "tick", which hands its arguments to the test.
class TimeSources : public testing::Test {
  protected:
    ~TimeSources() override { TimeSources_Free(); }

    template<typename... Arguments> ScopedValue Call(const char* function, const Arguments&... arguments) {
        return CallBuiltin(TimeSource_Builtins(), function, arguments...);
    }
    template<typename... Arguments> double Number(const char* function, const Arguments&... arguments) {
        const ScopedValue answer = Call(function, arguments...);
        return RValue_GetKind(answer) == VALUE_REAL ? answer.real : NAN; // NAN stands for undefined
    }
    ScopedValue Tick() {
        ScopedValue method;
        Method_Bind(method, GlobalObject, Script_FindByName("tick"));
        return method;
    }
    // What the callbacks of a step noted.
    std::string Step(int milliseconds) {
        Notes.clear();
        TimeSources_AddRealTime(milliseconds * 1000);
        TimeSources_Step(milliseconds * 1000);
        return Notes;
    }
    template<class Action> std::string Printed(Action action) {
        testing::internal::CaptureStdout();
        action();
        return testing::internal::GetCapturedStdout();
    }

    Program program{{{"tick", "push.v argument0\ncall.i note 1\nret.v"}},
                    {{"note", [](RValue&, CInstance*, CInstance*, int, RValue* args) {
                          Notes += Program::TextOf(args[0]) + " ";
                          if (DuringNextNote) std::exchange(DuringNextNote, nullptr)();
                      }}}};
};

} // namespace

TEST_F(TimeSources, CountSecondsOrFramesAndCarryTheRestOver) {
    const ScopedValue name = ArrayOf({7});
    const double source = Number("time_source_create", Real(STEP_TIME_SOURCE), Real(1),
                                 Real(TIME_SOURCE_SECONDS), Tick(), name, Real(3));
    EXPECT_EQ(Step(5000), ""); // not started
    Call("time_source_start", Real(source));
    EXPECT_EQ(Step(600), "");
    EXPECT_EQ(Step(600), "7 ");
    EXPECT_NEAR(Number("time_source_get_time_remaining", Real(source)), 0.8, 1e-6);
    EXPECT_EQ(Number("time_source_get_reps_remaining", Real(source)), 2);
    EXPECT_EQ(Step(800), "7 ");
    EXPECT_EQ(Step(1000), "7 ");
    EXPECT_EQ(Number("time_source_get_state", Real(source)), TIME_SOURCE_STOPPED);
    EXPECT_EQ(Number("time_source_get_time_remaining", Real(source)), 0);
    EXPECT_EQ(Step(5000), "");

    Call("time_source_reconfigure", Real(source), Real(2.5), Real(TIME_SOURCE_FRAMES), Tick(), name,
         Real(-1));
    Call("time_source_start", Real(source));
    EXPECT_EQ(Number("time_source_get_period", Real(source)), 2);
    for (int round = 0; round < 3; ++round) {
        EXPECT_EQ(Step(1), "");
        EXPECT_EQ(Step(1000), "7 ");
    }
    EXPECT_TRUE(std::isnan(Number("time_source_get_reps_remaining", Real(source)))); // for ever
}

TEST_F(TimeSources, MayExpireInTheNearestStep) {
    const auto create = [&](int expiry) {
        const double source =
            Number("time_source_create", Real(FRAME_TIME_SOURCE), Real(1), Real(TIME_SOURCE_SECONDS), Tick(),
                   ArrayOf({double(expiry)}), Real(-1), Real(expiry));
        Call("time_source_start", Real(source));
        return source;
    };
    const double nearest = create(TIME_SOURCE_NEAREST), after = create(TIME_SOURCE_AFTER);
    for (int step = 1; step < 33; ++step)
        EXPECT_EQ(Step(30), "");
    EXPECT_EQ(Step(30), "0 "); // 10 of 30 milliseconds are missing
    EXPECT_NEAR(Number("time_source_get_time_remaining", Real(nearest)), 1.01, 1e-6);
    EXPECT_EQ(Step(30), "1 ");
    EXPECT_NEAR(Number("time_source_get_time_remaining", Real(after)), 0.98, 1e-6);
}

TEST_F(TimeSources, StandInATreeThatStartsAndStopsTogether) {
    const auto create = [&](double parent, double name) {
        return Number("time_source_create", Real(parent), Real(1), Real(TIME_SOURCE_FRAMES), Tick(),
                      ArrayOf({name}), Real(-1));
    };
    const double parent = create(STEP_TIME_SOURCE, 1), first = create(parent, 2), second = create(parent, 3);
    EXPECT_THAT(RealsOf(Call("time_source_get_children", Real(parent))), ElementsAre(first, second));
    EXPECT_EQ(Number("time_source_get_parent", Real(first)), parent);
    Call("time_source_start", Real(parent)); // and everything below it
    EXPECT_EQ(Step(1), "1 2 3 ");
    Call("time_source_pause", Real(parent));
    EXPECT_EQ(Step(1), "");

    EXPECT_THAT(Printed([&] { Call("time_source_destroy", Real(parent)); }), HasSubstr("until its children"));
    Call("time_source_destroy", Real(first));
    EXPECT_FALSE(Call("time_source_exists", Real(first)).real);
    Call("time_source_destroy", Real(second));
    Call("time_source_destroy", Real(parent));
    EXPECT_EQ(TimeSource_Count(), 0);
    EXPECT_GT(create(STEP_TIME_SOURCE, 0), second); // ids are never used again
}

// As when a menu opens and closes over the game.
TEST_F(TimeSources, GoOnAfterAPauseAsTheyWere) {
    const auto create = [&](double parent, double name, double repetitions) {
        return Number("time_source_create", Real(parent), Real(1), Real(TIME_SOURCE_FRAMES), Tick(),
                      ArrayOf({name}), Real(repetitions));
    };
    const double finished = create(STEP_TIME_SOURCE, 1, 1), idle = create(STEP_TIME_SOURCE, 2, -1);
    const double group = create(STEP_TIME_SOURCE, 3, -1), member = create(group, 4, -1);
    const double running = create(STEP_TIME_SOURCE, 5, -1), menu = create(STEP_TIME_SOURCE, 6, -1);
    for (double source : {finished, group, running})
        Call("time_source_start", Real(source));
    EXPECT_EQ(Step(1), "1 3 4 5 ");
    Call("time_source_pause", Real(STEP_TIME_SOURCE));
    EXPECT_EQ(Step(1), "");
    Call("time_source_start", Real(menu));
    Call("time_source_pause", Real(group)); // which rests on, with all that is in it
    EXPECT_EQ(Step(1), "6 ");
    Call("time_source_start", Real(STEP_TIME_SOURCE));
    EXPECT_EQ(Step(1), "5 6 ");
    EXPECT_EQ(Number("time_source_get_state", Real(idle)), TIME_SOURCE_INITIAL);

    Call("time_source_start", Real(group));
    EXPECT_EQ(Step(1), "3 4 5 6 ");
    Call("time_source_stop", Real(member));
    Call("time_source_stop", Real(group));
    Call("time_source_start", Real(group));
    EXPECT_EQ(Step(1), "3 4 5 6 ") << "a new start takes along what the game had stopped before";
}

// A boss who is timed below the last wave still comes.
TEST_F(TimeSources, GoOnBelowOneThatHasFinishedUntilTheGameStopsIt) {
    const auto create = [&](double parent, double name, double repetitions) {
        return Number("time_source_create", Real(parent), Real(1), Real(TIME_SOURCE_FRAMES), Tick(),
                      ArrayOf({name}), Real(repetitions));
    };
    const double level = create(STEP_TIME_SOURCE, 1, -1), wave = create(level, 2, 1);
    create(wave, 3, -1);
    Call("time_source_start", Real(level));
    EXPECT_EQ(Step(1), "1 2 3 ");
    EXPECT_EQ(Step(1), "1 3 ");
    Call("time_source_stop", Real(level));
    Call("time_source_start", Real(wave));
    EXPECT_EQ(Step(1), "2 3 ") << "whoever held them";
    Call("time_source_pause", Real(STEP_TIME_SOURCE));
    Call("time_source_stop", Real(wave));
    Call("time_source_start", Real(STEP_TIME_SOURCE));
    EXPECT_EQ(Step(1), "") << "the game has stopped them since the pause began";
    Call("time_source_start", Real(level));
    EXPECT_EQ(Step(1), "1 3 ") << "the wave has run for the last time";
}

// Callbacks may do anything to the tree, themselves included.
TEST_F(TimeSources, CanBeDestroyedByTheirOwnCallback) {
    static double victims[2];
    struct Destroy {
        static void Both(RValue&, CInstance*, CInstance*, int, RValue*) {
            Notes += "once ";
            for (double victim : victims)
                CallBuiltin(TimeSource_Builtins(), "time_source_destroy", Real(victim));
            EXPECT_FALSE(CallBuiltin(TimeSource_Builtins(), "time_source_exists", Real(victims[0])).real);
        }
    };
    Function_Add("destroy_both", Destroy::Both, 0);
    ScopedValue method;
    int function;
    ASSERT_TRUE(Code_Function_Find("destroy_both", function));
    Method_Bind(method, GlobalObject, function);
    for (double& victim : victims) {
        victim =
            Number("time_source_create", Real(FRAME_TIME_SOURCE), Real(1), Real(TIME_SOURCE_FRAMES), method);
        Call("time_source_start", Real(victim));
    }
    EXPECT_EQ(Step(1), "once ");
    EXPECT_EQ(TimeSource_Count(), 0);
}

TEST_F(TimeSources, SayWhatCannotBeDone) {
    const struct {
        const char* function;
        int source;
        const char* message;
    } misuses[] = {
        {"time_source_start", 99999, "Error: Index 99999 does not correspond to an existing time source\n"},
        {"time_source_pause", 0, "Error: Cannot change the state of a stateless built-in time source\n"},
        {"time_source_stop", 1, "Error: Cannot stop a built-in time source\n"},
        {"time_source_reset", 0, "Error: Cannot reset a built-in time source\n"},
        {"time_source_destroy", 1, "Error: Cannot destroy a built-in time source\n"},
    };
    for (const auto& misuse : misuses)
        EXPECT_EQ(Printed([&] { Call(misuse.function, Real(misuse.source)); }), misuse.message);

    const auto error = [&](const auto&... arguments) {
        return ErrorOf(TimeSource_Builtins(), "time_source_create", Real(0), arguments...);
    };
    const ScopedValue none, tick = Tick();
    EXPECT_EQ(error(Real(1)), "time_source_create: 4-7 arguments are required");
    EXPECT_EQ(error(Real(1), Real(2), tick), "Illegal time source unit type: 2");
    EXPECT_EQ(error(Real(1), Real(0), Real(5)), "Time source callback must be a method");
    EXPECT_EQ(error(Real(1), Real(0), tick, Real(5)), "Time source callback arguments must be an array");
    EXPECT_EQ(error(Real(1), Real(0), tick, ArrayOf({}), Real(0)), "Illegal time source repetition value: 0");
    EXPECT_EQ(error(Real(1), Real(0), tick, ArrayOf({}), Real(1), Real(7)),
              "Illegal time source expiry type: 7");
    EXPECT_EQ(TimeSource_Count(), 0);
}

// The walk over the sources goes on whatever it loses, and those that it gains wait for the next step.
TEST_F(TimeSources, ComeAndGoWhileTheyFire) {
    const auto start = [this](double name) {
        const double id = Number("time_source_create", Real(STEP_TIME_SOURCE), Real(1),
                                 Real(TIME_SOURCE_FRAMES), Tick(), ArrayOf({name}), Real(-1));
        Call("time_source_start", Real(id));
        return id;
    };
    const double first = start(1), second = start(2);
    start(3);
    DuringNextNote = [&] {
        Call("time_source_destroy", Real(second));
        Call("time_source_destroy", Real(first));
        start(4);
    };
    EXPECT_EQ(Step(10), "1 3 ");
    EXPECT_EQ(Step(10), "3 4 ");
    EXPECT_EQ(TimeSource_Count(), 2);
    EXPECT_FALSE(TimeSource_Find(int(second)));
}
