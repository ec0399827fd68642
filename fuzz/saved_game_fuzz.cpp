// Damaged saves, loaded into a game that runs and played for some frames. A save that is refused must leave
// the game as it was. With "--without-layers" the game is one of the older kind.
#include "damage.h"
#include "object/room_change_request.h"
#include "room/live_room.h"
#include "runner/frame/room_switching.h"
#include "runner/saves/eventful_game.h"
#include "runner/saves/saved_game.h"
#include "script/errors.h"
#include "support/played_game.h"

namespace {

using eventful::Bytes, eventful::Do, eventful::Save;

// With values of every kind, a name that is made while it runs, a virtual key, and an instance that sleeps
// and knows itself.
packer::GameBuilder MakeGame(bool layers) {
    packer::GameBuilder game = eventful::EventfulGame(layers);
    const std::string values = "push.s \"text\"\nconv.s.v\npush.l 5\nconv.l.v\npush.b true\nconv.b.v\n"
                               "call.i @@NewZVLArray@@ 2\ncall.i @@NewZVLArray@@ 2\n";
    const std::string madeName = values + "push.s \"made\"\nconv.s.v\ncall.i variable_global_set 2\npopz.v\n";
    const std::string sleep = "push.v self.id\ncall.i instance_deactivate_object 1\npopz.v\n";
    game.globalCode.push_back({"values", values + "pop.v.v global.row\n" + madeName});
    game.objects.push_back(
        {.name = "obj_sleeper",
         .events = {{"Create", values + "pop.v.v self.row\ncall.i @@This@@ 0\npop.v.v self.me\n" +
                                   Do("virtual_key_add", {0, 0, 8, 8, 32})},
                    {"Step", sleep}}});
    for (packer::Room& room : game.rooms)
        (layers ? room.layers[0].instances : room.instances).push_back({"obj_sleeper"});
    return game;
}

// Most of a save is the marks of the globals, which are all alike: the edits keep before and behind them.
void Damage(Bytes& save, const std::vector<Edit>& edits) {
    constexpr size_t FRONT = 512, MARKS = 4 * GLOBAL_MARK_COUNT, CUT_OFF = 255;
    size_t length = save.size();
    for (const Edit& edit : edits) {
        const std::span back = std::span(save).subspan(MARKS);
        if (edit.region == CUT_OFF)
            length = MARKS + edit.place % back.size();
        else
            edit.Apply(edit.region % 8 ? back : std::span(save).first(FRONT), 1);
    }
    save.resize(length);
}

void Play() {
    for (int room : {eventful::KEPT_ROOM, eventful::OTHER_ROOM}) {
        RoomChangeRequest = ROOM_CHANGE_NONE;
        Start_Frame();
        Run_Step();
        End_Frame(false); // or no vertex buffer would ever be used again
        SwitchRoom(room);
    }
    Save();
}

Bytes Sound; // from which every input starts

} // namespace

// One game serves all inputs: loading the sound save puts it back.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    std::freopen("/dev/null", "w", stdout);
    const bool layers = std::count(*argv, *argv + *argc, std::string("--without-layers")) == 0;
    thread_local PlayedGame played(MakeGame(layers)); // so that it ends before the engine's statics
    played.Frames(2);
    SwitchRoom(eventful::OTHER_ROOM);
    played.Frames(2);
    Sound = Save();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!GameSave_Load(Sound)) __builtin_trap();
    const Bytes before = Save(); // numbers of layers and elements go on from input to input
    Bytes damaged = Sound;
    Damage(damaged, ReadEdits(data, size));
    const ErrorSuppression quiet; // the game's code meets variables that are no longer what they were
    if (GameSave_Load(damaged))
        Play();
    else if (Save() != before)
        __builtin_trap();
    return 0;
}
