// Hands the compiled game to the engine. The data file names events by their position in this table, so its
// order is part of the game.
#include <iterator>

#include "game/event_frame.h"
#include "game/events.h"
#include "game/references.h"
#include "object/events.h"
#include "runner/upcalls.h"

namespace references {
LinkedVariableRef acceleration{"acceleration", -1}, ai_score{"ai_score", -1}, maxspd{"maxspd", -1},
    player_score{"player_score", -1}, vspd{"vspd", -1};
LinkedVariableRef y{"y", -1}, bbox_top{"bbox_top", -1}, bbox_bottom{"bbox_bottom", -1},
    room_height{"room_height", -1}, sprite_yoffset{"sprite_yoffset", -1}, direction{"direction", -1},
    speed{"speed", -1}, x{"x", -1}, vspeed{"vspeed", -1};
LinkedFunctionRef clamp{"clamp", 0}, randomize{"randomize", 0}, room_restart{"room_restart", 0},
    variable_global_exists{"variable_global_exists", 0}, draw_text{"draw_text", 0}, string{"string", 0};
} // namespace references

using namespace references;

namespace {

// The objects have no parents of their own yet: their variables' first values would come from there.
void InheritPreCreate(const char* name, CInstance* self, CInstance* other) {
    EventFrame event(name, self, other);
    event.Line(1);
    PerformEventInherited(self, other);
}

constexpr int OWN_VARIABLES = 5;
LinkedVariableRef* Variables[] = {
    &acceleration, &ai_score,       &maxspd,    &player_score, &vspd, &y,      &bbox_top, &bbox_bottom,
    &room_height,  &sprite_yoffset, &direction, &speed,        &x,    &vspeed, nullptr};
LinkedFunctionRef* Functions[] = {&clamp,     &randomize, &room_restart, &variable_global_exists,
                                  &draw_text, &string,    nullptr};

struct NamedEvent {
    const char* name;
    CompiledEvent function;
};
constexpr NamedEvent EVENT_FUNCTIONS[] = {
    {"zvl_Object_obj_divider_PreCreate_0", Divider_PreCreate},
    {"zvl_Object_obj_player_Create_0", Player_Create},
    {"zvl_Object_obj_player_Step_0", Player_Step},
    {"zvl_Object_obj_player_Keyboard_38", Player_KeyUp},
    {"zvl_Object_obj_player_Keyboard_40", Player_KeyDown},
    {"zvl_Object_obj_player_Keyboard_0", Player_NoKey},
    {"zvl_Object_obj_player_Other_1", Player_IntersectBoundary},
    {"zvl_Object_obj_player_PreCreate_0", Player_PreCreate},
    {"zvl_Object_obj_ai_Create_0", Computer_Create},
    {"zvl_Object_obj_ai_Step_0", Computer_Step},
    {"zvl_Object_obj_ai_Other_1", Computer_IntersectBoundary},
    {"zvl_Object_obj_ai_PreCreate_0", Computer_PreCreate},
    {"zvl_Object_obj_ball_Create_0", Ball_Create},
    {"zvl_Object_obj_ball_Step_0", Ball_Step},
    {"zvl_Object_obj_ball_Collision_obj_player", Ball_HitPlayer},
    {"zvl_Object_obj_ball_Collision_obj_ai", Ball_HitComputer},
    {"zvl_Object_obj_ball_Other_1", Ball_IntersectBoundary},
    {"zvl_Object_obj_ball_Other_0", Ball_OutsideRoom},
    {"zvl_Object_obj_ball_PreCreate_0", Ball_PreCreate},
    {"zvl_Object_obj_game_Create_0", Game_Create},
    {"zvl_Object_obj_game_Draw_0", Game_Draw},
    {"zvl_Object_obj_game_PreCreate_0", Game_PreCreate},
};

constexpr int EVENT_COUNT = std::size(EVENT_FUNCTIONS);
LinkedCodeEntry CodeEntries[EVENT_COUNT];
LinkedEvent Events[EVENT_COUNT];

} // namespace

void Divider_PreCreate(CInstance* self, CInstance* other) {
    InheritPreCreate("zvl_Object_obj_divider_PreCreate_0", self, other);
}
void Player_PreCreate(CInstance* self, CInstance* other) {
    InheritPreCreate("zvl_Object_obj_player_PreCreate_0", self, other);
}
void Computer_PreCreate(CInstance* self, CInstance* other) {
    InheritPreCreate("zvl_Object_obj_ai_PreCreate_0", self, other);
}
void Ball_PreCreate(CInstance* self, CInstance* other) {
    InheritPreCreate("zvl_Object_obj_ball_PreCreate_0", self, other);
}
void Game_PreCreate(CInstance* self, CInstance* other) {
    InheritPreCreate("zvl_Object_obj_game_PreCreate_0", self, other);
}

int Game_FillLinkRecord(GameLinkRecord& record) {
    for (int index = 0; index < EVENT_COUNT; ++index) {
        const NamedEvent& event = EVENT_FUNCTIONS[index];
        CodeEntries[index] = {event.name, 100000 + index};
        Events[index] = {event.name, reinterpret_cast<void (*)()>(event.function), &CodeEntries[index]};
    }
    record.instanceVariableCount = OWN_VARIABLES;
    record.globalVariableCount = OWN_VARIABLES;
    record.codeEntryCount = EVENT_COUNT;
    record.variables = Variables;
    record.functions = Functions;
    record.events = Events;
    record.frameChain = &EventFrames;
    return 0;
}
