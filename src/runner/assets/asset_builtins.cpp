#include <optional>

#include "core/consoles.h"
#include "runner/assets/asset_lookup.h"
#include "runner/builtin_tables.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

void asset_get_index(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Asset_FindByName(Arg_GetString(args, 0)).index);
}

void asset_get_type(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Asset_FindByName(Arg_GetString(args, 0)).type);
}

// --- arguments; each of these answers nothing after it has complained --------------------------------------

bool HasCount(int argc, int least, int most, const char* function) {
    if (argc < least || argc > most) Error_Raise("%s() - wrong number of arguments", function);
    return argc >= least && argc <= most;
}

// The first argument: a name, or an index whose type is the last argument, which may be left out otherwise.
std::optional<Asset> ReadAsset(int argc, const RValue* args, int typePosition, const char* function) {
    if (!HasCount(argc, typePosition, typePosition + 1, function)) return {};
    if (RValue_GetKind(args[0]) == VALUE_STRING) return Asset_FindByName(RValue_GetText(args[0]));
    if (argc > typePosition) return Asset{Arg_GetInt32(args, typePosition), Arg_GetInt32(args, 0)};
    Error_Raise("%s() - asset type argument is required", function);
    return {};
}

std::optional<TagManager::TagList> Tag_ReadTagArgument(const RValue* args, int position,
                                                       const char* function) {
    const RValue& tags = args[position];
    if (RValue_GetKind(tags) == VALUE_STRING) return TagManager::TagList{RValue_GetText(tags)};
    if (RValue_GetKind(tags) != VALUE_ARRAY) {
        OutputConsole.Output("%s: parameter %d should be string or array of strings\n", function,
                             position + 1);
        return {};
    }
    if (!tags.array || tags.array->length == 0) {
        OutputConsole.Output("%s: array parameter %d invalid\n", function, position + 1);
        return {};
    }
    TagManager::TagList texts;
    for (const RValue& element : std::span(tags.array->items, size_t(tags.array->length)))
        if (RValue_GetKind(element) == VALUE_STRING) texts.push_back(RValue_GetText(element));
    return texts;
}

// --- the tags of an asset ----------------------------------------------------------------------------------

template<class Act>
void WithAssetAndTags(RValue& result, int argc, const RValue* args, const char* function,
                      const char* nameInLog, Act act) {
    result = RValue::Bool(false);
    const auto asset = ReadAsset(argc, args, 2, function);
    const auto tags = asset ? Tag_ReadTagArgument(args, 1, nameInLog) : std::nullopt;
    if (tags) result = RValue::Bool(act(*asset, *tags));
}

void asset_add_tags(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    WithAssetAndTags(result, argc, args, "asset_add_tags", "asset_add_tags",
                     [](Asset asset, TagManager::Texts tags) { return AssetTags.AddTags(asset, tags); });
}

void asset_remove_tags(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    WithAssetAndTags(result, argc, args, "asset_remove_tags", "asset_remove_tags",
                     [](Asset asset, TagManager::Texts tags) { return AssetTags.RemoveTags(asset, tags); });
}

template<bool All> void HasTags(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    WithAssetAndTags(result, argc, args, All ? "asset_has_tag" : "asset_has_any_tag", "asset_has_tag",
                     [](Asset asset, TagManager::Texts tags) { return AssetTags.HasTags(asset, tags, All); });
}

void asset_clear_tags(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const auto asset = ReadAsset(argc, args, 1, "asset_clear_tags");
    result = RValue::Bool(asset && AssetTags.ClearTags(*asset));
}

void asset_get_tags(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const auto asset = ReadAsset(argc, args, 1, "asset_get_tags");
    result = RValue::Array(RefDynamicArrayOfRValue_Create());
    if (const TagManager::TagList* tags = asset ? AssetTags.GetTags(*asset) : nullptr)
        for (const char* tag : *tags)
            result.array->Push(ScopedValue(tag));
}

// --- the assets of a tag -----------------------------------------------------------------------------------

std::vector<Asset> FindTagged(int argc, const RValue* args, bool ofOneType, const char* function) {
    const int count = ofOneType ? 2 : 1;
    const auto tags =
        HasCount(argc, count, count, function) ? Tag_ReadTagArgument(args, 0, function) : std::nullopt;
    if (!tags) return {};
    return AssetTags.GetAssets(*tags, ofOneType ? Arg_GetInt32(args, 1) : ASSET_NONE);
}

void tag_get_asset_ids(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const std::vector<Asset> assets = FindTagged(argc, args, true, "tag_get_asset_ids");
    result = RValue::Array(RefDynamicArrayOfRValue_Create());
    for (const Asset& asset : assets)
        result.array->Push(RValue::Real(asset.index));
}

void tag_get_assets(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const std::vector<Asset> assets = FindTagged(argc, args, false, "tag_get_assets");
    result = RValue::Array(RefDynamicArrayOfRValue_Create());
    for (const Asset& asset : assets)
        if (const char* name = Asset_GetNameByType(asset)) result.array->Push(ScopedValue(name));
}

constexpr BuiltinRow TABLE[] = {
    {"asset_get_index", asset_get_index, 1},     {"asset_get_type", asset_get_type, 1},
    {"asset_add_tags", asset_add_tags, 2},       {"asset_remove_tags", asset_remove_tags, 2},
    {"asset_has_tags", HasTags<true>, 2},        {"asset_has_any_tag", HasTags<false>, 2},
    {"asset_clear_tags", asset_clear_tags, 1},   {"asset_get_tags", asset_get_tags, 1},
    {"tag_get_asset_ids", tag_get_asset_ids, 2}, {"tag_get_assets", tag_get_assets, 1},
};

} // namespace

BuiltinTable Asset_Builtins() { return TABLE; }
