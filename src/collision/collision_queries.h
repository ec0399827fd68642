// Which instance is here, or would be in the way there? The answers behind collision_*, place_*,
// instance_place, move_contact_* and their like. `target` is TARGET_ALL, an object (with its descendants) or
// an instance id; whatever else names nothing. Callers may be structs, as those of built-in functions. Only
// living instances of the current room are found.
#pragma once

#include <vector>

#include "object/instance.h"

class CDS_List;

// Takes everything that is found. Without one, a query answers the first hit; with one it answers null.
using FoundInstances = std::vector<CInstance*>;

// --- what touches a shape; `notMe` leaves the caller out ---

CInstance* Collision_FindPoint(CInstance* caller, float x, float y, int32_t target, bool precise, bool notMe,
                               FoundInstances* found = nullptr);
CInstance* Collision_FindRectangle(CInstance* caller, float x1, float y1, float x2, float y2, int32_t target,
                                   bool precise, bool notMe, FoundInstances* found = nullptr);
CInstance* Collision_FindEllipse(CInstance* caller, float x1, float y1, float x2, float y2, int32_t target,
                                 bool precise, bool notMe, FoundInstances* found = nullptr);
CInstance* Collision_FindLine(CInstance* caller, float x1, float y1, float x2, float y2, int32_t target,
                              bool precise, bool notMe, FoundInstances* found = nullptr);
CInstance* Collision_InstancePosition(float x, float y, int32_t target, FoundInstances* found = nullptr);
bool Collision_IsInstanceAtPoint(float x, float y, int32_t target);
bool Collision_PositionMeeting(float x, float y, int32_t target); // the same, and quicker among many

// --- everything that touches a point, with its events ---

void Instance_DestroyAtPosition(float x, float y);
void Instance_ChangeAtPosition(float x, float y, int32_t object, bool performEvents);

// --- what the caller would touch if it stood at (x, y) ---
// A struct stands nowhere: that is a runtime error, and the place is free. The caller is moved there and
// back, so it counts as moved afterwards.

CInstance* Collision_RequireInstance(CInstance* caller); // null after the runtime error
CInstance* Collision_InstancePlace(CInstance* caller, float x, float y, int32_t target,
                                   FoundInstances* found = nullptr);
bool Collision_PlaceMeeting(CInstance* caller, int32_t target, float x, float y);
bool Collision_PlaceEmpty(CInstance* caller, float x, float y, int32_t target);
bool Collision_PlaceFree(CInstance* caller, float x, float y);           // of solid instances
bool Collision_IsWayFree(CInstance* caller, float x, float y, bool all); // of all instances, or solid ones

// --- moves, in steps of one pixel; a distance that is not above 0 stands for 1000 ---
// Among all instances, or only among solid ones.

void Collision_MoveContact(CInstance* caller, float direction, float maxDistance, bool all);
void Collision_MoveOutside(CInstance* caller, float direction, float maxDistance, bool all);

// --- results ---

// Adds their ids; `ordered`: those nearest to the point first.
void Collision_FillList(const FoundInstances& found, CDS_List& list, float x, float y, bool ordered);
// Between the boxes, in whole pixels along each axis. 1000000 for the instance itself and for dead or
// inactive ones.
float Collision_InstanceDistance(CInstance* first, CInstance* second);
