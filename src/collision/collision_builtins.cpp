// The functions by which game code asks what is where: collision_*, place_*, position_*, distance_*, and
// those of instance_* that look at a place.
#include <cmath>

#include "collision/bounding_boxes.h"
#include "collision/builtin_tables.h"
#include "collision/collision_queries.h"
#include "collision/collision_tree.h"
#include "data/structures/ds_lists.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "value/arguments.h"

namespace {

RValue IdOf(const CInstance* instance) { return RValue::Real(instance ? instance->id : TARGET_NOONE); }

// --- results in a list -------------------------------------------------------------------------------------

struct Point {
    float x, y;
};

// `find` fills the list of what it finds, and tells from where distances count. The numbers of the game's
// list and of the order stand at `position`.
template<class Find> void ListFound(RValue& result, const RValue* args, int position, Find find) {
    const int32_t list = Arg_GetInt32(args, position);
    if (!DsList_Get(list)) return;
    const bool ordered = Arg_GetBool(args, position + 1);
    FoundInstances found;
    const Point origin = find(found);
    // The events of a skeleton may have run, and thrown the list away.
    if (CDS_List* target = DsList_Get(list)) Collision_FillList(found, *target, origin.x, origin.y, ordered);
    result = RValue::Real(double(found.size()));
}

// --- shapes ------------------------------------------------------------------------------------------------

using FindShape = CInstance* (*)(CInstance* caller, float x1, float y1, float x2, float y2, int32_t target,
                                 bool precise, bool notMe, FoundInstances* found);

CInstance* FindPoint(CInstance* caller, float x, float y, float, float, int32_t target, bool precise,
                     bool notMe, FoundInstances* found) {
    return Collision_FindPoint(caller, x, y, target, precise, notMe, found);
}

// The numbers that a function begins with, as two corners.
struct Shape {
    float x1, y1, x2, y2;
    Point origin; // of distances

    static Shape Corners(const RValue* args) {
        const float x1 = Arg_GetFloat(args, 0), y1 = Arg_GetFloat(args, 1);
        const float x2 = Arg_GetFloat(args, 2), y2 = Arg_GetFloat(args, 3);
        return {x1, y1, x2, y2, {(x1 + x2) / 2, (y1 + y2) / 2}};
    }
    static Shape Line(const RValue* args) {
        Shape shape = Corners(args);
        shape.origin = {shape.x1, shape.y1};
        return shape;
    }
    static Shape Circle(const RValue* args) {
        const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1), radius = Arg_GetFloat(args, 2);
        return {x - radius, y - radius, x + radius, y + radius, {x, y}};
    }
    static Shape Spot(const RValue* args) {
        const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
        return {x, y, x, y, {x, y}};
    }
};

CInstance* Find(FindShape find, const Shape& shape, CInstance* self, const RValue* args, int numbers,
                FoundInstances* found) {
    const int32_t target = Arg_GetInt32(args, numbers);
    const bool precise = Arg_GetBool(args, numbers + 1), notMe = Arg_GetBool(args, numbers + 2);
    return find(self, shape.x1, shape.y1, shape.x2, shape.y2, target, precise, notMe, found);
}

// Both functions of a kind of shape. After its numbers come the target, "precise" and "not me".
template<Shape (*Read)(const RValue*), int Numbers, FindShape Query>
void FirstWith(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    result = IdOf(Find(Query, Read(args), self, args, Numbers, nullptr));
}
template<Shape (*Read)(const RValue*), int Numbers, FindShape Query>
void AllWith(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    ListFound(result, args, Numbers + 3, [=](FoundInstances& found) {
        const Shape shape = Read(args);
        Find(Query, shape, self, args, Numbers, &found);
        return shape.origin;
    });
}

// --- places of the caller ----------------------------------------------------------------------------------

// "self" and "other" as an id.
int32_t GetTarget(const RValue* args, int position, CInstance* self, CInstance* other) {
    const int32_t target = Arg_GetInt32(args, position);
    if (target != TARGET_SELF && target != TARGET_OTHER) return target;
    const CInstance* instance = Caller_AsInstance(target == TARGET_SELF ? self : other);
    return instance ? instance->id : target;
}

void place_free(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    result = RValue::Real(Collision_PlaceFree(self, x, y));
}

void place_empty(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    const int32_t target = argc > 2 ? Arg_GetInt32(args, 2) : TARGET_ALL;
    result = RValue::Real(Collision_PlaceEmpty(self, x, y, target));
}

void place_meeting(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    const int32_t target = GetTarget(args, 2, self, other);
    result = RValue::Real(target != TARGET_NOONE && Collision_PlaceMeeting(self, target, x, y));
}

bool IsSnapped(double position, double snap) {
    return !(snap > 0) || !(std::abs(position - std::nearbyint(position / snap) * snap) >= 0.001);
}

