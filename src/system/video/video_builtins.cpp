// The video player as game code steers it.
#include "script/builtin_parameters.h"
#include "system/builtin_tables.h"
#include "system/video/video_player.h"
#include "value/ref_array.h"

namespace {

// Those that only do something answer 0.
template<auto Action> void Do(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    PlainRoutine<Action>(result, self, other, argc, args);
    result = RValue::Real(0);
}

void Open(std::string_view fileName) { Video_Open(fileName.data()); }
void EnableLoop(double on) { Video_SetLoop(on > 0.5); }

// The status, the surface, and a second surface that only the formats of other machines need.
void Draw(RValue& result, CInstance*, CInstance*, int, RValue*) {
    const int surface = Video_Draw();
    Array_CreateReals(result, 3, surface < 0 ? -1.0 : 0.0, double(surface), -1.0);
}

constexpr BuiltinRow ROWS[] = {
    {"video_open", Do<Open>, 1},
    {"video_close", Do<Video_Close>, 0},
    {"video_draw", Draw, 0},
    {"video_set_volume", Do<Video_SetVolume>, 1},
    {"video_pause", Do<Video_Pause>, 0},
    {"video_resume", Do<Video_Resume>, 0},
    {"video_enable_loop", Do<EnableLoop>, 1},
    {"video_seek_to", Do<Video_SeekTo>, 1},
    {"video_get_duration", PlainRoutine<Video_GetDuration>, 0},
    {"video_get_position", PlainRoutine<Video_GetPosition>, 0},
    {"video_get_status", PlainRoutine<Video_GetStatus>, 0},
    {"video_get_format", Builtin_Answer<0>, 0},
    {"video_is_looping", PlainRoutine<Video_IsLooping>, 0},
    {"video_get_volume", PlainRoutine<Video_GetVolume>, 0},
};

} // namespace

BuiltinTable Video_Builtins() { return ROWS; }
