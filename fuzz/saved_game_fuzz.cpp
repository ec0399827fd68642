// Damaged saves, loaded into a game that runs and played for some frames. The input says what to write where:
// six bytes for each number that becomes another one. A save that is refused must leave the game as it was.
#include <cstring>

#include "room/live_room.h"
#include "room/room_changes.h"
#include "runner/frame/room_switching.h"
#include "runner/saves/eventful_game.h"
#include "runner/saves/saved_game.h"
#include "script/code.h"
#include "script/errors.h"
#include "support/played_game.h"

namespace {

using eventful::Bytes, eventful::Save;

// Most of a save is the marks of the globals, which are all alike: three places in four lie behind them.
void Damage(Bytes& save, const uint8_t* data, size_t size) {
    constexpr size_t FRONT = 512, MARKS = 4 * GLOBAL_MARK_COUNT;
    for (; size >= 6; data += 6, size -= 6) {
        uint16_t place;
        std::memcpy(&place, data, sizeof place);
        const size_t offset = place < 0x4000 ? place % FRONT : MARKS + place % (save.size() - MARKS - 3);
        std::memcpy(&save[offset], data + 2, 4);
    }
}

void Play() {
    for (int room : {eventful::KEPT_ROOM, eventful::OTHER_ROOM}) {
        RoomChangeRequest = ROOM_CHANGE_NONE;
        Run_Step();
        Save();
        SwitchRoom(room);
    }
}

Bytes Sound; // from which every input starts

} // namespace

// The game is never ended: loading the sound save puts it back.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    std::freopen("/dev/null", "w", stdout);
    static auto* played = new PlayedGame(eventful::EventfulGame(true));
    SwitchRoom(eventful::OTHER_ROOM);
    Code_ExecutionOff = true; // its errors would end the process
    played->Frames(2);
    Sound = Save();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!GameSave_Load(Sound)) __builtin_trap();
    const Bytes before = Save();
    Bytes damaged = Sound;
    Damage(damaged, data, size);
    const ErrorSuppression quiet;
    if (GameSave_Load(damaged))
        Play();
    else if (Save() != before)
        __builtin_trap();
    return 0;
}
