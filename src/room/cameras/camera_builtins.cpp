// Cameras as game code sees them, and shortcuts to the variables of the current room's views. Functions that
// find no such camera change nothing and answer -1.
#include <algorithm>
#include <array>
#include <optional>

#include "room/argument_count.h"
#include "room/builtin_tables.h"
#include "room/cameras/cameras.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// How nearly all of these functions begin. Null when there is nothing more to do.
CCamera* Begin(RValue& result, int argc, int wanted, const RValue* args) {
    result = RValue::Real(-1);
    return HasArguments(argc, wanted) ? Cameras.GetCamera(Arg_GetInt32(args, 0)) : nullptr;
}

// For setters of numbers. A struct's conversion is game code, which may destroy the camera: so that is looked
// up again when the values have been read.
template<class Read, class Write>
void Change(RValue& result, int argc, int wanted, const RValue* args, Read read, Write write) {
    const CCamera* before = Begin(result, argc, wanted, args);
    if (!before) return;
    const int32_t id = before->id;
    const auto values = read(args);
    if (CCamera* camera = Cameras.GetCamera(id)) write(*camera, values);
}

using Pair = std::array<float, 2>;
Pair ReadPair(const RValue* args) { return {Arg_GetFloat(args, 1), Arg_GetFloat(args, 2)}; }

// --- making and choosing them ------------------------------------------------------------------------------

void camera_create(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    result = RValue::Real(-1);
    if (argc != 0) {
        Error_Raise("camera_create() - doesn't take any arguments");
        return;
    }
    result = RValue::Real(Cameras.CreateCamera().id);
}

void camera_create_view(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (argc < 4) {
        Error_Raise("camera_create_view() - must have at least 4 arguments");
        return;
    }
    const auto numberOr = [&](float otherwise, int index) {
        return index < argc ? Arg_GetFloat(args, index) : otherwise;
    };
    const ViewRectangle rectangle{Arg_GetFloat(args, 0), Arg_GetFloat(args, 1), Arg_GetFloat(args, 2),
                                  Arg_GetFloat(args, 3), numberOr(0, 4)};
    const int32_t target = argc > 5 ? Arg_GetInt32(args, 5) : -1;
    const float speedX = numberOr(-1, 6), speedY = numberOr(-1, 7), borderX = numberOr(0, 8),
                borderY = numberOr(0, 9);
    CCamera& camera = Cameras.CreateCamera();
    camera.SetRectangle(rectangle);
    camera.UpdateViewMatrix();
    camera.target = target;
    camera.speedX = speedX;
    camera.speedY = speedY;
    camera.borderX = borderX;
    camera.borderY = borderY;
    result = RValue::Real(camera.id);
}

void camera_destroy(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const CCamera* camera = Begin(result, argc, 1, args)) Cameras.DestroyCamera(camera->id);
}
void camera_apply(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (CCamera* camera = Begin(result, argc, 1, args)) camera->Apply();
}

void camera_get_active(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    const CCamera* camera = HasArguments(argc, 0) ? Cameras.GetActiveCamera() : nullptr;
    result = RValue::Real(camera ? camera->id : -1);
}
void camera_get_default(RValue& result, CInstance*, CInstance*, int argc, RValue*) {
    result = RValue::Real(HasArguments(argc, 0) && Cameras.GetCamera(DefaultCamera) ? DefaultCamera : -1);
}
void camera_set_default(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const CCamera* camera = Begin(result, argc, 1, args)) DefaultCamera = camera->id;
    result = RValue::Undefined();
}

// --- matrices ----------------------------------------------------------------------------------------------

// Nothing after a runtime error.
std::optional<Matrix> ReadMatrix(const RValue* args) {
    const RefDynamicArrayOfRValue* array = RValue_GetKind(args[1]) == VALUE_ARRAY ? args[1].array : nullptr;
    if (!array) {
        Error_Raise("%s() - array invalid (has it been created properly?)", Function_CurrentName());
        return {};
    }
    Matrix matrix;
    for (int32_t place = 0; place < std::ssize(matrix); ++place) {
        if (array->length != std::ssize(matrix)) { // each time: the conversion of an entry may resize it
            Error_Raise("%s() - must be 16 entries in array", Function_CurrentName());
            return {};
        }
        matrix[place] = Arg_GetFloat(array->items, place);
    }
    return matrix;
}

