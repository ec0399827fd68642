#include "sprite/nine_slice/nine_slice.h"

#include <utility>

#include "core/consoles.h"
#include "script/builtin_row.h"
#include "script/errors.h"
#include "sprite/sprites.h"
#include "sprite/upcalls.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/ref_array.h"

// --- the struct that game code sees ------------------------------------------------------------------------

namespace {

constexpr int MODE_COUNT = 5;
WZObjectBase* Prototype = nullptr;

// Null after a runtime error: game code can carry the properties off to another struct.
CNineSliceData* SettingsOf(CInstance* self) {
    WZObjectBase* object = Caller_Object(self);
    if (object->objectKind == OBJECT_NINE_SLICE) return static_cast<CNineSliceData*>(object);
    Error_Raise("This struct has no nine-slice settings");
    return nullptr;
}

CNineSliceData* SettingsWithoutIndex(CInstance* self, const RValue* index) {
    if (index->int64 == WHOLE_VALUE) return SettingsOf(self);
    Error_Raise("trying to index a property which is not an array");
    return nullptr;
}

template<auto Field> void GetNumber(CInstance* self, CInstance*, RValue& result, int, RValue** args) {
    if (const CNineSliceData* settings = SettingsWithoutIndex(self, args[0]))
        result = RValue::Real(settings->*Field);
}

// The slices decide how the box of a sprite is scaled.
void RefreshBoxes(const CNineSliceData& settings) {
    for (int32_t index = 0; index < Sprite_TableSize(); ++index) {
        const CSprite* sprite = Sprite_Get(index);
        if (sprite && sprite->nineSlice == &settings) Sprite_MarkInstancesDirty(index);
    }
}

template<auto Field> void SetSlice(CInstance* self, CInstance*, RValue&, int, RValue** args) {
    CNineSliceData* settings = SettingsWithoutIndex(self, args[1]);
    if (!settings) return;
    const int32_t width = RValue_ToInt32(*args[0]);
    settings->dirty = true;
    if (std::exchange(settings->*Field, width) != width && settings->enabled) RefreshBoxes(*settings);
}

void SetEnabled(CInstance* self, CInstance*, RValue&, int, RValue** args) {
    CNineSliceData* settings = SettingsWithoutIndex(self, args[1]);
    if (!settings) return;
    const bool enabled = RValue_ToBool(*args[0]);
    if (std::exchange(settings->enabled, enabled) != enabled) RefreshBoxes(*settings);
}

// Null after a runtime error.
int32_t* ModeAt(CNineSliceData& settings, int64_t index) {
    if (index >= 0 && index < MODE_COUNT) return &settings.tileModes[size_t(index)];
    Error_Raise("trying to access index %d from an array with %d elements", int(index), MODE_COUNT);
    return nullptr;
}

void GetModes(CInstance* self, CInstance*, RValue& result, int, RValue** args) {
    CNineSliceData* settings = SettingsOf(self);
    if (!settings) return;
    if (args[0]->int64 != WHOLE_VALUE) {
        if (const int32_t* mode = ModeAt(*settings, args[0]->int64)) result = RValue::Real(*mode);
        return;
    }
    result = RValue::Array(RefDynamicArrayOfRValue_Create());
    for (int32_t mode : settings->tileModes)
        result.array->Push(RValue::Real(mode));
}

void SetAllModes(CNineSliceData& settings, const RefDynamicArrayOfRValue* modes) {
    if (!modes) return Error_Raise("Invalid array passed to tilemode property");
    for (size_t i = 0; i < MODE_COUNT; ++i) {
        if (modes->length < MODE_COUNT) // each time: the conversion of an element may shorten it
            return Error_Raise("Array passed to tilemode property is too small - should have %d elements",
                               MODE_COUNT);
        const int32_t mode = RValue_ToInt32(modes->items[i]);
        const bool isKnown = mode >= NINE_SLICE_STRETCH && mode <= NINE_SLICE_HIDE;
        if (!isKnown)
            OutputConsole.Output(
                "Invalid mode (%d) passed to tilemode property in nineslice, defaulting to stretch mode\n",
                mode);
        settings.tileModes[i] = isKnown ? mode : NINE_SLICE_STRETCH;
        settings.dirty = true;
    }
}

void SetModes(CInstance* self, CInstance*, RValue&, int, RValue** args) {
    CNineSliceData* settings = SettingsOf(self);
    if (!settings) return;
    if (args[1]->int64 == WHOLE_VALUE) {
        if (RValue_GetKind(*args[0]) == VALUE_ARRAY) SetAllModes(*settings, args[0]->array);
    } else if (int32_t* mode = ModeAt(*settings, args[1]->int64)) {
        *mode = RValue_ToInt32(*args[0]);
        settings->dirty = true;
    }
}

constexpr ClassMember MEMBERS[] = {
    {"left", GetNumber<&CNineSliceData::left>, SetSlice<&CNineSliceData::left>},
    {"top", GetNumber<&CNineSliceData::top>, SetSlice<&CNineSliceData::top>},
    {"right", GetNumber<&CNineSliceData::right>, SetSlice<&CNineSliceData::right>},
    {"bottom", GetNumber<&CNineSliceData::bottom>, SetSlice<&CNineSliceData::bottom>},
    {"enabled", GetNumber<&CNineSliceData::enabled>, SetEnabled},
    {"tilemode", GetModes, SetModes},
};

} // namespace

