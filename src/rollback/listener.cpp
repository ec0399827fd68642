// What the rollback library asks of the game: its states, its frames once more, and an ear for events.
#include <algorithm>
#include <string>
#include <unordered_map>

#include "core/consoles.h"
#include "core/time/game_speed.h"
#include "core/time/timing.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/room_change_request.h"
#include "object/session_frame.h"
#include "rollback/input_records.h"
#include "rollback/rollback.h"
#include "rollback/state/room_state.h"
#include "rollback/state/state_diff.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "script/errors.h"
#include "script/methods.h"
#include "value/conversions.h"

namespace {

class ZVSessionListener final : public SessionListener {
  public:
    bool SaveState(StateBlock& state, StateBlock& extra) override;
    bool LoadState(StateBlock state, StateBlock extra) override;
    bool LogState(const char* name, StateBlock state) override;
    bool CompareStates(StateBlock first, StateBlock second) override {
        StateDiff_Compare(first, second);
        return true;
    }
    void FreeState(StateBlock block) override {
        frames.erase(block.data());
        delete[] block.data();
    }
    bool AdvanceFrame() override {
        Rollback_AdvanceFrame();
        return !Run_IsEnding() && !Rollback.leaveRequested;
    }
    bool HandleEvent(const SessionEvent& event) override;

    void SaveAgain();

  private:
    struct KeptFrame {
        std::unique_ptr<RoomState> room;
        std::vector<uint8_t> later; // to be loaded instead, unless it is empty
    };
    std::unique_ptr<RoomState> WriteState(); // null when it is not complete