template<void (CCamera::*Setter)(const Matrix&)>
void SetMatrix(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Change(result, argc, 2, args, ReadMatrix, [](CCamera& camera, const std::optional<Matrix>& matrix) {
        if (!matrix) return;
        camera.UpdateIfDirty(); // or else a later rebuild would undo this
        (camera.*Setter)(*matrix);
    });
}

void AnswerMatrix(RValue& result, const Matrix& matrix) {
    double numbers[16];
    std::ranges::copy(matrix, numbers);
    Array_CreateFromReals(result, 16, numbers);
}
void camera_get_view_mat(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    CCamera* camera = Begin(result, argc, 1, args);
    if (!camera) return;
    camera->UpdateIfDirty();
    AnswerMatrix(result, camera->GetViewMat());
}
void camera_get_proj_mat(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    CCamera* camera = Begin(result, argc, 1, args);
    if (!camera) return;
    camera->UpdateIfDirty();
    AnswerMatrix(result, camera->GetRendererProjection());
}

// --- scripts -----------------------------------------------------------------------------------------------

template<KeptValue CCamera::*Script>
void SetScript(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    CCamera* camera = Begin(result, argc, 2, args);
    if (!camera) return;
    CheckScriptReference(args[1], Function_CurrentName());
    (camera->*Script).Set(args[1]);
}
template<KeptValue CCamera::*Script>
void GetScript(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const CCamera* camera = Begin(result, argc, 1, args))
        RValue_CopyConstruct(result, (camera->*Script).Get());
}

// --- what they show and how they follow --------------------------------------------------------------------

template<float ViewRectangle::*First, float ViewRectangle::*Second>
void SetRectanglePair(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Change(result, argc, 3, args, ReadPair, [](CCamera& camera, Pair pair) {
        ViewRectangle rectangle = camera.GetRectangle();
        rectangle.*First = pair[0];
        rectangle.*Second = pair[1];
        camera.SetRectangle(rectangle);
    });
}
template<float ViewRectangle::*Field>
void GetRectangleField(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const CCamera* camera = Begin(result, argc, 1, args))
        result = RValue::Real(camera->GetRectangle().*Field);
}
void camera_set_view_angle(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const auto read = [](const RValue* args) { return Arg_GetFloat(args, 1); };
    Change(result, argc, 2, args, read, [](CCamera& camera, float angle) {
        ViewRectangle rectangle = camera.GetRectangle();
        rectangle.angle = angle;
        camera.SetRectangle(rectangle);
    });
}

template<float CCamera::*First, float CCamera::*Second>
void SetPair(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    Change(result, argc, 3, args, ReadPair, [](CCamera& camera, Pair pair) {
        camera.*First = pair[0];
        camera.*Second = pair[1];
    });
}
template<auto Field> void GetField(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (const CCamera* camera = Begin(result, argc, 1, args)) result = RValue::Real(camera->*Field);
}
void camera_set_view_target(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    const auto read = [](const RValue* args) { return Arg_GetInt32(args, 1); };
    Change(result, argc, 2, args, read, [](CCamera& camera, int32_t target) { camera.target = target; });
}

// --- the views of the room ---------------------------------------------------------------------------------

template<size_t Length> struct VariableName {
    constexpr VariableName(const char (&name)[Length]) { std::ranges::copy(name, text); }
    char text[Length];
};