void place_snapped(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const double hsnap = Arg_GetReal(args, 0), vsnap = Arg_GetReal(args, 1);
    const CInstance* instance = Collision_RequireInstance(self);
    result = RValue::Real(instance && IsSnapped(instance->x, hsnap) && IsSnapped(instance->y, vsnap));
}

void instance_place(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    result = IdOf(Collision_InstancePlace(self, x, y, Arg_GetInt32(args, 2)));
}

void instance_place_list(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    ListFound(result, args, 3, [=](FoundInstances& found) {
        const Point place = {Arg_GetFloat(args, 0), Arg_GetFloat(args, 1)};
        Collision_InstancePlace(self, place.x, place.y, Arg_GetInt32(args, 2), &found);
        return place;
    });
}

// --- points of the room ------------------------------------------------------------------------------------

void instance_position(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    result = IdOf(Collision_InstancePosition(x, y, Arg_GetInt32(args, 2)));
}

void instance_position_list(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    ListFound(result, args, 3, [=](FoundInstances& found) {
        const Point place = {Arg_GetFloat(args, 0), Arg_GetFloat(args, 1)};
        Collision_InstancePosition(place.x, place.y, Arg_GetInt32(args, 2), &found);
        return place;
    });
}

void position_empty(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    result = RValue::Real(!Collision_IsInstanceAtPoint(x, y, TARGET_ALL));
}

void position_meeting(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    result = RValue::Bool(false);
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    result = RValue::Bool(Collision_PositionMeeting(x, y, GetTarget(args, 2, self, other)));
}

void position_destroy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    Instance_DestroyAtPosition(x, y);
}

void position_change(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1);
    const int32_t object = Arg_GetInt32(args, 2);
    Instance_ChangeAtPosition(x, y, object, Arg_GetBool(args, 3));
}

// --- distances ---------------------------------------------------------------------------------------------

double GetGap(double position, double low, double high) {
    return position < low ? low - position : position > high ? position - high : 0;
}

void distance_to_point(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const double x = Arg_GetReal(args, 0), y = Arg_GetReal(args, 1);
    result = RValue::Real(0);
    CInstance* instance = Collision_RequireInstance(self);
    if (!instance) return;
    if (instance->Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(instance, true);
    const double dx = GetGap(x, instance->bbox_left, instance->bbox_right);
    const double dy = GetGap(y, instance->bbox_top, instance->bbox_bottom);
    result = RValue::Real(std::sqrt(dx * dx + dy * dy));
}

void distance_to_object(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    const int32_t target = Arg_GetInt32(args, 0);
    float nearest = 1000000;
    CInstance* instance = Collision_RequireInstance(self);
    GatheredInstances found;
    if (instance)
        for (CInstanceIterator walk(target, self, other); WZObjectBase* object = walk.Current(); walk.Next())
            found.push_back(Object_AsInstance(object));
    for (CInstance* each : found)
        nearest = std::min(nearest, Collision_InstanceDistance(each, instance));
    result = RValue::Real(nearest);
}

constexpr BuiltinRow ROWS[] = {
    {"collision_point", FirstWith<Shape::Spot, 2, FindPoint>, 5},
    {"collision_point_list", AllWith<Shape::Spot, 2, FindPoint>, 7},
    {"collision_rectangle", FirstWith<Shape::Corners, 4, Collision_FindRectangle>, 7},
    {"collision_rectangle_list", AllWith<Shape::Corners, 4, Collision_FindRectangle>, 9},
    {"collision_circle", FirstWith<Shape::Circle, 3, Collision_FindEllipse>, 6},
    {"collision_circle_list", AllWith<Shape::Circle, 3, Collision_FindEllipse>, 8},
    {"collision_ellipse", FirstWith<Shape::Corners, 4, Collision_FindEllipse>, 7},
    {"collision_ellipse_list", AllWith<Shape::Corners, 4, Collision_FindEllipse>, 9},
    {"collision_line", FirstWith<Shape::Line, 4, Collision_FindLine>, 7},
    {"collision_line_list", AllWith<Shape::Line, 4, Collision_FindLine>, 9},
    {"place_free", place_free, 2},
    {"place_empty", place_empty, 2},
    {"place_meeting", place_meeting, 3},
    {"place_snapped", place_snapped, 2},
    {"instance_place", instance_place, 3},
    {"instance_place_list", instance_place_list, 5},
    {"instance_position", instance_position, 3},
    {"instance_position_list", instance_position_list, 5},
    {"position_empty", position_empty, 2},
    {"position_meeting", position_meeting, 3},
    {"position_destroy", position_destroy, 2},
    {"position_change", position_change, 4},
    {"distance_to_point", distance_to_point, 2},
    {"distance_to_object", distance_to_object, 1},
};

} // namespace

BuiltinTable Collision_Builtins() { return ROWS; }
