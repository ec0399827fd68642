#include "graphics/device/gpu_state_maps.h"

#include <bit>
#include <cstdlib>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/threads.h"
#include "data/structures/ds_maps.h"
#include "graphics/device/render_state.h"
#include "value/arguments.h"
#include "value/scoped_value.h"

namespace {

struct StateKey {
    const char* name;
    int state;
    bool decimal = false; // stored as float bits
};

constexpr StateKey RENDER_KEYS[] = {{"ztestenable", RS_DEPTH_TEST},
                                    {"zwriteenable", RS_DEPTH_WRITE},
                                    {"alphatestenable", RS_ALPHA_TEST},
                                    {"srcblend", RS_SOURCE_BLEND},
                                    {"destblend", RS_DESTINATION_BLEND},
                                    {"cullmode", RS_CULL_MODE},
                                    {"zfunc", RS_DEPTH_COMPARE},
                                    {"alphatestref", RS_ALPHA_REFERENCE},
                                    {"alphatestfunc", RS_ALPHA_COMPARE},
                                    {"blendenable", RS_BLEND},
                                    {"fogenable", RS_FOG},
                                    {"fogcolor", RS_FOG_COLOUR},
                                    {"fogstart", RS_FOG_START, true},
                                    {"fogend", RS_FOG_END, true},
                                    {"colorwriteenable", RS_COLOUR_MASK},
                                    {"sepalphaenable", RS_SEPARATE_ALPHA},
                                    {"srcblendalpha", RS_SOURCE_BLEND_ALPHA},
                                    {"destblendalpha", RS_DESTINATION_BLEND_ALPHA}};

constexpr StateKey SAMPLER_KEYS[] = {{"magfilter", SS_MAG_FILTER},     {"minfilter", SS_MIN_FILTER},
                                     {"addressu", SS_ADDRESS_U},       {"addressv", SS_ADDRESS_V},
                                     {"mipfilter", SS_MIP_FILTER},     {"mipmip", SS_LOWEST_MIP, true},
                                     {"maxmip", SS_HIGHEST_MIP, true}, {"mipbias", SS_MIP_BIAS, true},
                                     {"maxaniso", SS_MAX_ANISOTROPY},  {"mipenable", SS_MIP_ENABLE}};

double ToNumber(const StateKey& key, int32_t value) {
    return key.decimal ? double(std::bit_cast<float>(value)) : value;
}

int32_t FromValue(const StateKey& key, const RValue& value) {
    return key.decimal ? std::bit_cast<int32_t>(Arg_GetFloat(&value, 0)) : Arg_GetInt32(&value, 0);
}

void SetByName(std::string_view name, const RValue& value) {
    for (const StateKey& key : RENDER_KEYS)
        if (name == key.name) return RenderStates.SetRenderState(key.state, FromValue(key, value));
    for (const StateKey& key : SAMPLER_KEYS) {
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
    for (const StateKey& key : RENDER_KEYS)
        map->AddCStr(key.name, ToNumber(key, RenderStates.GetRenderState(key.state)), nullptr);
    for (const StateKey& key : SAMPLER_KEYS)
        for (int stage = 0; stage < SAMPLER_STAGES; ++stage)
            map->AddCStr((key.name + std::to_string(stage)).c_str(),
                         ToNumber(key, RenderStates.GetSamplerState(stage, key.state)), nullptr);
    return id;
}

bool GpuState_FromMap(int id) {
    // Copied first: the number of an entry can come from code that changes the map.
    std::vector<std::pair<std::string, ScopedValue>> entries;
    {
        ScopedLock lock(DsMutex);
        const CDS_Map* map = DsMap_Get(id);
        if (!map) return false;
        for (const CDS_MapEntry& entry : *map)
            if (RValue_GetKind(entry.key) == VALUE_STRING)
                entries.emplace_back(RValue_GetText(entry.key), ScopedValue::CopyOf(entry.value));
    }
    for (const auto& [name, value] : entries)
        SetByName(name, value);
    return true;
}
