// Paths as game code makes, inspects, changes and draws them. What concerns a path that does not exist does
// nothing or answers -1, except where it says so.
#include "motion/builtin_tables.h"
#include "motion/paths.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

// After the other arguments, whose conversion may run game code that deletes the path.
CPath* PathFrom(const RValue* args) { return Path_Get(Arg_GetInt32(args, 0)); }
// From three arguments in a row.
PathPoint PointFrom(const RValue* args, int first) {
    return {Arg_GetFloat(args, first), Arg_GetFloat(args, first + 1), Arg_GetFloat(args, first + 2)};
}

// --- the table ---

void path_add(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Real(Path_Add()); }

void path_duplicate(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int32_t copy = Path_Duplicate(Arg_GetInt32(args, 0));
    result = RValue::Real(0);
    if (copy < 0) return Error_Raise("Trying to duplicate non-existing path.");
    result = RValue::Real(copy);
}
void path_assign(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (!Path_Assign(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1))) Error_Raise("Error assigning a path.");
}
void path_append(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t sourceIndex = Arg_GetInt32(args, 1);
    CPath* path = PathFrom(args);
    const CPath* source = Path_Get(sourceIndex);
    if (!path) return Error_Raise("Appending to non-existing path.");
    if (!source) return Error_Raise("Appending a non-existing path.");
    path->Append(*source);
}
void path_delete(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const bool deleted = Path_Delete(Arg_GetInt32(args, 0));
    result = RValue::Real(deleted);
    if (!deleted) Error_Raise("Trying to delete non-existing path.");
}
void path_exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(PathFrom(args) != nullptr);
}
void path_get_name(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::String(Path_GetName(Arg_GetInt32(args, 0)));
}

// --- questions ---

template<auto Get, int Missing = -1>
void GetValue(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CPath* path = PathFrom(args);
    result = RValue::Real(path ? static_cast<double>((path->*Get)()) : Missing);
}
template<float PathPoint::*Value> void GetPoint(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int32_t index = Arg_GetInt32(args, 1);
    const CPath* path = PathFrom(args);
    result = RValue::Real(path ? path->GetPoint(index).*Value : -1);
}
template<float PathPoint::*Value>
void GetPosition(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const float fraction = Arg_GetFloat(args, 1);
    const CPath* path = PathFrom(args);
    result = RValue::Real(path ? path->GetPosition(fraction).*Value : -1);
}

// --- changes ---

template<void (CPath::*Change)()> void ChangeAll(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CPath* path = PathFrom(args)) (path->*Change)();
}
template<void (CPath::*Change)(int32_t)> void SetNumber(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t number = Arg_GetInt32(args, 1);
    if (CPath* path = PathFrom(args)) (path->*Change)(number);
}
template<void (CPath::*Change)(float, float)>
void ChangeBoth(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 1), y = Arg_GetFloat(args, 2);
    if (CPath* path = PathFrom(args)) (path->*Change)(x, y);
}
template<void (CPath::*Change)(int32_t, const PathPoint&)>
void PutPoint(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t index = Arg_GetInt32(args, 1);
    const PathPoint point = PointFrom(args, 2);
    if (CPath* path = PathFrom(args)) (path->*Change)(index, point);
}

void path_set_closed(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const bool closed = Arg_GetBool(args, 1);
    if (CPath* path = PathFrom(args)) path->SetClosed(closed);
}
void path_add_point(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const PathPoint point = PointFrom(args, 1);
    if (CPath* path = PathFrom(args)) path->AddPoint(point);
}
void path_rotate(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const float degrees = Arg_GetFloat(args, 1);
    if (CPath* path = PathFrom(args)) path->Rotate(degrees);
}

void draw_path(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 1), y = Arg_GetFloat(args, 2);
    const bool absolute = Arg_GetBool(args, 3);
    const CPath* path = PathFrom(args);
    if (!path) return Error_Raise("Trying to drawn non-existing path.");
    path->Draw(x, y, absolute);
}

constexpr BuiltinRow ROWS[] = {
    {"path_add", path_add, 0},
    {"path_duplicate", path_duplicate, 1},
    {"path_assign", path_assign, 2},
    {"path_append", path_append, 2},
    {"path_delete", path_delete, 1},
    {"path_exists", path_exists, 1},

    {"path_get_name", path_get_name, 1},
    {"path_get_length", GetValue<&CPath::GetLength>, 1},
    {"path_get_kind", GetValue<&CPath::GetKind>, 1},
    {"path_get_closed", GetValue<&CPath::GetClosed, 0>, 1},
    {"path_get_precision", GetValue<&CPath::GetPrecision>, 1},
    {"path_get_number", GetValue<&CPath::GetNumber>, 1},
    {"path_get_point_x", GetPoint<&PathPoint::x>, 2},
    {"path_get_point_y", GetPoint<&PathPoint::y>, 2},
    {"path_get_point_speed", GetPoint<&PathPoint::speed>, 2},
    {"path_get_x", GetPosition<&PathPoint::x>, 2},
    {"path_get_y", GetPosition<&PathPoint::y>, 2},
    {"path_get_speed", GetPosition<&PathPoint::speed>, 2},

    {"path_set_kind", SetNumber<&CPath::SetKind>, 2},
    {"path_set_closed", path_set_closed, 2},
    {"path_set_precision", SetNumber<&CPath::SetPrecision>, 2},
    {"path_add_point", path_add_point, 4},
    {"path_insert_point", PutPoint<&CPath::InsertPoint>, 5},
    {"path_change_point", PutPoint<&CPath::ChangePoint>, 5},
    {"path_delete_point", SetNumber<&CPath::DeletePoint>, 2},
    {"path_clear_points", ChangeAll<&CPath::Clear>, 1},
    {"path_reverse", ChangeAll<&CPath::Reverse>, 1},
    {"path_mirror", ChangeAll<&CPath::Mirror>, 1},
    {"path_flip", ChangeAll<&CPath::Flip>, 1},
    {"path_rotate", path_rotate, 2},
    {"path_rescale", ChangeBoth<&CPath::Rescale>, 3},
    {"path_shift", ChangeBoth<&CPath::Shift>, 3},

    {"draw_path", draw_path, 4},
};

} // namespace

BuiltinTable Path_Builtins() { return ROWS; }
