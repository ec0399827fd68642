#include "room/effects/effect_infos.h"

#include <json.h>

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "core/consoles.h"
#include "script/errors.h"
#include "script/variables.h"
#include "value/arguments.h"
#include "value/objects/script_object.h"

namespace {

std::unordered_map<std::string, std::shared_ptr<const EffectInfo>> infos;

// --- descriptions -----------------------------------------------------------------------------------------

json_object* Member(json_object* object, const char* key) {
    json_object* member = nullptr;
    json_object_object_get_ex(object, key, &member);
    return member;
}

std::string TextOf(json_object* value) { return value ? json_object_get_string(value) : ""; }
float RealOf(json_object* value) { return float(json_object_get_double(value)); }
int32_t IntegerOf(json_object* value) { return json_object_get_int(value); }
int32_t TruthOf(json_object* value) { return json_object_get_boolean(value) != 0; }

// An array, which need not be complete, or for a single value that value alone.
template<class Value>
std::vector<Value> ReadList(json_object* given, size_t count, Value (*read)(json_object*)) {
    if (!json_object_is_type(given, json_type_array))
        return given && count == 1 ? std::vector<Value>{read(given)} : std::vector<Value>();
    std::vector<Value> values(count);
    for (size_t i = 0; i < std::min(count, json_object_array_length(given)); ++i)
        values[i] = read(json_object_array_get_idx(given, i));
    return values;
}

EffectValues ReadValues(json_object* given, EffectParameterType type, size_t count) {
    switch (type) {
    case EffectParameterType::real:
        return ReadList(given, count, RealOf);
    case EffectParameterType::integer:
        return ReadList(given, count, IntegerOf);
    case EffectParameterType::truth:
        return ReadList(given, count, TruthOf);
    case EffectParameterType::sampler:
        return ReadList(given, count, TextOf);
    default:
        return {};
    }
}

EffectParameterType TypeOf(const std::string& word) {
    using enum EffectParameterType;
    return word == "float"     ? real
           : word == "int"     ? integer
           : word == "bool"    ? truth
           : word == "sampler" ? sampler
                               : unknown;
}

std::optional<EffectParameter> ReadParameter(json_object* entry) {
    constexpr int64_t MOST_VALUES = 16384; // that a constant buffer holds
    if (!json_object_is_type(entry, json_type_object)) return std::nullopt;
    EffectParameter parameter{.name = TextOf(Member(entry, "name")),
                              .displayName = TextOf(Member(entry, "displayname")),
                              .type = TypeOf(TextOf(Member(entry, "type"))),
                              .elements = IntegerOf(Member(entry, "elements")),
                              .arraySize = IntegerOf(Member(entry, "arraysize"))};
    const int64_t count = int64_t(parameter.elements) * std::max(parameter.arraySize, 1);
    if (count < 0 || count > MOST_VALUES) return std::nullopt;
    json_object* defaults = Member(entry, "defaults");
    parameter.defaults =
        ReadValues(defaults ? defaults : Member(entry, "default"), parameter.type, size_t(count));
    parameter.lowest = ReadValues(Member(entry, "min"), parameter.type, size_t(count));
    parameter.highest = ReadValues(Member(entry, "max"), parameter.type, size_t(count));
    const std::string options = "|" + TextOf(Member(entry, "options")) + "|";
    parameter.repeats = options.find("|repeat|") != std::string::npos;
    parameter.interpolates = options.find("|filter|") != std::string::npos;
    return parameter;
}

EffectInfo ParseInfo(const char* text) {
    const std::unique_ptr<json_object, decltype(&json_object_put)> root(json_tokener_parse(text),
                                                                        json_object_put);
    if (!root) {
        Error_Raise("JSON parse error");
        return {};
    }
    const std::string kind = TextOf(Member(root.get(), "type"));
    EffectInfo info{.name = TextOf(Member(root.get(), "name")),
                    .displayName = TextOf(Member(root.get(), "displayname")),
                    .kind = kind == "filter"   ? EffectKind::filter
                            : kind == "effect" ? EffectKind::script
                                               : EffectKind::unknown};
    json_object* list = Member(root.get(), "parameters");
    if (!json_object_is_type(list, json_type_array)) return info;
    for (size_t i = 0; i < json_object_array_length(list); ++i) {
        if (std::optional<EffectParameter> parameter = ReadParameter(json_object_array_get_idx(list, i)))
            info.parameters.push_back(std::move(*parameter));
        else
            OutputConsole.Output("Malformed parameter in filter/effect %s\n", info.name.c_str());
    }
    return info;
}

EffectInfo DescribeUnregistered(const std::string& name) {
    const std::string variable = name + "_info";
    if (GlobalObject && GlobalObject->HasVar(variable.c_str())) {
        const std::string text = Arg_GetString(&GlobalObject->GetVarByName(variable.c_str()), 0);
        OutputConsole.Output("Info string found for filter/effect \"%s\":\n%s\n", name.c_str(), text.c_str());
        return ParseInfo(text.c_str());
    }
    const bool isScript = name.starts_with("effect_") || name.starts_with("_effect_");
    return {.name = name, .displayName = name, .kind = isScript ? EffectKind::script : EffectKind::filter};
}

} // namespace

bool EffectInfo::HasParameter(const char* parameter) const {
    return std::ranges::count(parameters, std::string_view(parameter), &EffectParameter::name) > 0;
}

// --- the registry -----------------------------------------------------------------------------------------

bool FX_Load(ByteReader chunk, const ByteReader& file) {
    chunk.Skip(sizeof(uint32_t));
    const int32_t count = chunk.ReadCount(sizeof(uint32_t));
    for (int32_t number = 0; number < count; ++number) {
        const uint32_t offset = chunk.ReadUInt32();
        if (offset == 0) continue;
        try {
            ByteReader record = file.At(offset);
            const uint32_t name = record.ReadUInt32(), text = record.ReadUInt32();
            if (name == 0 || text == 0) record.Fail("it lacks its name or its description");
            infos.insert_or_assign(file.TextAt(name),
                                   std::make_shared<EffectInfo>(ParseInfo(file.TextAt(text))));
        } catch (const DamagedData& damage) {
            OutputConsole.Output("Effect %d is left out: %s\n", number, damage.what());
        }
    }
    return true;
}

void FX_ForgetInfos() { infos.clear(); }

std::shared_ptr<const EffectInfo> EffectsManager_FindInfo(const std::string& name) {
    if (const auto found = infos.find(name); found != infos.end()) return found->second;
    auto info = std::make_shared<const EffectInfo>(DescribeUnregistered(name));
    infos.emplace(name, info);
    return info;
}