template<VariableName Name>
void GetView(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (HasArguments(argc, 1))
        Variable_BuiltIn_Get(Caller_Object(self), Variable_BuiltIn_Find(Name.text), Arg_GetInt32(args, 0),
                             result);
}
template<VariableName Name>
void SetView(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (HasArguments(argc, 2))
        Variable_BuiltIn_Set(Caller_Object(self), Variable_BuiltIn_Find(Name.text), Arg_GetInt32(args, 0),
                             RValue::Real(Arg_GetReal(args, 1)));
}

// --- the table ---------------------------------------------------------------------------------------------

using Rect = ViewRectangle;

constexpr BuiltinRow TABLE[] = {
    {"camera_create", camera_create, 0},
    {"camera_create_view", camera_create_view, 4},
    {"camera_destroy", camera_destroy, 1},
    {"camera_apply", camera_apply, 1},
    {"camera_get_active", camera_get_active, 0},
    {"camera_get_default", camera_get_default, 0},
    {"camera_set_default", camera_set_default, 1},

    {"camera_set_view_mat", SetMatrix<&CCamera::SetViewMat>, 2},
    {"camera_set_proj_mat", SetMatrix<&CCamera::SetProjMat>, 2},
    {"camera_get_view_mat", camera_get_view_mat, 1},
    {"camera_get_proj_mat", camera_get_proj_mat, 1},

    {"camera_set_update_script", SetScript<&CCamera::updateScript>, 2},
    {"camera_set_begin_script", SetScript<&CCamera::beginScript>, 2},
    {"camera_set_end_script", SetScript<&CCamera::endScript>, 2},
    {"camera_get_update_script", GetScript<&CCamera::updateScript>, 1},
    {"camera_get_begin_script", GetScript<&CCamera::beginScript>, 1},
    {"camera_get_end_script", GetScript<&CCamera::endScript>, 1},

    {"camera_set_view_pos", SetRectanglePair<&Rect::x, &Rect::y>, 3},
    {"camera_set_view_size", SetRectanglePair<&Rect::width, &Rect::height>, 3},
    {"camera_set_view_speed", SetPair<&CCamera::speedX, &CCamera::speedY>, 3},
    {"camera_set_view_border", SetPair<&CCamera::borderX, &CCamera::borderY>, 3},
    {"camera_set_view_angle", camera_set_view_angle, 2},
    {"camera_set_view_target", camera_set_view_target, 2},
    {"camera_get_view_x", GetRectangleField<&Rect::x>, 1},
    {"camera_get_view_y", GetRectangleField<&Rect::y>, 1},
    {"camera_get_view_width", GetRectangleField<&Rect::width>, 1},
    {"camera_get_view_height", GetRectangleField<&Rect::height>, 1},
    {"camera_get_view_speed_x", GetField<&CCamera::speedX>, 1},
    {"camera_get_view_speed_y", GetField<&CCamera::speedY>, 1},
    {"camera_get_view_border_x", GetField<&CCamera::borderX>, 1},
    {"camera_get_view_border_y", GetField<&CCamera::borderY>, 1},
    {"camera_get_view_angle", GetRectangleField<&Rect::angle>, 1},
    {"camera_get_view_target", GetField<&CCamera::target>, 1},

    {"view_get_camera", GetView<"view_camera">, 1},
    {"view_get_visible", GetView<"view_visible">, 1},
    {"view_get_xport", GetView<"view_xport">, 1},
    {"view_get_yport", GetView<"view_yport">, 1},
    {"view_get_wport", GetView<"view_wport">, 1},
    {"view_get_hport", GetView<"view_hport">, 1},
    {"view_get_surface_id", GetView<"view_surface_id">, 1},
    {"view_set_camera", SetView<"view_camera">, 2},
    {"view_set_visible", SetView<"view_visible">, 2},
    {"view_set_xport", SetView<"view_xport">, 2},
    {"view_set_yport", SetView<"view_yport">, 2},
    {"view_set_wport", SetView<"view_wport">, 2},
    {"view_set_hport", SetView<"view_hport">, 2},
    {"view_set_surface_id", SetView<"view_surface_id">, 2},
};

} // namespace

BuiltinTable Camera_Builtins() { return TABLE; }
