#include "sprite/nine_slice.h"

#include <utility>

#include "sprite/sprites.h"
#include "value/collector/collector.h"

CNineSliceData::CNineSliceData() : WZObjectBase(OBJECT_NINE_SLICE) {}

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

// --- the settings of a sprite ------------------------------------------------------------------------------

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
    if (settings && !GC_On && !IsInUse(settings)) WZObjectBase::Dispose(settings);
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
