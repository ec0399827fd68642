// An effect as game code holds it. Behind it stands its host, the struct that has the parameters as variables
// and does the work in its methods: a filter (filters.h), or what a constructor of the game has built.
#pragma once

#include <memory>
#include <string>

#include "room/effects/effect_infos.h"
#include "value/objects/script_object.h"

class EffectInstance final : public WZObjectBase {
  public:
    EffectInstance(WZObjectBase* host, std::shared_ptr<const EffectInfo> info);

    bool GCMark(uint32_t* bitmap, int bitCount) override;
    void DetachWeakRefs() override;

    WZObjectBase* host; // null once the collector has found the effect dead
    const std::shared_ptr<const EffectInfo> info;
    int64_t lastStep = -1; // the frame: several layers may share one effect
};

// Null when the game has no shader or constructor for that name.
EffectInstance* FX_CreateStruct(const std::string& name);
EffectInstance* FX_GetInstance(const RValue& value);    // null for any other value
WZObjectBase* FX_GetHostOfStruct(const RValue& effect); // the same
void FX_EndConstructorSelf(); // at the end of the game: the instance that constructors are called by

// --- hosts ---
RValue* FX_FindMember(WZObjectBase* host, const char* name); // null when it has none
// Does nothing when the struct has no such method.
void FX_CallStructMethod(WZObjectBase* host, const char* method, int argc, RValue* args);
// One value as it is, several as an array; texts become the sprites of those names. None changes nothing.
void FX_SetParameterValues(WZObjectBase& host, const char* name, const EffectValues& values);
// Whether it changes its own layer only, or all that lies behind it as well.
bool FX_AffectsSingleLayer(WZObjectBase& host);
void FX_SetSingleLayer(WZObjectBase& host, bool single);
