// Two ways for an instance to reach a goal step by step: straight ahead, or turning away from what stands in
// the way. The steps move the instance; the paths record where such steps would lead it, and leave it where
// it was. A path that does not reach the goal keeps what was recorded.
#pragma once

#include <cstdint>

#include "object/instance.h"

class CPath;

// What the instance must not touch: any instance, any solid one, or those of one target.
struct Obstacles {
    int32_t target;
    bool all = true; // false: only solid ones; counts for TARGET_ALL
};

struct PlanningGoal {
    float x, y;
    float stepSize; // how far the instance gets at once
};

// All answer whether the goal was in reach, even if something stands there. A goal or an instance whose
// position is infinite or no number never is, and nobody moves.
bool MP_LinearStep(CInstance& instance, const PlanningGoal& goal, const Obstacles& obstacles);
bool MP_PotentialStep(CInstance& instance, const PlanningGoal& goal, const Obstacles& obstacles);
bool MP_LinearPath(CInstance& instance, CPath& path, const PlanningGoal& goal, const Obstacles& obstacles);
// Gives up when the path gets longer than `factor` times the straight way.
bool MP_PotentialPath(CInstance& instance, CPath& path, const PlanningGoal& goal, float factor,
                      const Obstacles& obstacles);

struct PotentialSettings {
    float maxRotation = 30;   // degrees, in one step
    float rotationStep = 10;  // degrees, from one direction that is tried to the next
    float lookAhead = 3;      // steps that must be free in a direction
    bool rotateOnSpot = true; // when no direction is free
};
void MP_PotentialSettings(const PotentialSettings& settings); // numbers below 1 count as 1
