#include <limits>
#include <vector>

#include "core/consoles.h"
#include "object/builtin_tables.h"
#include "object/time/time_sources.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// --- what an id must name; anything else is said, and answered by null ---

CTimeSource* FindSource(int id) {
    CTimeSource* source = TimeSource_Find(id);
    if (!source) DebugConsole.Output("Error: Index %d does not correspond to an existing time source\n", id);
    return source;
}

CStatefulTimeSource* FindStateful(int id) {
    CTimeSource* source = FindSource(id);
    auto* stateful = dynamic_cast<CStatefulTimeSource*>(source);
    if (source && !stateful)
        DebugConsole.Output("Error: Cannot change the state of a stateless built-in time source\n");
    return stateful;
}

// `action` is what cannot be done to the sources that the game did not make.
CConfigurableTimeSource* FindConfigurable(int id, const char* action) {
    CTimeSource* source = FindSource(id);
    auto* configurable = dynamic_cast<CConfigurableTimeSource*>(source);
    if (source && !configurable) DebugConsole.Output("Error: Cannot %s a built-in time source\n", action);
    return configurable;
}

// --- making and changing ---

// The period and all that follows it.
bool ReadSettings(const char* function, int argc, RValue* args, TimeSourceSettings& settings) {
    if (argc < 4 || argc > 7) {
        Error_Raise("%s: 4-7 arguments are required", function);
        return false;
    }
    settings.period = Arg_GetReal(args, 1);
    settings.units = Arg_GetInt32(args, 2);
    settings.callback = args[3];
    if (argc > 4) settings.arguments = &args[4];
    if (argc > 5) settings.repetitions = Arg_GetInt64(args, 5);
    if (argc > 6) settings.expiry = Arg_GetInt32(args, 6);
    return true;
}

void Create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    TimeSourceSettings settings;
    if (!ReadSettings("time_source_create", argc, args, settings)) return;
    CTimeSource* parent = FindSource(Arg_GetInt32(args, 0));
    if (!parent) return;
    auto source = std::make_unique<CConfigurableTimeSource>(++LastTimeSourceId, *parent);
    source->Configure(settings);
    result = RValue::Real(source->id);
    parent->children.emplace(LastTimeSourceId, std::move(source));
}

void Reconfigure(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    TimeSourceSettings settings;
    if (!ReadSettings("time_source_reconfigure", argc, args, settings)) return;
    if (CConfigurableTimeSource* source = FindConfigurable(Arg_GetInt32(args, 0), "reset"))
        source->Configure(settings);
}

void Destroy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    CConfigurableTimeSource* source = FindConfigurable(Arg_GetInt32(args, 0), "destroy");
    if (!source) return;
    if (!source->children.empty())
        DebugConsole.Output(
            "Error: Cannot destroy the time source (index %d) until its children have been destroyed\n",
            source->id);
    else if (source->inCallback)
        source->destroyPending = true;
    else
        source->parent.children.erase(int(source->id)); // a copy, for the source ends in there
}

void Start(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CStatefulTimeSource* source = FindStateful(Arg_GetInt32(args, 0))) source->Start();
}
void Pause(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CStatefulTimeSource* source = FindStateful(Arg_GetInt32(args, 0))) source->Pause();
}
void Stop(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CConfigurableTimeSource* source = FindConfigurable(Arg_GetInt32(args, 0), "stop")) source->Stop();
}
void Reset(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CConfigurableTimeSource* source = FindConfigurable(Arg_GetInt32(args, 0), "reset")) source->Reset();
}

// --- questions ---

// Games are told undefined for -1, whatever that stands for: no such source, a source that has no such thing,
// or repetitions without an end.
RValue NumberOrUndefined(double number) { return number == -1 ? RValue::Undefined() : RValue::Real(number); }

template<class Source, auto Get> void Answer(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    auto* source = dynamic_cast<Source*>(FindSource(Arg_GetInt32(args, 0)));
    result = NumberOrUndefined(source ? static_cast<double>(Get(*source)) : -1);
}
template<auto Get> constexpr BuiltinRoutine OfConfigurable = Answer<CConfigurableTimeSource, Get>;

void GetChildren(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    CTimeSource* source = FindSource(Arg_GetInt32(args, 0));
    if (!source) return;
    std::vector<double> ids;
    for (const auto& [id, child] : source->children)
        ids.push_back(id);
    Array_CreateFromReals(result, static_cast<int>(ids.size()), ids.data());
}

void Exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Bool(TimeSource_Find(Arg_GetInt32(args, 0)));
}

// Beats a minute and seconds a beat: the way there is the way back.
void InverseOfMinute(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const double number = Arg_GetReal(args, 0);
    result = RValue::Real(number > 0 ? 60 / number : std::numeric_limits<double>::infinity());
}

using Source = CConfigurableTimeSource;

constexpr BuiltinRow ROWS[] = {
    {"time_source_create", Create, -1},
    {"time_source_destroy", Destroy, 1},
    {"time_source_start", Start, 1},
    {"time_source_stop", Stop, 1},
    {"time_source_pause", Pause, 1},
    {"time_source_reset", Reset, 1},
    {"time_source_reconfigure", Reconfigure, -1},
    {"time_source_get_period", OfConfigurable<[](Source& source) { return source.GetPeriod(); }>, 1},
    {"time_source_get_reps_completed",
     OfConfigurable<[](Source& source) { return source.repetitionsCompleted; }>, 1},
    {"time_source_get_reps_remaining",
     OfConfigurable<[](Source& source) { return source.repetitionsRemaining; }>, 1},
    {"time_source_get_units", OfConfigurable<[](Source& source) { return source.units; }>, 1},
    {"time_source_get_time_remaining",
     OfConfigurable<[](Source& source) { return source.GetTimeRemaining(); }>, 1},
    {"time_source_get_state",
     Answer<CStatefulTimeSource, [](CStatefulTimeSource& source) { return source.state; }>, 1},
    {"time_source_get_parent", OfConfigurable<[](Source& source) { return source.parent.id; }>, 1},
    {"time_source_get_children", GetChildren, 1},
    {"time_source_exists", Exists, 1},
    {"time_seconds_to_bpm", InverseOfMinute, 1},
    {"time_bpm_to_seconds", InverseOfMinute, 1},
};

} // namespace

BuiltinTable TimeSource_Builtins() { return ROWS; }
