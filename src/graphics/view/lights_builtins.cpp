#include "graphics/builtin_tables.h"
#include "graphics/colours.h"
#include "graphics/device/render_state.h"
#include "graphics/view/lights.h"
#include "graphics/view/matrices.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// Null, after a runtime error, for an index that is none.
ScriptLight* FindLight(const RValue* args) {
    auto index = uint32_t(Arg_GetInt32(args, 0));
    if (index < LIGHT_COUNT) return &GameLighting.lights[index];
    Error_Raise("Light index out of range - must be between 0 and 7 (inclusive)");
    return nullptr;
}

uint32_t IndexOf(const ScriptLight* light) { return uint32_t(light - GameLighting.lights.data()); }

void draw_light_define_direction(RValue&, CInstance*, CInstance*, int, RValue* args) {
    ScriptLight* light = FindLight(args);
    if (!light) return;
    Vector3 direction =
        Vector_Normalise({Arg_GetFloat(args, 1), Arg_GetFloat(args, 2), Arg_GetFloat(args, 3)});
    uint32_t colour = uint32_t(Arg_GetInt32(args, 4)) | 0xFF000000;
    light->kind = 0;
    light->direction = {-direction.x, -direction.y, -direction.z, 1};
    light->positionAndRange = {};
    light->colour = Colour_ToFloats(colour);
    GR_Light_SetDirectional(IndexOf(light), direction.x, direction.y, direction.z, colour);
}

void draw_light_define_point(RValue&, CInstance*, CInstance*, int, RValue* args) {
    ScriptLight* light = FindLight(args);
    if (!light) return;
    LightVector place = {Arg_GetFloat(args, 1), Arg_GetFloat(args, 2), Arg_GetFloat(args, 3),
                         Arg_GetFloat(args, 4)};
    uint32_t colour = uint32_t(Arg_GetInt32(args, 5)) | 0xFF000000;
    light->kind = 1;
    light->direction = {};
    light->positionAndRange = place;
    light->colour = Colour_ToFloats(colour);
    GR_Light_SetPoint(IndexOf(light), place[0], place[1], place[2], place[3], colour);
}

void draw_light_enable(RValue&, CInstance*, CInstance*, int, RValue* args) {
    ScriptLight* light = FindLight(args);
    if (!light) return;
    bool on = Arg_GetBool(args, 1);
    light->enabled = on ? 1.0f : 0.0f;
    GR_Light_Enable(IndexOf(light), on);
}

void draw_light_define_ambient(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GameLighting.ambient = uint32_t(Arg_GetInt32(args, 0));
    GR_Light_SetAmbient(GameLighting.ambient);
}

void draw_light_get_ambient(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(GameLighting.ambient);
}

void draw_light_get(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1)
        return Error_Raise("draw_light_get() - wrong number of arguments - should take light index");
    auto index = uint32_t(Arg_GetInt32(args, 0));
    if (index >= LIGHT_COUNT) return Error_Raise("draw_light_get() - light index out of range");
    const ScriptLight& light = GameLighting.lights[index];
    const LightVector& vector = light.kind == 0 ? light.direction : light.positionAndRange;
    uint32_t colour = 0;
    for (size_t channel = 0; channel < 4; ++channel)
        colour |= uint32_t(light.colour[channel] * 255.0f) << channel * 8;
    Array_CreateReals(result, 7, double(light.enabled), double(light.kind), double(vector[0]),
                      double(vector[1]), double(vector[2]), double(vector[3]), double(colour));
}

void draw_set_lighting(RValue&, CInstance*, CInstance*, int, RValue* args) {
    GameLighting.enabled = Arg_GetBool(args, 0);
    GR_SetLighting(GameLighting.enabled);
}

void draw_get_lighting(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(GameLighting.enabled);
}

constexpr BuiltinRow TABLE[] = {
    {"draw_light_define_ambient", draw_light_define_ambient, 1},
    {"draw_light_define_direction", draw_light_define_direction, 5},
    {"draw_light_define_point", draw_light_define_point, 6},
    {"draw_light_enable", draw_light_enable, 2},
    {"draw_set_lighting", draw_set_lighting, 1},
    {"draw_light_get_ambient", draw_light_get_ambient, 0},
    {"draw_light_get", draw_light_get, 1},
    {"draw_get_lighting", draw_get_lighting, 0},
};

} // namespace

BuiltinTable Light_Builtins() { return TABLE; }
