#include "sequence/model/keys.h"

#include "sequence/model/keyframes.h"
#include "sequence/views/views.h"

CTrackKeyBase::CTrackKeyBase(SequenceTrackType type) : CSequenceBaseClass(KIND), type(type) {
    StructView_Install(*this);
}

void CCurveTrackKey::SetCurve(CAnimCurve* curve) {
    curveIndex = curve ? curve->index : -1;
    embeddedCurve = curveIndex == -1 ? Hold(curve) : nullptr;
}

// A curve of the table needs no help to stay alive.
void CCurveTrackKey::QueueReferences() { GC_QueueMark(embeddedCurve); }

namespace {

template<class... Keys> struct KeyClasses {
    static bool Has(int32_t type) { return ((Keys::TYPE == type) || ...); }
    static CTrackKeyBase* Create(int32_t type) {
        CTrackKeyBase* key = nullptr;
        ((key = Keys::TYPE == type ? new Keys : key), ...);
        return key;
    }
};
using AllKeys = KeyClasses<CGraphicTrackKey, CInstanceTrackKey, CSequenceTrackKey, CSpriteFramesTrackKey,
                           CAudioTrackKey, CBoolTrackKey, CStringTrackKey, CTextTrackKey, CRealTrackKey,
                           CColorTrackKey, CMessageEventKey, CMomentEventKey>;

} // namespace

bool TrackType_HasKeys(int32_t type) { return AllKeys::Has(type); }
CTrackKeyBase* TrackKey_Create(int32_t type) { return AllKeys::Create(type); }
