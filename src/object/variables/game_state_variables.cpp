// The built-in variables that belong to the game as a whole, as far as floors up to this one know what they
// tell: score and lives, events, script arguments, constants, the clock, the display.
#include "object/builtin_tables.h"
#include "object/variables/game_state.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <utility>

#include "builtins/dates.h"
#include "core/consoles.h"
#include "core/start_value.h"
#include "core/time/timing.h"
#include "graphics/device/device.h"
#include "graphics/view/view.h"
#include "graphics/window/window_services.h"
#include "host/os/process.h"
#include "network/async_events.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/reports/error_report.h"
#include "value/conversions.h"
#include "value/ref_array.h"

GameState Game;
const StartValue GameAtStart(Game);

namespace {

using Self = CInstance*; // nobody here cares who asks

template<auto& Variable> bool GetNumber(Self, int, RValue& result) {
    result = RValue::Real(static_cast<double>(Variable));
    return true;
}
template<auto GameState::*Field> bool GetState(Self, int, RValue& result) {
    result = RValue::Real(Game.*Field);
    return true;
}
template<int32_t GameState::*Field> bool SetNumber(Self, int, const RValue& value) {
    Game.*Field = VariableValue_Round(value);
    return true;
}
bool SetScore(Self, int, const RValue& value) {
    Game.score = Real_RoundToInt32(std::clamp<double>(RValue_GetReal(value), INT32_MIN, INT32_MAX));
    return true;
}
template<bool GameState::*Field> bool SetFlag(Self, int, const RValue& value) {
    Game.*Field = VariableValue_IsOneOrMore(value);
    return true;
}
template<int Number> bool GetConstant(Self, int, RValue& result) {
    result = RValue::Real(Number);
    return true;
}

// --- score, lives, health ---

bool SetLives(Self, int, const RValue& value) {
    const int32_t before = std::exchange(Game.lives, VariableValue_Round(value));
    if (before > 0 && Game.lives < 1) PerformEventAll(EVENT_OTHER, OTHER_NO_MORE_LIVES);
    return true;
}
bool SetHealth(Self, int, const RValue& value) {
    const double before = std::exchange(Game.health, RValue_GetReal(value));
    if (before > 0 && Game.health <= 0) PerformEventAll(EVENT_OTHER, OTHER_NO_MORE_HEALTH);
    return true;
}

bool SetShowScore(Self, int, const RValue& value) {
    Game.showScore = VariableValue_IsOneOrMore(value);
    Game.showScoreWritten = true;
    return true;
}

template<ScopedValue GameState::*Caption> bool GetCaption(Self, int, RValue& result) {
    const RValue& caption = Game.*Caption;
    if (RValue_GetKind(caption) == VALUE_STRING)
        RValue_CopyConstruct(result, caption);
    else
        result = RValue::String("");
    return true;
}
template<ScopedValue GameState::*Caption> bool SetCaption(Self, int, const RValue& value) {
    const bool isText = RValue_GetKind(value) == VALUE_STRING;
    RValue_Assign(Game.*Caption, isText ? value : RValue::Undefined());
    return true;
}

// Transitions between rooms have never worked, so the kind stays 0.
bool SetTransitionKind(Self, int, const RValue& value) {
    RValue_GetReal(value); // what is no number is an error all the same
    DebugConsole.Output("BUG: Room transitions don't function well - setting to 0 - look at Variable_BuiltIn "
                        "SV_TransitionKind() .\n");
    Game.transitionKind = 0;
    return true;
}
bool Ignore(Self, int, const RValue&) { return true; }

// --- errors ---

bool SetErrorOccurred(Self, int, const RValue& value) {
    ErrorOccurred = RValue_GetReal(value) >= 0.5;
    return true;
}
bool GetErrorLast(Self, int, RValue& result) {
    result = RValue::String(ErrorLast.c_str());
    return true;
}
bool SetErrorLast(Self, int, const RValue& value) {
    ErrorLast = RValue_GetText(value);
    return true;
}

// --- the instances of the room ---

bool GetInstanceCount(Self, int, RValue& result) {
    result = RValue::Real(CurrentInstances ? CurrentInstances->active.Count() : -1);
    return true;
}
bool GetInstanceId(Self, int arrayIndex, RValue& result) {
    const CInstance* instance = Instance_GetNth(arrayIndex);
    result = RValue::Real(instance ? instance->id : TARGET_NOONE);
    return true;
}

// --- the arguments of the running script ---

bool HasArgument(int index) { return index >= 0 && index < VM_ArgumentCount; }

bool GetArgumentFromList(Self, int arrayIndex, RValue& result) {
    if (!HasArgument(arrayIndex)) {
        Error_Raise("illegal access of argument, argument is not provided to script");
        return false;
    }
    RValue_CopyConstruct(result, VM_ArgumentArea[arrayIndex]);
    return true;
}
bool SetArgumentInList(Self, int arrayIndex, const RValue& value) {
    const int index = VariableIndex_Clamp(arrayIndex, 16);
    if (HasArgument(index)) RValue_Assign(VM_ArgumentArea[index], value);
    return true;
}

template<int Index> bool GetArgument(Self self, int arrayIndex, RValue& result) {
    result = RValue::Undefined();
    return !HasArgument(Index) || Array_GetIndexed(result, VM_ArgumentArea[Index], self, arrayIndex);
}
template<int Index> bool SetArgument(Self self, int arrayIndex, const RValue& value) {
    if (HasArgument(Index)) Array_SetIndexed(VM_ArgumentArea[Index], value, self, arrayIndex);
    return true;
}

// --- constants ---

bool GetUndefined(Self, int, RValue& result) {
    result = RValue::Undefined();
    return true;
}
bool GetNaN(Self, int, RValue& result) {
    result = RValue::Real(std::numeric_limits<double>::quiet_NaN());
    return true;
}
bool GetInfinity(Self, int, RValue& result) {
    result = RValue::Real(std::numeric_limits<double>::infinity());
    return true;
}
template<intptr_t Address> bool GetPointer(Self, int, RValue& result) {
    result = RValue::Ptr(reinterpret_cast<void*>(Address));
    return true;
}

// --- the clock ---

bool GetCurrentTime(Self, int, RValue& result) {
    result = RValue::Real(static_cast<double>(Timing_Time() / 1000));
    return true;
}
template<int std::tm::*Part, int FirstValue> bool GetDatePart(Self, int, RValue& result) {
    result = RValue::Real(Date_CurrentTime().*Part + FirstValue);
    return true;
}

// --- the display and the mouse on it ---

bool GetAntialiasLevels(Self, int, RValue& result) {
    result = RValue::Real(GameDisplay.antialiasLevels);
    return true;
}
bool GetApplicationSurface(Self, int, RValue& result) {
    result = RValue::Real(ApplicationSurface.surface);
    return true;
}
template<auto Read> bool GetFrom(Self, int, RValue& result) {
    result = RValue::Real(Read());
    return true;
}
int MouseX() { return Window_ViewsMouseGetX(0); }
int MouseY() { return Window_ViewsMouseGetY(0); }

constexpr BuiltinVariableRow ROWS[] = {
    {"score", GetState<&GameState::score>, SetScore},
    {"lives", GetState<&GameState::lives>, SetLives},
    {"health", GetState<&GameState::health>, SetHealth},
    {"show_score", GetState<&GameState::showScore>, SetShowScore},
    {"show_lives", GetState<&GameState::showLives>, SetFlag<&GameState::showLives>},
    {"show_health", GetState<&GameState::showHealth>, SetFlag<&GameState::showHealth>},
    {"caption_score", GetCaption<&GameState::captionScore>, SetCaption<&GameState::captionScore>},
    {"caption_lives", GetCaption<&GameState::captionLives>, SetCaption<&GameState::captionLives>},
    {"caption_health", GetCaption<&GameState::captionHealth>, SetCaption<&GameState::captionHealth>},
    {"cursor_sprite", GetState<&GameState::cursorSprite>, SetNumber<&GameState::cursorSprite>},

    {"transition_kind", GetState<&GameState::transitionKind>, SetTransitionKind},
    {"transition_steps", GetConstant<0>, Ignore},

    {"event_type", GetNumber<EventTypeCurrent>},
    {"event_number", GetNumber<EventNumber>},
    {"event_object", GetNumber<EventObject>},
    {"event_action", GetConstant<0>},
    {"event_data", GetNumber<EventDataMap>},
    {"async_load", GetNumber<AsyncLoadMap>},
    {"iap_data", GetConstant<-1>},
    {"error_occurred", GetNumber<ErrorOccurred>, SetErrorOccurred},
    {"error_last", GetErrorLast, SetErrorLast},
    {"instance_count", GetInstanceCount},
    {"instance_id", GetInstanceId},

    {"argument_relative", GetNumber<RelativeFlag>},
    {"argument", GetArgumentFromList, SetArgumentInList},
    {"argument0", GetArgument<0>, SetArgument<0>},
    {"argument1", GetArgument<1>, SetArgument<1>},
    {"argument2", GetArgument<2>, SetArgument<2>},
    {"argument3", GetArgument<3>, SetArgument<3>},
    {"argument4", GetArgument<4>, SetArgument<4>},
    {"argument5", GetArgument<5>, SetArgument<5>},
    {"argument6", GetArgument<6>, SetArgument<6>},
    {"argument7", GetArgument<7>, SetArgument<7>},
    {"argument8", GetArgument<8>, SetArgument<8>},
    {"argument9", GetArgument<9>, SetArgument<9>},
    {"argument10", GetArgument<10>, SetArgument<10>},
    {"argument11", GetArgument<11>, SetArgument<11>},
    {"argument12", GetArgument<12>, SetArgument<12>},
    {"argument13", GetArgument<13>, SetArgument<13>},
    {"argument14", GetArgument<14>, SetArgument<14>},
    {"argument15", GetArgument<15>, SetArgument<15>},
    {"argument_count", GetNumber<VM_ArgumentCount>},

    {"undefined", GetUndefined},
    {"NaN", GetNaN},
    {"infinity", GetInfinity},
    {"pointer_null", GetPointer<0>},
    {"pointer_invalid", GetPointer<-1>},
    {"webgl_enabled", GetConstant<1>},
    {"os_type", GetConstant<0>},
    {"os_device", GetConstant<-1>},
    {"os_browser", GetConstant<-1>},
    {"os_version", GetFrom<Host_GetOSVersion>},

    {"current_time", GetCurrentTime},
    {"current_year", GetDatePart<&std::tm::tm_year, 1900>},
    {"current_month", GetDatePart<&std::tm::tm_mon, 1>},
    {"current_day", GetDatePart<&std::tm::tm_mday, 0>},
    {"current_weekday", GetDatePart<&std::tm::tm_wday, 0>},
    {"current_hour", GetDatePart<&std::tm::tm_hour, 0>},
    {"current_minute", GetDatePart<&std::tm::tm_min, 0>},
    {"current_second", GetDatePart<&std::tm::tm_sec, 0>},

    {"application_surface", GetApplicationSurface},
    {"display_aa", GetAntialiasLevels},
    {"browser_width", GetFrom<Window_GetWidth>},
    {"browser_height", GetFrom<Window_GetHeight>},
    {"mouse_x", GetFrom<MouseX>},
    {"mouse_y", GetFrom<MouseY>},
};

} // namespace

BuiltinVariableTable GameState_Variables() { return ROWS; }
