// How game code defines, starts and leaves a session, and reads what its players do.
#include <string>
#include <string_view>

#include "core/consoles.h"
#include "object/instance.h"
#include "object/session_frame.h"
#include "rollback/builtin_tables.h"
#include "rollback/input_records.h"
#include "rollback/rollback.h"
#include "rollback/upcalls.h"
#include "script/errors.h"
#include "session/game_input.h"
#include "value/arguments.h"

namespace {

// A session that the game has left plays its step to the end. What the game says meanwhile is meant for the
// next one.
bool HasSession() { return Rollback.session && (!Rollback.leaveRequested || Rollback.startNext); }

// --- before the session ------------------------------------------------------------------------------------

bool IsInTime(const char* function) {
    if (!HasSession()) return true;
    Error_Raise("%s must be called before rollback_start_game and rollback_join_game", function);
    return false;
}

const WZObjectBase* StructIn(const RValue& value) {
    return RValue_GetKind(value) == VALUE_OBJECT ? value.object : nullptr;
}

void DefinePlayer(RValue&, CInstance*, CInstance*, int, RValue* args) {
    DebugConsole.Output("rollback_define_player\n");
    const int32_t object = Arg_GetInt32(args, 0);
    if (object != RollbackChoices.playerObject && IsInTime("rollback_define_player"))
        RollbackChoices.playerObject = object;
}

void DefineInput(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (IsInTime("rollback_define_input") && StructIn(args[0])) RollbackInput_Define(*args[0].object);
}

void DefineMockInput(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (IsInTime("rollback_define_mock_input") && StructIn(args[1]))
        RollbackInput_DefineMock(Arg_GetInt32(args, 0), *args[1].object);
}

// The sessions that game code can start have nobody to wait for.
void DefineInputFrameDelay(RValue&, CInstance*, CInstance*, int, RValue*) {
    IsInTime("rollback_define_input_frame_delay");
}

// --- starting and leaving ----------------------------------------------------------------------------------

// What follows the "=" of the first word that begins with the key.
std::string Rollback_GetLaunchParameter(std::string_view key) {
    for (int index = 1; const char* text = index <= Parameter_Count() ? Parameter_String(index) : nullptr;
         ++index) {
        const std::string_view word = text;
        const size_t sign = word.find('=');
        if (word.starts_with(key) && sign != word.npos) return std::string(word.substr(sign + 1));
    }
    return "";
}

std::string GameName() {
    constexpr const char* DEFAULT_GAME_ID = "5a0c7e52-93d1-4b6e-8f24-c61d0b7a39e8";
    const std::string name = Rollback_GetLaunchParameter("game");
    return name.empty() ? DEFAULT_GAME_ID : name;
}

void LogRequest(const char* function, CInstance* caller) {
    DebugConsole.Output("%s.\n", function);
    const CInstance* instance = Caller_AsInstance(caller);
    if (!instance || !instance->Has(INSTANCE_MANAGED))
        DebugConsole.Output("Warning: Function %s is called from an unmanaged instance.\n", function);
}

void OpenSession(int playerCount, bool syncTest) {
    auto session = std::make_shared<RollbackSession>();
    if (syncTest) {
        RollbackSession_OpenSyncTest(*session, Rollback_GetListener(), GameName().c_str(), playerCount,
                                     RollbackInput_Size());
        RollbackSession_SetRandomInputs(*session, RollbackChoices.useRandomInput);
    } else {
        RollbackSession_Open(*session, Rollback_GetListener(), GameName().c_str(), 1, RollbackInput_Size(),
                             0);
    }
    for (int number = 1, handle; number <= playerCount; ++number)
        RollbackSession_RegisterPlayer(
            *session, {number == 1 ? RollbackPlayerKind::Local : RollbackPlayerKind::Remote, number}, handle);
    Rollback.syncTest = syncTest;
    Rollback_BeginSession(std::move(session), playerCount, 0, syncTest);
}

void StartGame(RValue&, CInstance* self, CInstance*, int argc, RValue* args) {
    LogRequest("rollback_start_game", self);
    RollbackChoices.firstJoin = false;
    const int playerCount = Arg_GetInt32(args, 0);
    if (playerCount < 1 || playerCount > MAX_PLAYERS)
        return Error_Raise("rollback_start_game, number of players set to %d but must be in the range 1 to 4",
                           playerCount);
    const bool syncTest = argc < 2 || Arg_GetBool(args, 1);
    RollbackInput_SetDefaults();
    if (!syncTest && playerCount > 1)
        return Error_Raise("Multiplayer rollback is only supported in the tivraqd target.");
    if (Rollback.leaveRequested)
        Rollback.startNext = [=] { OpenSession(playerCount, syncTest); };
    else
        OpenSession(playerCount, syncTest);
}

void JoinGame(RValue& result, CInstance* self, CInstance*, int, RValue*) {
    LogRequest("rollback_join_game", self);
    result = RValue::Bool(false);
    if (!std::exchange(RollbackChoices.firstJoin, false)) return;
    RollbackInput_SetDefaults();
    DebugConsole.Output("Warning: You can only join multiplayer games in the tivraqd target.\n");
}

void LeaveGame(RValue&, CInstance*, CInstance*, int, RValue*) {
    DebugConsole.Output("rollback_leave_game.\n");
    if (!HasSession()) return; // or the wish would end the next session
    Rollback.leaveRequested = true;
    Rollback.startNext = nullptr;
    RollbackInput_ForgetDefinition();
}

// --- in the session ----------------------------------------------------------------------------------------

int PlayerOf(WZObjectBase* caller) {
    if (caller && caller->HasVar("player_id")) return RValue_ToInt32(caller->GetVarByName("player_id"));
    Error_Raise("Could not find player_id on this instance, you need to pass it in to rollback_get_input().");
    return 0;
}

void GetInput(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    result = RValue::Object(nullptr);
    if (!Rollback.running)
        return Error_Raise(
            "Do not read player input before the game has started. Call to rollback_get_input().");
    const int player = argc > 0 ? Arg_GetInt32(args, 0) : PlayerOf(Caller_Object(self));
    result.object = RollbackInput_GetPlayer(player, Rollback.syncTest);
}

void UseRandomInput(RValue&, CInstance*, CInstance*, int, RValue* args) {
    RollbackChoices.useRandomInput = Arg_GetBool(args, 0);
    if (Rollback.session) RollbackSession_SetRandomInputs(*Rollback.session, RollbackChoices.useRandomInput);
}

// Sessions on one machine have no news of peers to show.
void DisplayEvents(RValue&, CInstance*, CInstance*, int, RValue*) {}

constexpr BuiltinRow TABLE[] = {
    {"rollback_define_player", DefinePlayer, 1},
    {"rollback_define_input", DefineInput, 1},
    {"rollback_define_mock_input", DefineMockInput, 1},
    {"rollback_define_input_frame_delay", DefineInputFrameDelay, 1},
    {"rollback_start_game", StartGame, 1},
    {"rollback_join_game", JoinGame, 1},
    {"rollback_leave_game", LeaveGame, 1},
    {"rollback_get_input", GetInput, 1},
    {"rollback_use_random_input", UseRandomInput, 1},
    {"rollback_display_events", DisplayEvents, 1},
};

// --- variables ---------------------------------------------------------------------------------------------

template<auto& Record, auto Field> bool GetNumber(CInstance*, int, RValue& result) {
    result = RValue::Int64(Record.*Field);
    return true;
}

bool GetEventParameter(CInstance*, int, RValue& result) {
    RValue_CopyConstruct(result,
                         Rollback.eventParameter ? Rollback.eventParameter->Get() : RValue::Undefined());
    return true;
}

bool GetGameRunning(CInstance*, int, RValue& result) {
    result = RValue::Bool(Rollback.running);
    return true;
}

constexpr BuiltinVariableRow VARIABLES[] = {
    {"rollback_current_frame", GetNumber<PlayedFrame, &SessionFrame::number>},
    {"rollback_event_id", GetNumber<Rollback, &RollbackGame::eventId>},
    {"rollback_event_param", GetEventParameter},
    {"rollback_game_running", GetGameRunning},
};

} // namespace

BuiltinTable Rollback_Builtins() { return TABLE; }
BuiltinVariableTable Rollback_Variables() { return VARIABLES; }
