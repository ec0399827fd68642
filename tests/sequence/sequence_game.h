// Little games with sequences, and the structs of those as game code reads and writes them.
#pragma once

#include <cmath>
#include <functional>

#include "sequence/playback/sequence_instances.h"
#include "support/function_cases.h"
#include "support/played_game.h"
#include "value/conversions.h"

using packer::Playback;
using packer::Track;
using packer::TrackKind;

// A parameter that does not change.
inline Track Steady(const char* name, std::vector<double> values) {
    return {name == std::string("blend_multiply") || name == std::string("blend_add") ? TrackKind::colour
                                                                                      : TrackKind::real,
            name,
            {{0, 1, std::move(values)}}};
}
inline Track Showing(TrackKind kind, const char* resource, float frame, float length,
                     std::vector<Track> below = {}) {
    return {kind, "", {{frame, length, {}, resource}}, std::move(below)};
}
inline Track Grouping(std::vector<Track> tracks, TrackKind kind = TrackKind::group) {
    return {.kind = kind, .tracks = std::move(tracks)};
}

// Sixty steps a second, so that a sequence of the usual speed moves by a frame in each. The one instance
// notes the messages that it hears.
inline packer::GameBuilder SequenceGame(std::vector<packer::Sequence> sequences = {}) {
    const packer::Picture block = packer::DrawPicture({"##", "##"});
    const std::string noteMessage =
        "push.v global.notes\npush.s \"message\"\nconv.s.v\npush.v builtin.event_data\n"
        "call.i ds_map_find_value 2\nadd.v.v\npop.v.v global.notes\n" +
        Note("");
    packer::GameBuilder game;
    game.sprites = {{.name = "spr_block", .frames = {block, block, block}, .originX = 1, .originY = 2}};
    game.objects = {{.name = "obj_ear", .events = {{"Other 76", noteMessage}}},
                    {.name = "obj_actor", .sprite = "spr_block"},
                    {.name = "obj_double", .sprite = "spr_block"}};
    game.sequences = std::move(sequences);
    game.rooms = {{.name = "room",
                   .width = 160,
                   .height = 120,
                   .layers = {{.name = "Stage"}, {.name = "Ears", .instances = {{"obj_ear"}}}}}};
    return game;
}
constexpr int ACTOR = 1, DOUBLE = 2;

inline Value Play(const Value& sequence, double x = 0, double y = 0) {
    return Call("layer_sequence_create", {"Stage", x, y, sequence});
}
inline CSequenceInstance& InstanceOf(const Value& element) {
    return *RValue_GetObjectOf<CSequenceInstance>(Call("layer_sequence_get_instance", {element}));
}
inline Value StructOf(WZObjectBase* object) { return RValue::Object(object); }

inline Value Get(const Value& holder, const char* name, int index = WHOLE_VALUE) {
    ScopedValue value;
    Variable_GetValue(holder.object, Code_Variable_FindAlloc(name), index, value);
    return value;
}
// Answers the message of the runtime error, if there is one.
inline std::string Set(const Value& holder, const char* name, const Value& value, int index = WHOLE_VALUE) {
    try {
        Variable_SetValue(holder.object, Code_Variable_FindAlloc(name), index, value);
    } catch (const WZZVLException& error) {
        return error.what();
    }
    return "";
}

// A method whose code is a piece of the test. It is given its self.
inline Value MethodOf(std::function<void(const Value& self)> body) {
    static std::function<void(const Value&)> bodies[4];
    static size_t next = 0;
    constexpr auto run = []<int Place>() -> CScriptRef::Routine {
        return [](RValue&, CInstance* self, CInstance*, int, RValue*) {
            bodies[Place](StructOf(Caller_Object(self)));
        };
    };
    const CScriptRef::Routine routines[] = {run.operator()<0>(), run.operator()<1>(), run.operator()<2>(),
                                            run.operator()<3>()};
    auto* method = new CScriptRef;
    method->builtin = routines[next];
    bodies[next] = std::move(body);
    next = (next + 1) % std::size(bodies);
    return StructOf(method);
}
