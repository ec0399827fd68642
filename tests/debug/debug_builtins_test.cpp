#include <gmock/gmock.h>

#include "builtins/library_calls.h"
#include "core/game_format.h"
#include "debug/overlay.h"
#include "script/reports/error_report.h"

using testing::AllOf;
using testing::HasSubstr;

namespace {

class Debugging : public Library {
  protected:
    // What a call prints.
    static std::string Printed(const char* function, const Value& argument) {
        testing::internal::CaptureStdout();
        Call(function, {argument});
        return testing::internal::GetCapturedStdout();
    }
};

} // namespace

TEST_F(Debugging, MessagesArePrintedWhole) {
    EXPECT_EQ(Printed("show_debug_message", 2.5), "2.50\n");
    EXPECT_EQ(Printed("show_debug_message", "50%s"), "50%s\n");
    for (int length : {1023, 1024, 1025, 2046, 2047, 3000}) {
        std::string text(length, 'a');
        text.back() = 'z';
        EXPECT_EQ(Printed("show_debug_message", text.c_str()), text + "\n") << length;
    }
}

TEST_F(Debugging, EventsSetSwitchesByTheBeginningOfTheirNames) {
    Call("debug_event", {"VMBadRefsIgnoreThemAll"});
    EXPECT_TRUE(BadReferencesIgnored);
    Call("debug_event", {"VMBadRefsCrash"});
    EXPECT_FALSE(BadReferencesIgnored);
    Call("debug_event", {"BreakOnError"});
    EXPECT_TRUE(BreakOnError);
    BreakOnError = false;

    DebugOverlayFlags = 1;
    Call("show_debug_overlay", {true});
    EXPECT_EQ(DebugOverlayFlags, 3u);
    Call("show_debug_overlay", {false});
    EXPECT_EQ(DebugOverlayFlags, 1u);
}

TEST_F(Debugging, EventsReportWhatTheGameUses) {
    const Value memory = Call("debug_event", {"DumpMemory"});
    EXPECT_EQ(Call("typeof", {Call("variable_struct_get", {memory, "totalUsed"})}).string->Text(),
              std::string("int64"));
    const double listsBefore =
        Call("variable_struct_get", {Call("debug_event", {"ResourceCounts"}), "listCount"}).real;
    const Value list = Call("ds_list_create");
    const Value counts = Call("debug_event", {"ResourceCounts"});
    Check({{"variable_struct_get", {counts, "listCount"}, std::to_string(int(listsBefore) + 1)},
           {"variable_struct_names_count", {counts}, "16"},
           {"variable_struct_names_count", {Call("debug_event", {"anything"})}, "0"}});
    Call("ds_list_destroy", {list});
    const Value path = Call("path_add");
    EXPECT_THAT(Printed("debug_event", "ResourceCounts"),
                AllOf(HasSubstr("Sprites: 0\n"), HasSubstr("Paths: 1\n"),
                      HasSubstr("Timelines: 0\nAudio Emitters: 0\nParticle Systems: ")));
    Call("path_delete", {path});
}
