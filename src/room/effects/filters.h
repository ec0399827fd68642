// Filters: effects that run a shader over a picture. It is either all that the current view shows so far, or
// the filter's own layer alone, which for that is drawn into a surface first. Filters act in the plain Draw
// event only.
#pragma once

#include <memory>

#include "room/effects/effect_infos.h"

class WZObjectBase;

// A struct with the methods that every effect has; the caller gives it its parameters.
WZObjectBase* Filter_CreateHost(int shader, std::shared_ptr<const EffectInfo> info);
