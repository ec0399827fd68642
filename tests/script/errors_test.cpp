#include <sys/resource.h>
#include <unistd.h>

#include "host/os/process.h"
#include "script/errors.h"
#include "script/intrinsics/builtin_tables.h"
#include "script/methods.h"
#include "script/reports/error_report.h"
#include "script/reports/out_of_memory.h"
#include "script/script_world.h"
#include "support/fake_dialogs.h"
#include "value/ref_array.h"

namespace {

void Failing(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Error_Raise("%s: cannot use %s", Function_CurrentName(), RValue_GetText(args[0]));
}

// Code of a game: calls the failing function in line 7.
void Play() {
    FrameScope step("zvl_Object_obj_ball_Step_0", 3);
    FrameScope script("zvl_Script_jump", 7);
    FrameScope builtin("failing");
    ScopedValue argument("a stone"), result;
    RValue* args[] = {&argument};
    int id;
    Code_Function_Find("failing", id);
    Function_CallBuiltin(nullptr, nullptr, result, 1, id, args);
}

RValue Member(const RValue& exception, const char* name) { return exception.object->GetVarByName(name); }

} // namespace

class Errors : public ScriptWorld {
  protected:
    Errors() {
        Function_Add("failing", Failing, 1);
        Host_AllowDialogs(false);
    }
};

TEST_F(Errors, ReachANativeCatchWithEverythingAboutThem) {
    try {
        Play();
        FAIL();
    } catch (const WZZVLException& error) {
        const RValue& value = error.Value();
        EXPECT_EQ(TextOf(Member(value, "message")), "failing: cannot use a stone");
        EXPECT_EQ(TextOf(Member(value, "script")), "zvl_Script_jump");
        EXPECT_EQ(Member(value, "line").real, 7);
        const std::string report = TextOf(Member(value, "longMessage"));
        EXPECT_EQ(report.find("ERROR in\naction number 1\nof "), 0u) << report;
        EXPECT_TRUE(report.ends_with(":\n\n\nfailing: cannot use a stone")) << report;
        const RValue trace = Member(value, "stacktrace");
        ASSERT_EQ(trace.array->length, 3);
        EXPECT_EQ(TextOf(trace.array->items[0]), "failing");
        EXPECT_EQ(TextOf(trace.array->items[1]), "zvl_Script_jump (line 7)");
        EXPECT_EQ(TextOf(trace.array->items[2]), "zvl_Object_obj_ball_Step_0 (line 3)");
    }
    EXPECT_EQ(Frame_Chain(), nullptr);
    EXPECT_EQ(CurrentBuiltin, nullptr);

    ErrorSuppression quiet;
    ErrorPending = false;
    Play();
    EXPECT_TRUE(ErrorPending);
}

TEST_F(Errors, LongMessagesAreCut) {
    const std::string text(5000, 'x');
    EXPECT_EQ(ErrorOf([&] { Error_Raise("%s", text.c_str()); }).size(), 1023u);
}

TEST_F(Errors, TheCallStackEndsInZero) {
    FrameScope outer("outer", 4), inner("inner");
    const struct {
        int argc;
        double most;
        std::vector<std::string> texts;
    } cases[] = {{0, 0, {"inner", "outer:5"}}, {1, 1, {"inner"}}, {1, 0, {}}};
    for (const auto& c : cases) {
        RValue args[16] = {RValue::Real(c.most)};
        ScopedValue result;
        Callstack_Builtins()[0].routine(result, nullptr, nullptr, c.argc, args);
        ASSERT_EQ(result.array->length, static_cast<int>(c.texts.size()) + 1);
        for (size_t index = 0; index < c.texts.size(); ++index)
            EXPECT_EQ(TextOf(result.array->items[index]), c.texts[index]);
        EXPECT_EQ(result.array->items[c.texts.size()].kind, VALUE_REAL);
    }
}

TEST_F(Errors, ThrownValuesWithoutAHandlerBecomeErrors) {
    EXPECT_EQ(ErrorOf([] { Exception_RethrowIntoVM(RValue::Real(5)); }),
              "Unable to find a handler for exception 5\n");
    // It has no text of its own: the code that threw it goes on.
    EXPECT_EQ(ErrorOf([] { Exception_ThrowReferenceError("lost"); }), "no error");
}

