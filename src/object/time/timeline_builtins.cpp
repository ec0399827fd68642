// Timelines as game code builds and inspects them.
#include "core/consoles.h"
#include "object/builtin_tables.h"
#include "object/time/timelines.h"
#include "script/errors.h"
#include "script/methods.h"
#include "value/arguments.h"
#include "value/objects/properties.h"

namespace {

CTimeLine* TimelineFrom(const RValue* args) { return TimeLine_Get(Arg_GetInt32(args, 0)); }

void timeline_exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(TimelineFrom(args) != nullptr);
}
void timeline_get_name(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::String(TimeLine_GetName(Arg_GetInt32(args, 0)));
}
void timeline_add(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(TimeLine_Add());
}
void timeline_delete(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const bool deleted = TimeLine_Delete(Arg_GetInt32(args, 0));
    if (!deleted) Error_Raise("Trying to delete non-existing timeline.");
    result = RValue::Real(deleted);
}

void timeline_clear(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CTimeLine* timeline = TimelineFrom(args)) timeline->Clear();
}
void timeline_size(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CTimeLine* timeline = TimelineFrom(args);
    result = RValue::Real(timeline ? timeline->GetCount() : -1);
}
void timeline_max_moment(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CTimeLine* timeline = TimelineFrom(args);
    result = RValue::Real(timeline ? timeline->GetMomentTime(timeline->GetCount() - 1) : -1);
}

void timeline_moment_clear(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t step = Arg_GetInt32(args, 1);
    if (CTimeLine* timeline = TimelineFrom(args)) timeline->DeleteMoment(step);
}
void timeline_moment_add(RValue&, CInstance*, CInstance*, int, RValue*) {
    OutputConsole.Output("timeline_moment_add :: deprecated function\n");
}
void timeline_moment_add_script(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t step = Arg_GetInt32(args, 1);
    const CScriptRef* method = JS_IsCallable(args[2]) ? RValue_GetMethod(args[2]) : nullptr;
    const int32_t script = method ? Method_GetFunctionId(method) : Arg_GetInt32(args, 2);
    CTimeLine* timeline = TimelineFrom(args);
    if (!timeline) return;
    timeline->AddMomentScript(step, script);
    timeline->SetMomentScript(step, script); // for a moment that was there before
}

constexpr BuiltinRow ROWS[] = {
    {"timeline_exists", timeline_exists, 1},
    {"timeline_get_name", timeline_get_name, 1},
    {"timeline_add", timeline_add, 0},
    {"timeline_delete", timeline_delete, 1},
    {"timeline_moment_clear", timeline_moment_clear, 2},
    {"timeline_clear", timeline_clear, 1},
    {"timeline_moment_add", timeline_moment_add, 3},
    {"timeline_moment_add_script", timeline_moment_add_script, 3},
    {"timeline_size", timeline_size, 1},
    {"timeline_max_moment", timeline_max_moment, 1},
};

} // namespace

BuiltinTable Timeline_Builtins() { return ROWS; }
