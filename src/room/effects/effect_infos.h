// What kinds of effects there are, and which parameters each has. Descriptions are JSON texts: the data
// file's FEDS chunk brings them, game code can keep one in the global variable NAME_info, and a name without
// any tells its kind by how it begins.
#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "core/byte_reader.h"

enum class EffectKind { unknown, filter, script };
enum class EffectParameterType { unknown, real, integer, truth, sampler };

using EffectValues = std::variant<std::vector<float>, std::vector<int32_t>, std::vector<std::string>>;

struct EffectParameter {
    std::string name, displayName;
    EffectParameterType type = EffectParameterType::unknown;
    int elements = 0;
    int arraySize = 0;                          // 0: no array
    EffectValues defaults;                      // texts name sprites
    EffectValues lowest, highest;               // for editors: nothing holds game code to them
    bool repeats = false, interpolates = false; // a sampler
};

struct EffectInfo {
    std::string name, displayName;
    EffectKind kind = EffectKind::unknown;
    std::vector<EffectParameter> parameters;

    // The name of its shader, or of its constructor.
    std::string Target() const { return kind == EffectKind::filter ? name + "_shader" : name; }
    bool HasParameter(const char* parameter) const;
};

bool FX_Load(ByteReader chunk, const ByteReader& file);
void FX_ForgetInfos(); // effects that live on keep theirs
std::shared_ptr<const EffectInfo> EffectsManager_FindInfo(const std::string& name); // never null
