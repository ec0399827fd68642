// Events and alarms on request of game code.
#include "network/async_events.h"
#include "object/builtin_tables.h"
#include "object/events.h"
#include "value/arguments.h"

namespace {

void event_inherited(RValue&, CInstance* self, CInstance* other, int, RValue*) {
    PerformEventInherited(self, other);
}
void event_perform(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    Instance_PerformEvent(Caller_AsInstance(self), other, Arg_GetInt32(args, 0), Arg_GetInt32(args, 1));
}
void event_perform_object(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    PerformEvent(self, other, Arg_GetInt32(args, 0), Arg_GetInt32(args, 1), Arg_GetInt32(args, 2));
}
void event_perform_async(RValue&, CInstance*, CInstance*, int, RValue* args) {
    AsyncEvent_Post(Arg_GetInt32(args, 1), Arg_GetInt32(args, 0));
}
void event_user(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    const int32_t number = Arg_GetInt32(args, 0);
    if (number <= INT32_MAX - OTHER_USER_0)
        Instance_PerformEvent(Caller_AsInstance(self), other, EVENT_OTHER, OTHER_USER_0 + number);
}

void alarm_get(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const CInstance* instance = Caller_AsInstance(self);
    result = RValue::Real(instance ? instance->GetAlarm(Arg_GetInt32(args, 0)) : -1);
}
void alarm_set(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    if (CInstance* instance = Caller_AsInstance(self))
        instance->SetAlarm(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1));
}

constexpr BuiltinRow ROWS[] = {
    {"event_inherited", event_inherited, 0},
    {"event_perform", event_perform, 2},
    {"event_perform_async", event_perform_async, 2},
    {"event_user", event_user, 1},
    {"event_perform_object", event_perform_object, 3},
    {"alarm_set", alarm_set, 2},
    {"alarm_get", alarm_get, 1},
};

} // namespace

BuiltinTable Event_Builtins() { return ROWS; }
