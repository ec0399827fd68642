#include <cmath>

#include "graphics/builtin_tables.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// --- between scripts and matrices -------------------------------------------------------------------------

void AnswerMatrix(RValue& result, const Matrix& matrix) {
    double reals[16];
    for (size_t i = 0; i < 16; ++i)
        reals[i] = double(matrix[i]);
    Array_CreateFromReals(result, 16, reals);
}

// False, with the matrix unchanged, for an array that has not exactly 16 elements.
bool ReadMatrix(const RValue& value, Matrix& matrix) {
    const RefDynamicArrayOfRValue* array = value.array;
    Matrix read;
    for (size_t i = 0; i < 16; ++i) {
        // Each time, as the conversion of an entry may resize it.
        if (!array || array->length != 16) return false;
        read[i] = float(RValue_ToReal(array->items[i]));
    }
    matrix = read;
    return true;
}

bool IsArray(const RValue& value) { return RValue_GetKind(value) == VALUE_ARRAY; }

Vector3 ReadVector(const RValue* args, int index) {
    return {Arg_GetFloat(args, index), Arg_GetFloat(args, index + 1), Arg_GetFloat(args, index + 2)};
}

// --- the renderer's matrices ------------------------------------------------------------------------------

void matrix_get(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    auto kind = uint32_t(Arg_GetInt32(args, 0));
    if (kind > MATRIX_WORLD) return Error_Raise("Illegal matrix type");
    AnswerMatrix(result, GR_GetMatrix(int(kind)));
}

void matrix_set(RValue&, CInstance*, CInstance*, int, RValue* args) {
    auto kind = uint32_t(Arg_GetInt32(args, 0));
    Matrix matrix;
    if (kind > MATRIX_WORLD) return Error_Raise("Illegal matrix type");
    if (!IsArray(args[1])) return Error_Raise("Illegal argument type, expecting matrix");
    if (!ReadMatrix(args[1], matrix)) return Error_Raise("Illegal matrix");
    GR_SetMatrix(int(kind), matrix);
    kind == MATRIX_WORLD ? GR_InvalidateCullRect() : GR_SetCullRectByMatrices();
}

// --- building ---------------------------------------------------------------------------------------------

void matrix_build_identity(RValue& result, CInstance*, CInstance*, int, RValue*) {
    AnswerMatrix(result, IDENTITY_MATRIX);
}

// Turns, then scales, then moves.
void matrix_build(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 9) return Error_Raise("Illegal argument count or type");
    Vector3 place = ReadVector(args, 0), angles = ReadVector(args, 3), scale = ReadVector(args, 6);
    float sx = std::sin(-(angles.x * DEGREES_TO_RADIANS)), cx = std::cos(-(angles.x * DEGREES_TO_RADIANS));
    float sy = std::sin(-(angles.y * DEGREES_TO_RADIANS)), cy = std::cos(-(angles.y * DEGREES_TO_RADIANS));
    float sz = std::sin(-(angles.z * DEGREES_TO_RADIANS)), cz = std::cos(-(angles.z * DEGREES_TO_RADIANS));
    AnswerMatrix(result, {(cz * cy - sz * sx * sy) * scale.x, (sz * cy + sx * cz * sy) * scale.y,
                          -sy * cx * scale.z, 0, -sz * cx * scale.x, cz * cx * scale.y, sx * scale.z, 0,
                          (sz * sx * cy + cz * sy) * scale.x, (sz * sy - sx * cz * cy) * scale.y,
                          cy * cx * scale.z, 0, place.x, place.y, place.z, 1});
}

void matrix_build_lookat(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Matrix matrix;
    Matrix_BuildLookAt(matrix, ReadVector(args, 0), ReadVector(args, 3), ReadVector(args, 6));
    AnswerMatrix(result, matrix);
}

void matrix_build_projection_ortho(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Matrix matrix;
    Matrix_BuildOrtho(matrix, Arg_GetFloat(args, 0), Arg_GetFloat(args, 1), Arg_GetFloat(args, 2),
                      Arg_GetFloat(args, 3));
    AnswerMatrix(result, matrix);
}

void matrix_build_projection_perspective(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    float width = Arg_GetFloat(args, 0), height = Arg_GetFloat(args, 1);
    if (width == 0 || height == 0)
        return Error_Raise("matrix_build_projection_perspective() - can't have width or height of zero");
    Matrix matrix;
    Matrix_BuildPerspective(matrix, width, height, Arg_GetFloat(args, 2), Arg_GetFloat(args, 3));
    AnswerMatrix(result, matrix);
}

