// obj_game: chooses the font and keeps and draws the points of both sides.
#include "game/event_frame.h"
#include "game/events.h"
#include "game/references.h"
#include "text/text_builtins.h"
#include "value/conversions.h"

using namespace references;

namespace {

constexpr int ALIGN_LEFT = 0;
constexpr int ALIGN_RIGHT = 2;
constexpr int FONT_SCORE = 0; // the font's place in the data file

// The names as texts for variable_global_exists, made once when the program starts.
const ScopedValue PlayerScoreName{"player_score"};
const ScopedValue ComputerScoreName{"ai_score"};

// A point restarts the room; the scores of the match must survive that.
void StartCounting(EventFrame& event, RValue& score, const RValue& name, int line) {
    if (RValue_ToBool(event.Call(variable_global_exists, {&name}))) return;
    event.Line(line);
    RValue_Assign(score, RValue::Real(0));
}

void DrawScore(EventFrame& event, const RValue& score, double left) {
    const RValue x = RValue::Real(left), y = RValue::Real(64);
    const ScopedValue text = event.Call(string, {&score});
    event.Call(draw_text, {&x, &y, &text});
}

} // namespace

void Game_Create(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_game_Create_0", self, other);
    RValue& playerPoints = GlobalVariable(player_score);
    RValue& computerPoints = GlobalVariable(ai_score);
    event.Line(4);
    DirectCall_draw_set_font(FONT_SCORE);
    StartCounting(event, playerPoints, PlayerScoreName, 8);
    StartCounting(event, computerPoints, ComputerScoreName, 13);
}

void Game_Draw(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_game_Draw_0", self, other);
    const RValue& computerPoints = GlobalVariable(ai_score);
    const RValue& playerPoints = GlobalVariable(player_score);
    event.Line(4);
    DirectCall_draw_set_halign(ALIGN_LEFT);
    event.Line(5);
    DrawScore(event, computerPoints, 576);
    event.Line(8);
    DirectCall_draw_set_halign(ALIGN_RIGHT);
    event.Line(9);
    DrawScore(event, playerPoints, 448);
}