TEST_F(Errors, UncaughtOnesEndTheProcess) {
    const auto playToTheEnd = [] {
        try {
            Play();
        } catch (const WZZVLException& error) {
            Exception_ReportUncaught(error.Value());
        }
    };
    // The log goes to standard output, of which a dying process shows nothing to the test.
    const auto playAloud = [&] {
        dup2(2, 1);
        playToTheEnd();
    };
    EXPECT_EXIT(playAloud(), testing::ExitedWithCode(1),
                "ERROR!!! :: #{92}\nERROR in\naction number 1\n.*failing: cannot use a stone#{92}\n"
                "failing\nzvl_Script_jump \\(line 7\\)\nzvl_Object_obj_ball_Step_0 \\(line 3\\)\n");

    // The game's own handler has the last word.
    static double received;
    Function_Add(
        "handler",
        [](RValue& result, CInstance*, CInstance*, int, RValue* args) {
            received = Member(args[0], "line").real;
            result = RValue::Real(received + 10);
        },
        1);
    RValue handler[16] = {RValue::Real(1)};
    ScopedValue before;
    Exception_SetUnhandledHandler(before, nullptr, nullptr, 1, handler);
    EXPECT_EQ(before.kind, VALUE_UNDEFINED);
    EXPECT_EXIT(playToTheEnd(), testing::ExitedWithCode(17), "");

    handler[0] = RValue::Real(77);
    EXPECT_EQ(ErrorOf([&] { Exception_SetUnhandledHandler(before, nullptr, nullptr, 1, handler); }),
              "attempting to call invalid function with script index 77");
    handler[0] = RValue::Undefined();
    Exception_SetUnhandledHandler(before, nullptr, nullptr, 1, handler);
    EXPECT_TRUE(RValue_GetMethod(before));
}

TEST_F(Errors, WithoutMemoryForItsReportAFailedAllocationEndsTheProcess) {
    EXPECT_EQ(ErrorOf([] { Error_RaiseOutOfMemory("too much"); }), "too much");
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // which cannot live with the limit
    const auto exhaust = [] {
        dup2(2, 1);
        MemoryManager_SetOutOfMemoryHandler(
            [](const char* message, bool) { Error_RaiseOutOfMemory(message); });
        const rlimit none = {0, 0};
        setrlimit(RLIMIT_AS, &none);
        for (size_t size = 1024; size > 0; size -= 8)
            while (MemoryManager_AllocRaw(size, false)) {
            }
        Error_RaiseOutOfMemory();
    };
    EXPECT_EXIT(exhaust(), testing::ExitedWithCode(1), "Memory allocation failed");
#endif
}

// --- the dialog ---

TEST_F(Errors, TheDialogShowsTheReportAndObeysItsButtons) {
    EXPECT_EQ(Error_LayOutText("a\tb\r\nc\n\nd"),
              "\r\n___________________________________________\r\na       b\r\nc\r\nd");

    Host_AllowDialogs(true);
    HostFakeDialogs dialogs;
    ErrorOccurred = false;
    dialogs.buttons = {1}; // Ignore
    Error_Show("first", false);
    EXPECT_TRUE(ErrorOccurred);
    EXPECT_FALSE(ErrorAborting);
    EXPECT_EQ(ErrorLast, "first");

    dialogs.buttons = {2, 3, 2, 0}; // Copy, Clear, Copy, Abort
    Error_Show("second", false);
    EXPECT_TRUE(ErrorAborting);
    ASSERT_EQ(dialogs.asked.size(), 5u);
    EXPECT_NE(dialogs.asked[1].find("second"), std::string::npos);
    EXPECT_EQ(dialogs.asked[3].find("second"), std::string::npos);

    Error_Show("third", false); // the game is ending already
    EXPECT_EQ(dialogs.asked.size(), 5u);
    EXPECT_EQ(ErrorLast, "second");

    // An error that can only end the game has no Ignore, so the second button copies.
    Error_Reset();
    dialogs.buttons = {1, 0};
    Error_Show("fourth", true);
    EXPECT_EQ(dialogs.asked.size(), 7u);
}
