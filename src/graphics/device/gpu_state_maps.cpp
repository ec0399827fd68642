#include "graphics/device/gpu_state_maps.h"

#include <bit>
#include <cstdlib>
#include <string>
#include <string_view>

#include "core/threads.h"
#include "data/structures/ds_maps.h"
#include "graphics/device/render_state.h"
#include "value/arguments.h"

namespace {

struct StateKey {
    const char* name;
    int state;
    bool decimal = false; // stored as float bits
};

constexpr StateKey RenderKeys[] = {{"ztestenable", rsDepthTest},
                                   {"zwriteenable", rsDepthWrite},
                                   {"alphatestenable", rsAlphaTest},
                                   {"srcblend", rsSourceBlend},
                                   {"destblend", rsDestinationBlend},
                                   {"cullmode", rsCullMode},
                                   {"zfunc", rsDepthCompare},
                                   {"alphatestref", rsAlphaReference},
                                   {"alphatestfunc", rsAlphaCompare},
                                   {"blendenable", rsBlend},
                                   {"fogenable", rsFog},
                                   {"fogcolor", rsFogColour},
                                   {"fogstart", rsFogStart, true},
                                   {"fogend", rsFogEnd, true},
                                   {"colorwriteenable", rsColourMask},
                                   {"sepalphaenable", rsSeparateAlpha},
                                   {"srcblendalpha", rsSourceBlendAlpha},
                                   {"destblendalpha", rsDestinationBlendAlpha}};

constexpr StateKey SamplerKeys[] = {{"magfilter", ssMagFilter},     {"minfilter", ssMinFilter},
                                    {"addressu", ssAddressU},       {"addressv", ssAddressV},
                                    {"mipfilter", ssMipFilter},     {"mipmip", ssLowestMip, true},
                                    {"maxmip", ssHighestMip, true}, {"mipbias", ssMipBias, true},
                                    {"maxaniso", ssMaxAnisotropy},  {"mipenable", ssMipEnable}};

double ToNumber(const StateKey& key, int32_t value) {
    return key.decimal ? double(std::bit_cast<float>(value)) : value;
}

int32_t FromValue(const StateKey& key, const RValue& value) {
    return key.decimal ? std::bit_cast<int32_t>(Arg_GetFloat(&value, 0)) : Arg_GetInt32(&value, 0);
}

void SetByName(std::string_view name, const RValue& value) {
    for (const StateKey& key : RenderKeys)
        if (name == key.name) return RenderStates.SetRenderState(key.state, FromValue(key, value));
    for (const StateKey& key : SamplerKeys) {
        if (!name.starts_with(key.name)) continue;
        int stage = std::atoi(std::string(name.substr(std::string_view(key.name).size())).c_str());
        return RenderStates.SetSamplerState(stage, key.state, FromValue(key, value));
    }
}

} // namespace

int GpuState_ToMap() {
    ScopedLock lock(DsMutex);
    int id = DsMap_Create();
    CDS_Map* map = DsMap_Get(id);
    for (const StateKey& key : RenderKeys)
        map->AddCStr(key.name, ToNumber(key, RenderStates.GetRenderState(key.state)), nullptr);
    for (const StateKey& key : SamplerKeys)
        for (int stage = 0; stage < SamplerStages; stage++)
            map->AddCStr((key.name + std::to_string(stage)).c_str(),
                         ToNumber(key, RenderStates.GetSamplerState(stage, key.state)), nullptr);
    return id;
}

bool GpuState_FromMap(int id) {
    ScopedLock lock(DsMutex);
    CDS_Map* map = DsMap_Get(id);
    if (!map) return false;
    for (const CDS_MapEntry& entry : *map)
        if (RValue_GetKind(entry.key) == VALUE_STRING) SetByName(RValue_GetText(entry.key), entry.value);
    return true;
}