    ByteWriter writer; // kept: fresh memory for every frame would cost more than filling it
    std::unordered_map<const uint8_t*, KeptFrame> frames; // by their states
    const uint8_t* newest = nullptr;
};

// --- states: the frame, the instances, everybody's last inputs, the random generator -----------------------

constexpr const char* SEPARATOR = "--------------------------\n";

StateBlock NewBlock(const ByteWriter& writer) {
    auto* bytes = new uint8_t[writer.Size()];
    std::ranges::copy(writer.Bytes(), bytes);
    return {bytes, writer.Size()};
}

RandomState ReadRandomState(ByteReader& reader) {
    RandomState random;
    reader.ReadBytes(&random, sizeof random);
    return random;
}

// "0a 1b ", with a line end after each so many.
void LogBytes(StateBlock bytes, size_t bytesInALine) {
    constexpr char DIGITS[] = "0123456789abcdef";
    std::string line;
    for (size_t index = 0; index < bytes.size(); ++index) {
        line += {DIGITS[bytes[index] / 16], DIGITS[bytes[index] % 16], ' '};
        if ((index + 1) % bytesInALine == 0) DebugConsole.Output("%s\n", std::exchange(line, {}).c_str());
    }
    DebugConsole.Output("%s\n", line.c_str());
}

void Rollback_LogStateSummary(StateBlock state) {
    ByteReader reader(state, "rollback state");
    DebugConsole.Output("** state summary **\ncurrent frame: %d\nsize: %zu bytes\n\n",
                        int(reader.ReadInt64()), state.size());
    SavedObjects objects;
    std::vector<CInstance*> instances;
    const bool isWhole = RollbackState_ReadInstances(reader, objects, instances);
    DebugConsole.Output("number of instances: %zu\n", instances.size());
    for (const CInstance* instance : instances)
        DebugConsole.Output("- %s, x: %4f, y: %4f\n", Object_GetName(instance->object_index), instance->x,
                            instance->y);
    DebugConsole.Output("\n");
    if (!isWhole) return;

    const size_t inputBytes = RollbackInput_LastInputs().size();
    DebugConsole.Output("\ninput data:\n");
    LogBytes({reader.ReadBytes(inputBytes), inputBytes}, SIZE_MAX);
    const RandomState random = ReadRandomState(reader);
    DebugConsole.Output("random state:\nseed: %d\nindex: %d\nstate: ", int(random.seed), int(random.index));
    for (uint32_t word : random.words)
        DebugConsole.Output("%04x ", word);
    DebugConsole.Output("\n");
}

std::unique_ptr<RoomState> ZVSessionListener::WriteState() {
    auto room = std::make_unique<RoomState>();
    writer.Clear();
    writer.Write(PlayedFrame.number);
    if (!RollbackState_SaveInstances(writer, *room)) return nullptr;
    writer.WriteBytes(RollbackInput_LastInputs());
    RandomState random;
    Random_SaveState(random);
    writer.WriteBytes({reinterpret_cast<const uint8_t*>(&random), sizeof random});
    return room;
}

// What is not compared stays here, and the second block empty.
bool ZVSessionListener::SaveState(StateBlock& state, StateBlock& extra) {
    std::unique_ptr<RoomState> room = WriteState();
    if (!room) return false;
    state = NewBlock(writer);
    extra = {};
    newest = state.data();
    frames[newest].room = std::move(room);
    if (PlayedFrame.number != 0) return true;
    DebugConsole.Output("%s", SEPARATOR);
    Rollback_LogStateSummary(state);
    DebugConsole.Output("%s", SEPARATOR);
    return true;
}

void ZVSessionListener::SaveAgain() {
    const auto frame = frames.find(newest);
    if (frame == frames.end()) return;
    std::unique_ptr<RoomState> room = WriteState();
    if (!room) return;
    frame->second.room = std::move(room);
    frame->second.later.assign(writer.Bytes().begin(), writer.Bytes().end());
}

bool ZVSessionListener::LoadState(StateBlock state, StateBlock) {
    const KeptFrame& frame = frames.at(state.data());
    ByteReader reader(frame.later.empty() ? state : frame.later, "rollback state");
    PlayedFrame.number = reader.ReadInt64();
    if (!RollbackState_LoadInstances(reader, *frame.room)) return false;
    reader.ReadBytes(RollbackInput_LastInputs().data(), RollbackInput_LastInputs().size());
    Random_RestoreState(ReadRandomState(reader));
    return RoomChangeRequest == ROOM_CHANGE_NONE;
}

bool ZVSessionListener::LogState(const char*, StateBlock state) {
    DebugConsole.Output("%s", SEPARATOR);
    Rollback_LogStateSummary(state);
    DebugConsole.Output("\n");
    LogBytes(state, 32);
    DebugConsole.Output("%s", SEPARATOR);
    return false;
}

// --- events ------------------------------------------------------------------------------------------------

struct EventField {
    const char* name;
    int value;
};

void TellGame(int event, int id, std::initializer_list<EventField> fields) {
    RValue parameter;
    Struct_NewValue(parameter);
    Struct_InitAsObject(parameter);
    for (const EventField& field : fields)
        parameter.object->AddInt(field.name, field.value, PROPERTY_NORMAL);
    Rollback.eventId = id;
    Rollback.eventParameter = std::make_unique<KeptValue>();
    Rollback.eventParameter->Set(parameter);
    PerformEventAll(EVENT_OTHER, event);
}

// It knows whose it is before its first event.
void CreatePlayer(int player, RoomLayer& layer) {
    auto* instance =
        new CInstance(0, 0, Instance_NewId(RollbackChoices.playerObject), RollbackChoices.playerObject, true);
    instance->depth = static_cast<float>(layer.depth);
    Instance_JoinRoom(instance, &layer);
    if (instance->object->usesPhysics) instance->CreatePhysicsBody(nullptr);
    if (!instance->Has(INSTANCE_MANAGED))
        Error_Raise("Player objects must be managed when running multiplayer games.");
    instance->AddInt("player_id", player, PROPERTY_NORMAL);
    instance->AddBool("player_local", player == Rollback.localPlayer, PROPERTY_NORMAL);
    Instance_Begin(instance);
}

void CreatePlayers() {
    if (RollbackChoices.playerObject == -1)
        return DebugConsole.Output("If player objects are created manually, make sure they are managed or "
                                   "multiplayer may not work correctly.\n");
    for (int player = 0; player < Rollback.playerCount; ++player) {
        RoomLayer* layer = Layer_FindByName(Room_Current(), "Instances");
        if (layer && Object_Exists(RollbackChoices.playerObject)) CreatePlayer(player, *layer);
    }
}

void StartPlaying() {
    constexpr uint32_t START_SEED = 0; // the same on every machine
    Rollback.running = true;
    RollbackInput_Allocate(Rollback.playerCount);
    PlayedFrame.number = 0;
    Random_SaveState(Rollback.drawRandom);
    Random_SetSeed(START_SEED);
    CreatePlayers();
    TellGame(OTHER_ROLLBACK_START, 0,
             {{"num_players", Rollback.playerCount}, {"player_id", Rollback.localPlayer}});
}

bool ZVSessionListener::HandleEvent(const SessionEvent& event) {
    const EventField player{"player_id", event.player};
    switch (event.code) {
    case SessionEvent::SessionRunning:
        StartPlaying();
        break;
    case SessionEvent::TimeSyncAdvice:
        Rollback.waitUntil = Timing_Time() + Real_ToInt64(event.player * 1e6 / GameSpeed_GetFPS());
        break;
    case SessionEvent::PeerSynchronizing:
        TellGame(OTHER_ROLLBACK_EVENT, event.code, {player, {"count", event.a}, {"total", event.b}});
        break;
    case SessionEvent::PeerInterrupted:
        TellGame(OTHER_ROLLBACK_EVENT, event.code, {player, {"timeout", event.a}});
        break;
    case SessionEvent::PeerConnected:
    case SessionEvent::PeerSynchronized:
    case SessionEvent::PeerDisconnected:
    case SessionEvent::PeerResumed:
        TellGame(OTHER_ROLLBACK_EVENT, event.code, {player});
        break;
    }
    return true;
}

// Never destroyed: a session that is open when the process ends still calls it.
ZVSessionListener& Listener() {
    static auto& listener = *new ZVSessionListener;
    return listener;
}

} // namespace

SessionListener& Rollback_GetListener() { return Listener(); }

void Rollback_SaveAgain() { Listener().SaveAgain(); }
