// Particles as game code sees them. A function that is given an id which names nothing reads its arguments
// all the same, and does nothing.
#include <algorithm>

#include "particle/builtin_tables.h"
#include "particle/effects.h"
#include "particle/particle_drawing.h"
#include "particle/particle_layers.h"
#include "particle/particle_life.h"
#include "particle/particle_systems.h"
#include "particle/particle_types.h"
#include "room/layers/layer_arguments.h"
#include "script/builtin_parameters.h"

namespace {

// The first argument names a type or a system; the others are the routine's further parameters.
template<auto Change> void OfType(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Builtin_CallOn(result, Change, args, 1, [id = Arg_GetInt32(args, 0)] { return ParticleType_Get(id); });
}
template<auto Change> void OfSystem(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Builtin_CallOn(result, Change, args, 1, [id = Arg_GetInt32(args, 0)] { return ParticleSystem_Get(id); });
}

// --- types -------------------------------------------------------------------------------------------------

void SetShape(CParticleType& type, int32_t shape) { type.SetShape(shape); }

void SetSprite(CParticleType& type, int32_t sprite, bool animate, bool stretch, bool random) {
    type.sprite = sprite;
    type.animate = animate;
    type.stretch = stretch;
    type.randomStartFrame = random;
}

template<auto Quantity>
void SetQuantity(CParticleType& type, float min, float max, float step, float wiggle) {
    type.*Quantity = {min, max, step, wiggle};
}

void SetOrientation(CParticleType& type, float min, float max, float step, float wiggle, bool relative) {
    type.orientation = {min, max, step, wiggle};
    type.orientationRelative = relative;
}

template<class Record, class Kind, Kind Record::*First, Kind Record::*Second>
void SetPair(Record& record, Kind first, Kind second) {
    record.*First = first;
    record.*Second = second;
}
constexpr auto SetScale = SetPair<CParticleType, float, &CParticleType::xScale, &CParticleType::yScale>;
constexpr auto SetLife = SetPair<CParticleType, int32_t, &CParticleType::lifeMin, &CParticleType::lifeMax>;
constexpr auto SetGravity =
    SetPair<CParticleType, float, &CParticleType::gravity, &CParticleType::gravityDirection>;

void SetStep(CParticleType& type, int32_t number, int32_t spawned) { type.step = {number, spawned}; }
void SetDeath(CParticleType& type, int32_t number, int32_t spawned) { type.death = {number, spawned}; }

template<ParticleColourMode Mode, int Count>
void SetColours(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t id = Arg_GetInt32(args, 0);
    std::array<int32_t, Count> colours;
    for (int i = 0; i < Count; ++i)
        colours[i] = Arg_GetInt32(args, 1 + i);
    CParticleType* type = ParticleType_Get(id);
    if (!type) return;
    type->colourMode = Mode;
    std::copy(colours.begin(), colours.end(), type->colours.begin());
}

void SetAlpha1(CParticleType& type, float always) { type.SetAlpha(always); }
void SetAlpha2(CParticleType& type, float birth, float death) { type.SetAlpha(birth, death); }
void SetAlpha3(CParticleType& type, float birth, float half, float death) {
    type.alphas = {birth, half, death};
}
void SetBlend(CParticleType& type, bool additive) { type.additive = additive; }

// --- systems -----------------------------------------------------------------------------------------------

int32_t CreateSystem() { return ParticleSystem_Create(-1, true); }
bool SystemExists(int32_t id) { return ParticleSystem_Get(id) != nullptr; }

template<auto Flag> void SetFlag(CParticleSystem& system, bool on) { system.*Flag = on; }

void SetPosition(CParticleSystem& system, float x, float y) {
    system.x = x;
    system.y = y;
}

int32_t CountParticles(int32_t id) {
    const CParticleSystem* system = ParticleSystem_Get(id);
    return system ? int32_t(system->particles.size()) : 0;
}

void CreateColoured(int32_t id, float x, float y, int32_t type, int32_t colour, int32_t number) {
    Particle_CreateColour(id, x, y, type, colour, number);
}

void CreateOnLayer(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const RoomLayer* layer = Arg_GetLayer(args, 0);
    result = RValue::Real(layer ? ParticleSystem_Create(layer->id, argc >= 2 && Arg_GetBool(args, 1)) : -1);
}

void SetLayer(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const int32_t id = Arg_GetInt32(args, 0);
    if (const RoomLayer* layer = Arg_GetLayer(args, 1)) ParticleSystem_SetLayer(id, layer->id);
}

// --- emitters and effects ----------------------------------------------------------------------------------

void SetRegion(int32_t system, int32_t emitter, float xMin, float xMax, float yMin, float yMax, int32_t shape,
               int32_t distribution) {
    ParticleEmitter_Region(system, emitter, {xMin, xMax, yMin, yMax, shape, distribution});
}

template<bool Below> void CreateEffect(int32_t kind, float x, float y, int32_t size, int32_t colour) {
    Effect_Create(Below, kind, x, y, size, colour);
}

using enum ParticleColourMode;

constexpr BuiltinRow ROWS[] = {
    {"part_type_create", PlainRoutine<ParticleType_Create>, 0},
    {"part_type_destroy", PlainRoutine<ParticleType_Destroy>, 1},
    {"part_type_exists", PlainRoutine<ParticleType_Exists>, 1},
    {"part_type_clear", PlainRoutine<ParticleType_Clear>, 1},
    {"part_type_shape", OfType<SetShape>, 2},
    {"part_type_sprite", OfType<SetSprite>, 5},
    {"part_type_size", OfType<SetQuantity<&CParticleType::size>>, 5},
    {"part_type_scale", OfType<SetScale>, 3},
    {"part_type_life", OfType<SetLife>, 3},
    {"part_type_step", OfType<SetStep>, 3},
    {"part_type_death", OfType<SetDeath>, 3},
    {"part_type_speed", OfType<SetQuantity<&CParticleType::speed>>, 5},
    {"part_type_direction", OfType<SetQuantity<&CParticleType::direction>>, 5},
    {"part_type_orientation", OfType<SetOrientation>, 6},
    {"part_type_gravity", OfType<SetGravity>, 3},
    {"part_type_color_mix", SetColours<mix, 2>, 3},
    {"part_type_color_rgb", SetColours<rgbRange, 6>, 7},
    {"part_type_color_hsv", SetColours<hsvRange, 6>, 7},
    {"part_type_color1", SetColours<one, 1>, 2},
    {"part_type_color2", SetColours<two, 2>, 3},
    {"part_type_color3", SetColours<three, 3>, 4},
    {"part_type_colour_mix", SetColours<mix, 2>, 3},
    {"part_type_colour_rgb", SetColours<rgbRange, 6>, 7},
    {"part_type_colour_hsv", SetColours<hsvRange, 6>, 7},
    {"part_type_colour1", SetColours<one, 1>, 2},
    {"part_type_colour2", SetColours<two, 2>, 3},
    {"part_type_colour3", SetColours<three, 3>, 4},
    {"part_type_alpha1", OfType<SetAlpha1>, 2},
    {"part_type_alpha2", OfType<SetAlpha2>, 3},
    {"part_type_alpha3", OfType<SetAlpha3>, 4},
    {"part_type_blend", OfType<SetBlend>, 2},
    {"part_system_create", PlainRoutine<CreateSystem>, 0},
    {"part_system_destroy", PlainRoutine<ParticleSystem_Destroy>, 1},
    {"part_system_exists", PlainRoutine<SystemExists>, 1},
    {"part_system_clear", PlainRoutine<ParticleSystem_Clear>, 1},
    {"part_system_draw_order", OfSystem<SetFlag<&CParticleSystem::oldToNew>>, 2},
    {"part_system_depth", PlainRoutine<ParticleSystem_SetDepth>, 2},
    {"part_system_position", OfSystem<SetPosition>, 3},
    {"part_system_automatic_update", OfSystem<SetFlag<&CParticleSystem::automaticUpdate>>, 2},
    {"part_system_automatic_draw", OfSystem<SetFlag<&CParticleSystem::automaticDraw>>, 2},
    {"part_system_update", PlainRoutine<ParticleSystem_Update>, 1},
    {"part_system_drawit", PlainRoutine<ParticleSystem_DrawIt>, 1},
    {"part_system_create_layer", CreateOnLayer, 2},
    {"part_system_get_layer", PlainRoutine<ParticleSystem_GetLayer>, 1},
    {"part_system_layer", SetLayer, 2},
    {"part_particles_create", PlainRoutine<Particle_Create>, 5},
    {"part_particles_create_color", PlainRoutine<CreateColoured>, 6},
    {"part_particles_create_colour", PlainRoutine<CreateColoured>, 6},
    {"part_particles_clear", PlainRoutine<Particle_ClearAll>, 1},
    {"part_particles_count", PlainRoutine<CountParticles>, 1},
    {"part_emitter_create", PlainRoutine<ParticleEmitter_Create>, 1},
    {"part_emitter_destroy", PlainRoutine<ParticleEmitter_Destroy>, 2},
    {"part_emitter_destroy_all", PlainRoutine<ParticleEmitter_DestroyAll>, 1},
    {"part_emitter_exists", PlainRoutine<ParticleEmitter_Exists>, 2},
    {"part_emitter_clear", PlainRoutine<ParticleEmitter_Clear>, 2},
    {"part_emitter_region", PlainRoutine<SetRegion>, 8},
    {"part_emitter_burst", PlainRoutine<ParticleEmitter_Burst>, 4},
    {"part_emitter_stream", PlainRoutine<ParticleEmitter_Stream>, 4},
    {"effect_create_below", PlainRoutine<CreateEffect<true>>, 5},
    {"effect_create_above", PlainRoutine<CreateEffect<false>>, 5},
    {"effect_clear", PlainRoutine<Effect_Clear>, 0},
};

} // namespace

BuiltinTable Particle_Builtins() { return ROWS; }
