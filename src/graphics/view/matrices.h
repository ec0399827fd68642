// Transformations: the renderer's view, projection and world matrices with their products, and the arithmetic
// that cameras, sprites and sequences use. Points are row vectors, (x, y, z, 1) x M, so A x B applies A first
// and the translation sits in elements 12 to 14. Left-handed; projections map near to far onto 0 to 1.
#pragma once

#include <array>

#include "core/vector3.h"

using Matrix = std::array<float, 16>; // row by row
constexpr Matrix IDENTITY_MATRIX{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

// Scripts name the first three by these numbers.
enum MatrixKind : int {
    MATRIX_VIEW,
    MATRIX_PROJECTION,
    MATRIX_WORLD,
    MATRIX_WORLD_VIEW,
    MATRIX_WORLD_VIEW_PROJECTION
};
constexpr int MATRIX_COUNT = 5;

// --- the renderer's matrices ---
// Every setter draws the open batch first, so that a matrix holds for what is drawn after it. Without a
// device nothing is stored.
const Matrix& GR_GetMatrix(int kind);
void GR_SetMatrix(int kind, const Matrix& matrix);
void GR_SetMatrixInvalidateCull(int kind, const Matrix& matrix);
void GR_SetMatrices(const Matrix* world, const Matrix* view, const Matrix* projection); // null keeps one
const std::array<Matrix, MATRIX_COUNT>& GR_AllMatrices();                               // as shaders get them

// --- arithmetic ---
// `out` may be one of the operands.
void Matrix_Multiply(Matrix& out, const Matrix& first, const Matrix& second);
void Matrix_BuildLookAt(Matrix& out, Vector3 eye, Vector3 target, Vector3 up);
// A zero size, angle, aspect or depth range gives the identity.
void Matrix_BuildOrtho(Matrix& out, float width, float height, float near, float far);
void Matrix_BuildPerspective(Matrix& out, float width, float height, float near, float far);
void Matrix_BuildPerspectiveFov(Matrix& out, float radians, float aspect, float near, float far);
void Matrix_BuildRotationZ(Matrix& out, float degrees);
// False, with `out` unchanged, for a matrix that has no inverse.
bool Matrix_Inverse(Matrix& out, const Matrix& matrix);

Vector3 Vector_Normalise(Vector3 vector); // a zero vector stays zero

constexpr float DEGREES_TO_RADIANS = 0.017453292f;

// Empties the stack that scripts keep their matrices on.
void MatrixStack_Clear();
