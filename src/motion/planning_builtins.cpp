// How game code finds ways: grids, steps towards a goal, and paths recorded from such steps.
#include "collision/collision_queries.h"
#include "collision/collision_tree.h"
#include "motion/builtin_tables.h"
#include "motion/planning_grids.h"
#include "motion/step_planning.h"
#include "object/objects.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

// Skeletons that are tested for collisions run their events, which may delete the path.
std::shared_ptr<CPath> RequirePath(const RValue* args, int index) {
    auto path = Path_Hold(Arg_GetInt32(args, index));
    if (!path) Error_Raise("Trying to assign to a non-existing path.");
    return path;
}

// --- grids ---

std::shared_ptr<CGrid> GridFrom(const RValue* args) { return MPGrid_Get(Arg_GetInt32(args, 0)); }
GridCell CellFrom(const RValue* args) { return {Arg_GetInt32(args, 1), Arg_GetInt32(args, 2)}; }

void mp_grid_create(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(MPGrid_Add(std::make_unique<CGrid>(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1),
                                                             Arg_GetInt32(args, 2), Arg_GetInt32(args, 3),
                                                             Arg_GetInt32(args, 4), Arg_GetInt32(args, 5))));
}
void mp_grid_destroy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    MPGrid_Destroy(Arg_GetInt32(args, 0));
}
void mp_grid_clear_all(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (const auto grid = GridFrom(args)) grid->ClearAll();
}
template<GridCellValue Value> void SetCell(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const GridCell cell = CellFrom(args);
    if (const auto grid = GridFrom(args)) grid->SetCell(cell, Value);
}
template<GridCellValue Value> void SetRectangle(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t x1 = Arg_GetInt32(args, 1), y1 = Arg_GetInt32(args, 2);
    const int32_t x2 = Arg_GetInt32(args, 3), y2 = Arg_GetInt32(args, 4);
    if (const auto grid = GridFrom(args)) grid->SetRectangle(x1, y1, x2, y2, Value);
}
void mp_grid_get_cell(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const GridCell cell = CellFrom(args);
    const auto grid = GridFrom(args);
    result = RValue::Real(grid ? grid->GetCell(cell) : CELL_BLOCKED);
}

void mp_grid_add_instances(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    const int32_t target = Arg_GetInt32(args, 1);
    const bool precise = Arg_GetBool(args, 2);
    const auto grid = GridFrom(args);
    if (!grid) return;
    GatheredInstances found;
    for (CInstanceIterator walk(target, Caller_Object(self), Caller_Object(other));
         WZObjectBase* object = walk.Current(); walk.Next())
        found.push_back(Object_AsInstance(object));
    for (CInstance* instance : found)
        if (instance && instance->IsAlive()) grid->AddInstance(*instance, precise);
}

void mp_grid_path(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int32_t startX = Arg_GetInt32(args, 2), startY = Arg_GetInt32(args, 3);
    const int32_t goalX = Arg_GetInt32(args, 4), goalY = Arg_GetInt32(args, 5);
    const bool diagonals = Arg_GetBool(args, 6);
    const auto path = RequirePath(args, 1);
    const auto grid = GridFrom(args);
    if (path) result = RValue::Real(grid && grid->FindPath(*path, startX, startY, goalX, goalY, diagonals));
}

void mp_grid_draw(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (const auto grid = GridFrom(args)) grid->Draw();
}

void mp_grid_to_ds_grid(RValue&, CInstance*, CInstance*, int, RValue* args) {
    MPGrid_ToDsGrid(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1));
}

// --- steps ---

PlanningGoal GoalFrom(const RValue* args, int first) {
    return {Arg_GetFloat(args, first), Arg_GetFloat(args, first + 1), Arg_GetFloat(args, first + 2)};
}

// The last argument of each function: which instances are in the way ...
using ObstacleReader = Obstacles (*)(const RValue* args, int index);
// ... all of them, or only the solid ones ...
Obstacles AnyOrSolid(const RValue* args, int index) { return {TARGET_ALL, Arg_GetBool(args, index)}; }
// ... or those of an object.
Obstacles OfObject(const RValue* args, int index) { return {Arg_GetInt32(args, index)}; }

template<auto Step, ObstacleReader Read>
void TakeStep(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const PlanningGoal goal = GoalFrom(args, 0);
    const Obstacles obstacles = Read(args, 3);
    if (CInstance* instance = Collision_RequireInstance(self))
        result = RValue::Real(Step(*instance, goal, obstacles));
}
template<ObstacleReader Read>
void mp_linear_path(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const PlanningGoal goal = GoalFrom(args, 1);
    const Obstacles obstacles = Read(args, 4);
    const auto path = RequirePath(args, 0);
    CInstance* instance = path ? Collision_RequireInstance(self) : nullptr;
    if (instance) result = RValue::Real(MP_LinearPath(*instance, *path, goal, obstacles));
}
template<ObstacleReader Read>
void mp_potential_path(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    const PlanningGoal goal = GoalFrom(args, 1);
    const float factor = Arg_GetFloat(args, 4);
    const Obstacles obstacles = Read(args, 5);
    const auto path = RequirePath(args, 0);
    CInstance* instance = path ? Collision_RequireInstance(self) : nullptr;
    if (instance) result = RValue::Real(MP_PotentialPath(*instance, *path, goal, factor, obstacles));
}
void mp_potential_settings(RValue&, CInstance*, CInstance*, int, RValue* args) {
    MP_PotentialSettings(
        {Arg_GetFloat(args, 0), Arg_GetFloat(args, 1), Arg_GetFloat(args, 2), Arg_GetBool(args, 3)});
}

constexpr BuiltinRow ROWS[] = {
    {"mp_grid_create", mp_grid_create, 6},
    {"mp_grid_destroy", mp_grid_destroy, 1},
    {"mp_grid_clear_all", mp_grid_clear_all, 1},
    {"mp_grid_clear_cell", SetCell<CELL_FREE>, 3},
    {"mp_grid_add_cell", SetCell<CELL_BLOCKED>, 3},
    {"mp_grid_clear_rectangle", SetRectangle<CELL_FREE>, 5},
    {"mp_grid_add_rectangle", SetRectangle<CELL_BLOCKED>, 5},
    {"mp_grid_get_cell", mp_grid_get_cell, 3},
    {"mp_grid_add_instances", mp_grid_add_instances, 3},
    {"mp_grid_path", mp_grid_path, 7},
    {"mp_grid_draw", mp_grid_draw, 1},
    {"mp_grid_to_ds_grid", mp_grid_to_ds_grid, 1},

    {"mp_linear_step", TakeStep<MP_LinearStep, AnyOrSolid>, 4},
    {"mp_linear_step_object", TakeStep<MP_LinearStep, OfObject>, 4},
    {"mp_potential_step", TakeStep<MP_PotentialStep, AnyOrSolid>, 4},
    {"mp_potential_step_object", TakeStep<MP_PotentialStep, OfObject>, 4},
    {"mp_linear_path", mp_linear_path<AnyOrSolid>, 5},
    {"mp_linear_path_object", mp_linear_path<OfObject>, 5},
    {"mp_potential_path", mp_potential_path<AnyOrSolid>, 6},
    {"mp_potential_path_object", mp_potential_path<OfObject>, 6},
    {"mp_potential_settings", mp_potential_settings, 4},
};

} // namespace

BuiltinTable Planning_Builtins() { return ROWS; }