void matrix_build_projection_perspective_fov(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    float angle = Arg_GetFloat(args, 0), aspect = Arg_GetFloat(args, 1);
    if (angle == 0 || aspect == 0)
        return Error_Raise("matrix_build_projection_perspective_fov() - can't have fov or aspect of zero");
    Matrix matrix;
    Matrix_BuildPerspectiveFov(matrix, angle * DEGREES_TO_RADIANS, aspect, Arg_GetFloat(args, 2),
                               Arg_GetFloat(args, 3));
    AnswerMatrix(result, matrix);
}

// --- arithmetic -------------------------------------------------------------------------------------------

void matrix_multiply(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 2) return Error_Raise("Illegal argument count expected 2 got %d", argc);
    if (!IsArray(args[0]) || !IsArray(args[1])) return Error_Raise("Illegal argument type expected array");
    Matrix first, second;
    if (!ReadMatrix(args[0], first) || !ReadMatrix(args[1], second))
        return Error_Raise("Illegal matrix expected array with 16 elements");
    Matrix_Multiply(first, first, second);
    AnswerMatrix(result, first);
}

void matrix_transform_vertex(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Matrix m;
    if (!IsArray(args[0])) return Error_Raise("Illegal argument type");
    if (!ReadMatrix(args[0], m)) return Error_Raise("Illegal matrix");
    auto [x, y, z] = ReadVector(args, 1);
    Array_CreateReals(result, 3, double(x * m[0] + y * m[4] + z * m[8] + m[12]),
                      double(x * m[1] + y * m[5] + z * m[9] + m[13]),
                      double(x * m[2] + y * m[6] + z * m[10] + m[14]));
}

// --- the stack that scripts keep --------------------------------------------------------------------------

struct MatrixStack {
    std::array<Matrix, 51> entries{IDENTITY_MATRIX}; // the first is the base
    size_t top = 0;
};
MatrixStack stack;

void matrix_stack_push(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    Matrix given = IDENTITY_MATRIX;
    if (argc > 0) {
        if (!IsArray(args[0])) return Error_Raise("matrix_stack_push() - argument must be matrix");
        if (!ReadMatrix(args[0], given)) return Error_Raise("matrix_stack_push() - matrix not valid");
    }
    if (stack.top >= 50) return Error_Raise("matrix_stack_push() - stack is full");
    Matrix pushed = stack.entries[stack.top];
    if (argc > 0) Matrix_Multiply(pushed, given, pushed);
    stack.entries[++stack.top] = pushed;
}

void matrix_stack_pop(RValue&, CInstance*, CInstance*, int, RValue*) {
    if (stack.top > 0)
        --stack.top;
    else
        stack.entries[0] = IDENTITY_MATRIX;
}

void matrix_stack_set(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc != 1 || !IsArray(args[0])) return Error_Raise("matrix_stack_set() - expects matrix");
    if (!ReadMatrix(args[0], stack.entries[stack.top])) Error_Raise("matrix_stack_set() - Illegal matrix");
}

void matrix_stack_clear(RValue&, CInstance*, CInstance*, int, RValue*) { MatrixStack_Clear(); }

void matrix_stack_top(RValue& result, CInstance*, CInstance*, int, RValue*) {
    AnswerMatrix(result, stack.entries[stack.top]);
}

void matrix_stack_is_empty(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(stack.top == 0);
}

constexpr BuiltinRow TABLE[] = {
    {"matrix_get", matrix_get, 1},
    {"matrix_set", matrix_set, 2},
    {"matrix_build_identity", matrix_build_identity, 0},
    {"matrix_build", matrix_build, 9},
    {"matrix_build_lookat", matrix_build_lookat, 9},
    {"matrix_build_projection_ortho", matrix_build_projection_ortho, 4},
    {"matrix_build_projection_perspective", matrix_build_projection_perspective, 4},
    {"matrix_build_projection_perspective_fov", matrix_build_projection_perspective_fov, 4},
    {"matrix_multiply", matrix_multiply, 2},
    {"matrix_transform_vertex", matrix_transform_vertex, 4},
    {"matrix_stack_push", matrix_stack_push, 0},
    {"matrix_stack_pop", matrix_stack_pop, 0},
    {"matrix_stack_set", matrix_stack_set, 1},
    {"matrix_stack_clear", matrix_stack_clear, 0},
    {"matrix_stack_top", matrix_stack_top, 0},
    {"matrix_stack_is_empty", matrix_stack_is_empty, 0},
};

} // namespace

void MatrixStack_Clear() {
    stack.top = 0;
    stack.entries[0] = IDENTITY_MATRIX;
}

BuiltinTable Matrix_Builtins() { return TABLE; }
