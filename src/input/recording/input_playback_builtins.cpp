// How game code records its input and plays it again.
#include "input/builtin_tables.h"
#include "input/recording/input_playback.h"
#include "script/builtin_parameters.h"

namespace {

template<void (*Action)(const char*)> void WithFile(std::string_view name) { Action(name.data()); }

constexpr BuiltinRow ROWS[] = {
    {"qdc_record_input_playback", PlainRoutine<InputPlayback_Record>, 1},
    {"qdc_save_input_playback", PlainRoutine<WithFile<InputPlayback_Save>>, 1},
    {"qdc_input_playback", PlainRoutine<WithFile<InputPlayback_Play>>, 1},
};

} // namespace

BuiltinTable InputPlayback_Builtins() { return ROWS; }
