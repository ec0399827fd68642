#include "runner/saves/saved_game.h"

#include <algorithm>
#include <stdexcept>

#include "audio/voices.h"
#include "core/consoles.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/view/view.h"
#include "input/virtual_keys/virtual_keys.h"
#include "network/async_events.h"
#include "object/room_change_request.h"
#include "object/time/time_sources.h"
#include "object/variables/game_state.h"
#include "particle/particle_layers.h"
#include "room/cameras/cameras.h"
#include "room/drawing/frame_drawing.h"
#include "room/live_room.h"
#include "room/room_saves.h"
#include "runner/frame/room_switching.h"
#include "runner/frame/update_stages.h"
#include "runner/loading/game_header.h"
#include "runner/saves/saved_variables.h"

namespace {

constexpr int32_t SAVE_VERSION = 852;
constexpr size_t NUMBER = 4;

void ReadVersion(SaveReader& reader) {
    if (reader.ReadInt32() != SAVE_VERSION) reader.Fail("it is of another version");
}

// The layout stands as a negative number where the first saves have the number of names.
void WriteLayout(SaveWriter& writer) { writer(-int32_t(SaveLayout::newest)); }

void ReadLayout(SaveReader& reader) {
    const int32_t mark = reader.At(reader.Position()).ReadInt32();
    if (mark >= 0) return;
    if (mark < -int32_t(SaveLayout::newest)) reader.Fail("a newer version of the engine wrote it");
    reader.layout = SaveLayout(-mark);
    reader.Skip(NUMBER);
}

// --- the header --------------------------------------------------------------------------------------------

struct SavedHeader {
    int32_t gameId = 0, room = 0, request = 0;
    GameState game;
    bool drawEvents = true;
};

void StreamCaption(SaveWriter& writer, const ScopedValue& caption) {
    writer(std::string(RValue_GetKind(caption) == VALUE_STRING ? RValue_GetText(caption) : ""));
}
void StreamCaption(SaveReader& reader, ScopedValue& caption) { caption = ScopedValue(reader.ReadText()); }

template<class Stream> void StreamGameState(Stream& stream, GameState& game) {
    stream(game.transitionKind, game.score, game.showScore, game.showScoreWritten);
    StreamCaption(stream, game.captionScore);
    stream(game.lives, game.showLives);
    StreamCaption(stream, game.captionLives);
    stream(game.health, game.showHealth);
    StreamCaption(stream, game.captionHealth);
    stream(game.cursorSprite, game.drawCount);
}

void WriteHeader(SaveWriter& writer) {
    writer(SAVE_VERSION, Header.gameId, CurrentRoomIndex, RoomChangeRequest);
    StreamGameState(writer, Game);
    writer(DrawEventsEnabled);
}

bool IsRequest(int32_t request) {
    return Room_Exists(request) || request == ROOM_CHANGE_NONE || request == ROOM_CHANGE_END_GAME ||
           request == ROOM_CHANGE_RESTART || request == ROOM_CHANGE_LOAD_GAME || request == ROOM_CHANGE_ABORT;
}

void GameSave_ReadHeader(SaveReader& reader, SavedHeader& header) {
    ReadVersion(reader);
    reader(header.gameId, header.room, header.request);
    if (!IsRequest(header.request)) reader.Fail("it goes on in a room that does not exist");
    StreamGameState(reader, header.game);
    if (header.game.drawCount > HIGHEST_SAVED_ID) reader.Fail("no game has drawn so many frames");
    reader(header.drawEvents);
}

void RestoreHeader(SavedHeader& header) {
    Header.gameId = header.gameId;
    CurrentRoomIndex = header.room;
    // A game that was ending or about to start again goes on: whoever loads it wants to play.
    RoomChangeRequest = Room_Exists(header.request) ? header.request : int32_t(ROOM_CHANGE_NONE);
    Game = std::move(header.game);
    DrawEventsEnabled = header.drawEvents;
}

// --- the rooms ---------------------------------------------------------------------------------------------

struct SavedRooms {
    int32_t slotCount = 0, lastInstanceID = 0, lastTileID = 0;
    int32_t lastLayerID = 0, lastElementID = 0;
    std::vector<SavedRoom> rooms;
};

void WriteRooms(SaveWriter& writer) {
    writer.Count(LiveRoomSlots.size());
    writer(LastInstanceID, LastTileID);
    for (const std::unique_ptr<CRoom>& room : LiveRoomSlots) {
        writer(room != nullptr);
        if (room) CRoom_Serialise(*room, writer);
    }
}

void GameSave_ReadRooms(SaveReader& reader, const SavedHeader& header, SavedRooms& saved) {
    saved.slotCount = reader.ReadCount(NUMBER);
    reader(saved.lastInstanceID, saved.lastTileID);
    if (std::max(saved.lastInstanceID, saved.lastTileID) > HIGHEST_SAVED_ID) reader.Fail("no ids are left");
    for (int32_t index = 0; index < saved.slotCount; ++index)
        if (reader.ReadBool32()) saved.rooms.push_back(CRoom_Deserialise(reader, index));
    if (!Room_Exists(header.request) &&
        std::ranges::find(saved.rooms, header.room, &SavedRoom::index) == saved.rooms.end())
        reader.Fail("the room in which it goes on is missing");
}

void WriteArrangement(SaveWriter& writer) {
    writer.Added(SaveLayout::arranged, Layer_LastID(), Layer_LastElementID());
    for (const std::unique_ptr<CRoom>& room : LiveRoomSlots)
        if (room) Room_WriteArrangement(*room, writer);
}

void ReadArrangement(SaveReader& reader, SavedRooms& saved) {
    reader.Added(SaveLayout::arranged, saved.lastLayerID, saved.lastElementID);
    if (std::max(saved.lastLayerID, saved.lastElementID) > HIGHEST_SAVED_ID) reader.Fail("no ids are left");
    for (SavedRoom& room : saved.rooms)
        Room_ReadArrangement(room, reader);
}

void RestoreRooms(SavedRooms& saved) {
    LastInstanceID = saved.lastInstanceID;
    LastTileID = saved.lastTileID;
    Layer_SetIDFloor(saved.lastLayerID);
    Layer_SetElementIDFloor(saved.lastElementID);
    LiveRoomSlots.resize(saved.slotCount);
    for (SavedRoom& room : saved.rooms)
        Room_Restore(room);
    ParticleSystem_AttachToRoom();
    if (Room_Current()) GR_SizeWindowForRoom();
}

// --- numbers that are given only once ----------------------------------------------------------------------

// What has them ends with its run, but variables still hold them, and must not find others under them later.
struct GivenNumbers {
    int32_t surface = 0, voice = 0, timeSource = 0, request = 0;
};

void WriteGivenNumbers(SaveWriter& writer) {
    writer.Added(SaveLayout::resumed, NextSurfaceId, LastVoiceId, LastTimeSourceId, NextRequestId.load());
}

void ReadGivenNumbers(SaveReader& reader, GivenNumbers& saved) {
    reader.Added(SaveLayout::resumed, saved.surface, saved.voice, saved.timeSource, saved.request);
    if (std::max({saved.surface, saved.voice, saved.timeSource, saved.request}) > HIGHEST_SAVED_ID)
        reader.Fail("no numbers are left");
}

void RestoreGivenNumbers(const GivenNumbers& saved) {
    NextSurfaceId = std::max(NextSurfaceId, saved.surface);
    LastVoiceId = std::max(LastVoiceId, saved.voice);
    LastTimeSourceId = std::max(LastTimeSourceId, saved.timeSource);
    NextRequestId = std::max(NextRequestId.load(), saved.request);
}

// --- the whole ---------------------------------------------------------------------------------------------

struct SavedGame {
    SavedHeader header;
    SavedVariables variables;
    ByteReader cameras;
    SavedRooms rooms;
    VirtualKeyTable virtualKeys;
    SavedReferences references;
    GivenNumbers givenNumbers;
};

void CheckVariableIDs(const SavedGame& saved, const SaveReader& reader) {
    for (const SavedRoom& room : saved.rooms.rooms)
        for (const SavedInstance& instance : room.instances)
            for (const SavedVariable& variable : instance.variables)
                if (!saved.variables.Knows(variable.id)) reader.Fail("a variable has no name");
}

void Read(SaveReader reader, SavedGame& saved) {
    GameSave_ReadHeader(reader, saved.header);
    GameSave_ReadGlobals(reader, saved.variables);
    saved.cameras = reader;
    CCameraManager trial;
    trial.Deserialize(reader);
    GameSave_ReadRooms(reader, saved.header, saved.rooms);
    saved.virtualKeys = VirtualKeys_Load(reader);
    ReadLayout(reader);
    GameSave_ReadNames(reader, saved.variables);
    CheckVariableIDs(saved, reader);
    ReadArrangement(reader, saved.rooms);
    saved.references.Read(reader);
    ReadGivenNumbers(reader, saved.givenNumbers);
}

void ChooseInstances(std::vector<SavedRoom>& rooms, std::unordered_map<int32_t, CInstance*> running) {
    for (SavedRoom& room : rooms)
        for (SavedInstance& instance : room.instances)
            if (!instance.IsDead()) CInstance_Choose(instance, std::exchange(running[instance.id], nullptr));
}

void RestoreVariables(SavedVariables& variables, std::vector<SavedRoom>& rooms, SavedReferences& references) {
    for (const SavedRoom& room : rooms)
        references.AddInstances(room.instances);
    for (SavedRoom& room : rooms) {
        references.AddInstances(room.instances);
        for (SavedInstance& instance : room.instances) {
            if (!instance.instance) continue;
            variables.Translate(instance.variables);
            for (SavedVariable& variable : instance.variables)
                references.Resolve(variable.value, instance.instance->FindVar(variable.id));
        }
    }
    for (const SavedRoom& room : rooms)
        if (room.index == CurrentRoomIndex) references.AddInstances(room.instances);
    GameSave_RestoreGlobals(variables, references);
}

void Restore(SavedGame& saved) {
    ParticleSystem_LeaveLayers();
    std::unordered_map<int32_t, CInstance*> running = Room_DiscardLive();
    RestoreHeader(saved.header);
    RestoreGivenNumbers(saved.givenNumbers);
    ChooseInstances(saved.rooms.rooms, std::move(running));
    RestoreVariables(saved.variables, saved.rooms.rooms, saved.references);
    SaveReader cameras(saved.cameras);
    Cameras.Deserialize(cameras);
    RestoreRooms(saved.rooms);
    VirtualKeys = saved.virtualKeys;
}

} // namespace

void GameSave_Write(SaveWriter& writer) {
    WriteHeader(writer);
    GameSave_WriteGlobals(writer);
    Cameras.Serialize(writer);
    WriteRooms(writer);
    VirtualKeys_Save(writer);
    WriteLayout(writer);
    GameSave_WriteNames(writer);
    WriteArrangement(writer);
    SavedReferences::Write(writer);
    WriteGivenNumbers(writer);
}

bool GameSave_Load(std::span<const uint8_t> bytes) {
    SavedGame saved;
    try {
        Read(SaveReader({bytes, "saved game"}), saved);
    } catch (const std::runtime_error& fault) { // or it is of a game with other variables
        DebugConsole.Output("WARNING: Game load failed, %s\n", fault.what());
        return false;
    }
    Restore(saved);
    ContinueRoom();
    UpdateActiveLists(); // the stage in which it was saved is over
    return true;
}
