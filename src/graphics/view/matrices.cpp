#include "graphics/view/matrices.h"

#include <cmath>

#include "graphics/device/device.h"
#include "graphics/device/device_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/view/view.h"

namespace {

std::array<Matrix, MATRIX_COUNT> matrices = {IDENTITY_MATRIX, IDENTITY_MATRIX, IDENTITY_MATRIX,
                                             IDENTITY_MATRIX, IDENTITY_MATRIX};

void UpdateProducts() {
    Matrix_Multiply(matrices[MATRIX_WORLD_VIEW], matrices[MATRIX_WORLD], matrices[MATRIX_VIEW]);
    Matrix_Multiply(matrices[MATRIX_WORLD_VIEW_PROJECTION], matrices[MATRIX_WORLD_VIEW],
                    matrices[MATRIX_PROJECTION]);
    Shader_UploadBuiltinMatrices();
    StateManager_MarkDirty(GROUP_MATRICES);
}

} // namespace

// --- the renderer's matrices ---

const Matrix& GR_GetMatrix(int kind) { return matrices[size_t(kind)]; }

const std::array<Matrix, MATRIX_COUNT>& GR_AllMatrices() { return matrices; }

void GR_SetMatrix(int kind, const Matrix& matrix) {
    if (!GR_HasDevice()) return;
    VertexBuilder_Flush();
    matrices[size_t(kind)] = matrix;
    UpdateProducts();
}

void GR_SetMatrixInvalidateCull(int kind, const Matrix& matrix) {
    GR_SetMatrix(kind, matrix);
    GR_InvalidateCullRect();
}

void GR_SetMatrices(const Matrix* world, const Matrix* view, const Matrix* projection) {
    if (!GR_HasDevice()) return;
    VertexBuilder_Flush();
    if (world) matrices[MATRIX_WORLD] = *world;
    if (view) matrices[MATRIX_VIEW] = *view;
    if (projection) matrices[MATRIX_PROJECTION] = *projection;
    UpdateProducts();
}

// --- arithmetic ---

void Matrix_Multiply(Matrix& out, const Matrix& first, const Matrix& second) {
    Matrix product;
    for (size_t row = 0; row < 16; row += 4)
        for (size_t column = 0; column < 4; ++column)
            product[row + column] = first[row] * second[column] + first[row + 1] * second[column + 4] +
                                    first[row + 2] * second[column + 8] +
                                    first[row + 3] * second[column + 12];
    out = product;
}

Vector3 Vector_Normalise(Vector3 vector) {
    float length = std::sqrt(Vector_Dot(vector, vector));
    if (length == 0) return {};
    return {vector.x / length, vector.y / length, vector.z / length};
}

void Matrix_BuildLookAt(Matrix& out, Vector3 eye, Vector3 target, Vector3 up) {
    Vector3 z = Vector_Normalise({target.x - eye.x, target.y - eye.y, target.z - eye.z});
    Vector3 x = Vector_Normalise(Vector_Cross(Vector_Normalise(up), z));
    Vector3 y = Vector_Normalise(Vector_Cross(z, x));
    out = {x.x,
           y.x,
           z.x,
           0,
           x.y,
           y.y,
           z.y,
           0,
           x.z,
           y.z,
           z.z,
           0,
           -Vector_Dot(x, eye),
           -Vector_Dot(y, eye),
           -Vector_Dot(z, eye),
           1};
}

void Matrix_BuildOrtho(Matrix& out, float width, float height, float near, float far) {
    out = IDENTITY_MATRIX;
    if (width == 0 || height == 0 || far - near == 0) return;
    out[0] = 2 / width;
    out[5] = 2 / height;
    out[10] = 1 / (far - near);
    out[14] = near / (near - far);
}

void Matrix_BuildPerspective(Matrix& out, float width, float height, float near, float far) {
    out = IDENTITY_MATRIX;
    if (width == 0 || height == 0 || far - near == 0) return;
    out = {};
    out[0] = 2 * near / width;
    out[5] = 2 * near / height;
    out[10] = far / (far - near);
    out[11] = 1;
    out[14] = -near * far / (far - near);
}

void Matrix_BuildPerspectiveFov(Matrix& out, float radians, float aspect, float near, float far) {
    out = IDENTITY_MATRIX;
    if (radians == 0 || aspect == 0 || far - near == 0) return;
    float scale = 1 / std::tan(radians / 2);
    out = {};
    out[0] = scale / aspect;
    out[5] = scale;
    out[10] = far / (far - near);
    out[11] = 1;
    out[14] = -near * far / (far - near);
}

void Matrix_BuildRotationZ(Matrix& out, float degrees) {
    float angle = degrees * DEGREES_TO_RADIANS;
    out = IDENTITY_MATRIX;
    out[0] = std::cos(angle);
    out[1] = -std::sin(angle);
    out[4] = std::sin(angle);
    out[5] = std::cos(angle);
}

// The adjugate over the determinant, both from the 2 x 2 determinants of the upper and lower two rows.
bool Matrix_Inverse(Matrix& out, const Matrix& m) {
    float upper01 = m[0] * m[5] - m[4] * m[1], upper02 = m[0] * m[6] - m[4] * m[2];
    float upper03 = m[0] * m[7] - m[4] * m[3], upper12 = m[1] * m[6] - m[5] * m[2];
    float upper13 = m[1] * m[7] - m[5] * m[3], upper23 = m[2] * m[7] - m[6] * m[3];
    float lower01 = m[8] * m[13] - m[12] * m[9], lower02 = m[8] * m[14] - m[12] * m[10];
    float lower03 = m[8] * m[15] - m[12] * m[11], lower12 = m[9] * m[14] - m[13] * m[10];
    float lower13 = m[9] * m[15] - m[13] * m[11], lower23 = m[10] * m[15] - m[14] * m[11];
    float determinant = upper01 * lower23 - upper02 * lower13 + upper03 * lower12 + upper12 * lower03 -
                        upper13 * lower02 + upper23 * lower01;
    if (determinant == 0) return false;
    Matrix adjugate = {m[5] * lower23 - m[6] * lower13 + m[7] * lower12,
                       -m[1] * lower23 + m[2] * lower13 - m[3] * lower12,
                       m[13] * upper23 - m[14] * upper13 + m[15] * upper12,
                       -m[9] * upper23 + m[10] * upper13 - m[11] * upper12,
                       -m[4] * lower23 + m[6] * lower03 - m[7] * lower02,
                       m[0] * lower23 - m[2] * lower03 + m[3] * lower02,
                       -m[12] * upper23 + m[14] * upper03 - m[15] * upper02,
                       m[8] * upper23 - m[10] * upper03 + m[11] * upper02,
                       m[4] * lower13 - m[5] * lower03 + m[7] * lower01,
                       -m[0] * lower13 + m[1] * lower03 - m[3] * lower01,
                       m[12] * upper13 - m[13] * upper03 + m[15] * upper01,
                       -m[8] * upper13 + m[9] * upper03 - m[11] * upper01,
                       -m[4] * lower12 + m[5] * lower02 - m[6] * lower01,
                       m[0] * lower12 - m[1] * lower02 + m[2] * lower01,
                       -m[12] * upper12 + m[13] * upper02 - m[14] * upper01,
                       m[8] * upper12 - m[9] * upper02 + m[10] * upper01};
    for (size_t i = 0; i < 16; ++i)
        out[i] = adjugate[i] / determinant;
    return true;
}
