#include "room/cameras/cameras.h"

#include <algorithm>
#include <cmath>

#include "object/objects.h"
#include "room/live_room.h"

// --- matrices ----------------------------------------------------------------------------------------------

namespace {

constexpr float FAR_PLANE = 32000;
constexpr float ORTHO_DISTANCE = 16000;

// A matrix without an inverse stands for itself.
Matrix Invert(const Matrix& matrix) {
    Matrix inverse = matrix;
    Matrix_Inverse(inverse, matrix);
    return inverse;
}

Matrix LookAtPoint(float x, float y, float distance, float angle) {
    const float turn = -angle * DEGREES_TO_RADIANS;
    Matrix view;
    Matrix_BuildLookAt(view, {x, y, -distance}, {x, y, 0}, {std::sin(turn), std::cos(turn), 0});
    return view;
}

bool AreZero(const Matrix& matrix, std::initializer_list<size_t> places) {
    return std::ranges::all_of(places, [&](size_t place) { return matrix[place] == 0; });
}

} // namespace

void CCamera::SetMatrices(const Matrix& view, const Matrix& projection) {
    pose.view = view;
    pose.projection = projection;
    pose.inverseView = Invert(view);
    pose.inverseProjection = Invert(projection);
    Matrix_Multiply(pose.viewProjection, view, projection);
    pose.inverseViewProjection = Invert(pose.viewProjection);
    is2D = AreZero(projection, {1, 2, 4, 6, 8, 9, 11}) && AreZero(view, {2, 6});
}

void CCamera::SetViewMat(const Matrix& matrix) { SetMatrices(matrix, pose.projection); }
void CCamera::SetProjMat(const Matrix& matrix) { SetMatrices(pose.view, matrix); }

Matrix CCamera::GetRendererProjection() const {
    Matrix projection = pose.projection;
    for (size_t row = 0; row < 4; ++row)
        projection[row * 4 + 1] *= -1;
    return projection;
}

void CCamera::BuildViewMatrixOrtho(float centreX, float centreY) {
    Matrix projection;
    Matrix_BuildOrtho(projection, pose.rectangle.width, pose.rectangle.height, 0, FAR_PLANE);
    SetMatrices(LookAtPoint(centreX, centreY, ORTHO_DISTANCE, pose.rectangle.angle), projection);
}

// From so far away that the rectangle just fills the view.
void CCamera::BuildViewMatrixPerspective(float centreX, float centreY) {
    const float width = pose.rectangle.width;
    Matrix projection;
    Matrix_BuildPerspective(projection, 1, width != 0 ? pose.rectangle.height / width : 0, 1, FAR_PLANE);
    SetMatrices(LookAtPoint(centreX, centreY, width, pose.rectangle.angle), projection);
}

void CCamera::UpdateViewMatrix() {
    const float centreX = pose.rectangle.x + pose.rectangle.width / 2,
                centreY = pose.rectangle.y + pose.rectangle.height / 2;
    IsPerspective() ? BuildViewMatrixPerspective(centreX, centreY) : BuildViewMatrixOrtho(centreX, centreY);
    viewDirty = false;
}

void CCamera::SetRectangle(const ViewRectangle& rectangle) {
    pose.rectangle = rectangle;
    viewDirty = true;
}

void CCamera::SetPose(const CameraPose& newPose) {
    pose = newPose;
    viewDirty = false;
}

// --- drawing with it ---------------------------------------------------------------------------------------

namespace {

// The rectangle of the room that a flat camera shows, whoever made its matrices.
ViewRectangle FindVisibleRectangle(const CameraPose& pose) {
    const Matrix& m = pose.inverseViewProjection;
    const float width = 2 * std::hypot(m[0], m[1], m[2]), height = 2 * std::hypot(m[4], m[5], m[6]);
    return {pose.inverseView[12] - width / 2, pose.inverseView[13] - height / 2, width, height,
            std::atan2(-m[4], m[5]) / DEGREES_TO_RADIANS};
}

ViewRectangle WholeRoom() {
    const CRoom* room = Room_Current();
    if (!room) return {0, 0, 1, 1, 0};
    return {0, 0, static_cast<float>(room->room_width), static_cast<float>(room->room_height), 0};
}

} // namespace

void CCamera::Apply() {
    UpdateIfDirty();
    CurrentView = IsPerspective() ? WholeRoom() : FindVisibleRectangle(pose);
    GR_SetCullRect(CurrentView.x, CurrentView.y, CurrentView.width, CurrentView.height, CurrentView.angle);
    const Matrix projection = GetRendererProjection();
    GR_SetMatrices(nullptr, &pose.view, &projection);
}

// --- following ---------------------------------------------------------------------------------------------

CInstance* View_FindTarget(int32_t target) {
    if (target < 0) return nullptr;
    if (target >= FIRST_INSTANCE_ID) {
        CInstance* instance = CInstance_FindById(target);
        return instance && instance->IsAlive() ? instance : nullptr;
    }
    const CObject* object = Object_Get(target);
    if (!object) return nullptr;
    for (CInstance* instance : object->instancesWithDescendants)
        if (instance->IsAlive()) return instance;
    return nullptr;
}

float View_Follow(const FollowingView& view, float targetPosition) {
    const auto [position, size, border, speed, roomSize] = view;
    const float target = std::floor(targetPosition);
    float next = position;
    if (2 * border >= size) {
        next = target - size / 2;
    } else if (position > target - border) {
        next = target - border;
    } else if (target + border > position + size) {
        next = target + border - size;
    }
    next = std::max(next, 0.0f);
    if (roomSize > 0 && next + size > roomSize) next = roomSize - size;
    return speed >= 0 ? std::clamp(next, position - speed, position + speed) : next;
}

void CCamera::FollowTarget() {
    const CInstance* instance = View_FindTarget(target);
    if (!instance) return;
    const CRoom* room = Room_Current();
    const ViewRectangle& at = pose.rectangle;
    const float x =
        View_Follow({at.x, at.width, borderX, speedX, room ? float(room->room_width) : 0}, instance->x);
    const float y =
        View_Follow({at.y, at.height, borderY, speedY, room ? float(room->room_height) : 0}, instance->y);
    SetRectangle({x, y, at.width, at.height, at.angle});
}
