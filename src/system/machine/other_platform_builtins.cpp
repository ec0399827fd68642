// Games are written for many machines at once, and call what consoles, phones and their online services
// offer. Here none of that exists. The functions stay, so that such games run, and give the answers that mean
// "no".
#include "core/consoles.h"
#include "files/load_save.h"
#include "network/async_events.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"
#include "system/builtin_tables.h"

// --- whole families, known by how their names begin --------------------------------------------------------

namespace {

double Host_StubWin8() {
    DebugConsole.Output("Windows8 functionality not supported\n");
    return 0;
}
double Host_StubUWP() {
    DebugConsole.Output("Windows UWP functionality not supported\n");
    return 0;
}

struct Family {
    std::string_view beginning;
    BuiltinRoutine routine;
};

// The first that fits counts.
constexpr Family FAMILIES[] = {
    {"achievement_", Builtin_Answer<0>},
    {"clickable_", Builtin_Answer<0>},
    {"push_", Builtin_Answer<0>},
    {"winphone_", Builtin_Answer<0>},
    {"matchmaking_", Builtin_Answer<-1>},
    {"ps4_", Builtin_Answer<-1>},
    {"ps5_", Builtin_Answer<-1>},
    {"psn_", Builtin_Answer<-1>},
    {"qdc_", Builtin_Answer<-1>},
    {"switch_", Builtin_Answer<-1>},
    {"xbox", Builtin_Answer<-1>},
    {"win8_", PlainRoutine<Host_StubWin8>},
    {"uwp_appbar_", PlainRoutine<Host_StubUWP>},
    {"uwp_device_", PlainRoutine<Host_StubUWP>},
    {"uwp_livetile_", PlainRoutine<Host_StubUWP>},
    {"uwp_secondarytile_", PlainRoutine<Host_StubUWP>},
    {"uwp_", Builtin_Answer<-1>},
};

} // namespace

BuiltinRoutine OtherPlatform_FindRoutine(std::string_view name) {
    for (const Family& family : FAMILIES)
        if (name.starts_with(family.beginning)) return family.routine;
    return nullptr;
}

// --- services that check their arguments, as they would where they work ------------------------------------

namespace {

bool IsText(const RValue& value) { return RValue_GetKind(value) == VALUE_STRING; }

void AnalyticsEvent(std::string_view) {}
void AnalyticsEventWithPairs(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    Arg_GetString(args, 0);
    for (int key = 1; key + 1 < argc; key += 2)
        if (!IsText(args[key]) || RValue_GetKind(args[key + 1]) != VALUE_REAL)
            return Error_Raise("malformed analytics parameter must be string, number pair");
}

void LeaveRating(std::string_view, std::string_view, std::string_view, std::string_view) {}

// The id that the request would have had. No event ever comes for it.
int CloudRequest() { return NextRequestId; }

template<bool IsFile> void CloudSave(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(0);
    if (argc != 2) return Error_Raise("Illegal argument count");
    if (!IsText(args[0]) && !IsText(args[1])) return Error_Raise("Illegal argument type");
    const char* name = Arg_GetString(args, 0);
    if (IsFile && LoadSave_FindFile(name).empty())
        return DebugConsole.Output("ERROR!!! :: Failed to open file: %s\n", name);
    result = RValue::Real(CloudRequest());
}

constexpr BuiltinRow ROWS[] = {
    {"analytics_event", PlainRoutine<AnalyticsEvent>, 1},
    {"analytics_event_ext", AnalyticsEventWithPairs, -1},
    {"shop_leave_rating", PlainRoutine<LeaveRating>, 4},
    {"cloud_file_save", CloudSave<true>, 2},
    {"cloud_string_save", CloudSave<false>, 2},
    {"cloud_synchronise", PlainRoutine<CloudRequest>, 0},
};

} // namespace

BuiltinTable Service_Builtins() { return ROWS; }