CNineSliceData::CNineSliceData() : WZObjectBase(OBJECT_NINE_SLICE) {
    InitClass(Prototype, "NineSlice", "NineSlicePrototype", MEMBERS);
}

RValue CNineSliceData::GiveToGame() {
    givenToGame = true;
    return RValue::Object(this);
}

CNineSliceData* CNineSliceData::Clone() const {
    auto* copy = new CNineSliceData();
    copy->left = left;
    copy->top = top;
    copy->right = right;
    copy->bottom = bottom;
    copy->enabled = enabled;
    copy->tileModes = tileModes;
    return copy;
}

// --- the settings of a sprite ------------------------------------------------------------------------------

// Sprites are no script objects. This stands for one in the collector's root container and keeps its settings
// alive.
class Sprite_GCProxy final : public WZObjectBase {
  public:
    explicit Sprite_GCProxy(const CSprite* sprite) : WZObjectBase(OBJECT_CONTAINER), sprite(sprite) {}

    bool GCMark(uint32_t* bitmap, int bitCount) override {
        if (!WZObjectBase::GCMark(bitmap, bitCount)) return false;
        if (sprite) GC_QueueMark(sprite->nineSlice);
        return true;
    }

    const CSprite* sprite; // null once it has no settings any more
};

namespace {

bool IsInUse(const CNineSliceData* settings) {
    for (int32_t index = 0; index < Sprite_TableSize(); ++index) {
        const CSprite* sprite = Sprite_Get(index);
        if (sprite && sprite->nineSlice == settings) return true;
    }
    return false;
}

} // namespace

void CSprite::DetachNineSlice() {
    CNineSliceData* settings = std::exchange(nineSlice, nullptr);
    if (nineSliceProxy) {
        nineSliceProxy->sprite = nullptr;
        GCObjectContainer_Remove(nineSliceProxy);
        nineSliceProxy = nullptr; // the collector frees it
    }
    if (settings && !GC_On && !settings->givenToGame && !IsInUse(settings)) WZObjectBase::Dispose(settings);
}

void CSprite::SetNineSlice(CNineSliceData* settings) {
    if (settings == nineSlice) return;
    DetachNineSlice();
    nineSlice = settings;
    if (!settings || !GC_On) return;
    nineSliceProxy = new Sprite_GCProxy(this);
    GCObjectContainer_Add(nineSliceProxy);
    GC_WriteBarrier(nineSliceProxy, settings);
}

bool CSprite::DrawsNineSlices() const { return nineSlice && nineSlice->enabled; }
