// Cameras turn a rectangle of the room into what a view shows. They can follow an instance, and run scripts
// of the game before and after their view is drawn. All cameras stand in one table and are named by their
// place in it. Live rooms look through clones of their template's cameras, which go when the room does;
// cameras that game code makes stay until it destroys them.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/memory_manager.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "script/kept_value.h"

class CInstance;
class SaveReader;
class SaveWriter;
struct RoomView;

// What a camera sees. Products and inverses are kept with the matrices, so that drawing never inverts one.
struct CameraPose {
    ViewRectangle rectangle;
    Matrix projection = IDENTITY_MATRIX, view = IDENTITY_MATRIX, viewProjection = IDENTITY_MATRIX;
    Matrix inverseProjection = IDENTITY_MATRIX, inverseView = IDENTITY_MATRIX,
           inverseViewProjection = IDENTITY_MATRIX;
};

class CCamera : public EngineObject {
  public:
    // --- the matrices ---
    void SetViewMat(const Matrix& matrix);
    void SetProjMat(const Matrix& matrix);
    const Matrix& GetViewMat() const { return pose.view; }
    const Matrix& GetProjMat() const { return pose.projection; }
    const Matrix& GetViewProjMat() const { return pose.viewProjection; }
    const Matrix& GetInvViewProjMat() const { return pose.inverseViewProjection; }
    Matrix GetRendererProjection() const; // as the renderer gets it, for pictures whose y grows downwards
    bool IsPerspective() const { return pose.projection[11] != 0; }
    bool Is2D() const { return is2D; } // looks straight at the room, without perspective

    // --- the rectangle of the room ---
    const ViewRectangle& GetRectangle() const { return pose.rectangle; }
    void SetRectangle(const ViewRectangle& rectangle); // the matrices follow when they are next needed
    void UpdateViewMatrix();                           // from the rectangle, keeping the kind of projection
    void UpdateIfDirty() {
        if (viewDirty) UpdateViewMatrix();
    }
    void SetPose(const CameraPose& newPose);
    const CameraPose& GetPose() const { return pose; }

    void Apply(); // the renderer draws with it from now on

    // --- following ---
    float speedX = 0, speedY = 0;   // the most that it moves in a frame; below 0 there is no limit
    float borderX = 0, borderY = 0; // kept between the target and the edges
    int32_t target = -1;            // an object or an instance
    void FollowTarget();

    // --- scripts of the game ---
    KeptValue beginScript{RValue::Real(-1)}, endScript{RValue::Real(-1)}, updateScript{RValue::Real(-1)};

    int32_t id = -1;
    bool madeForRoom = false;  // goes when its room ends
    bool keptWithRoom = false; // unless that is a persistent one

  private:
    friend class CCameraManager;
    void BuildViewMatrixOrtho(float centreX, float centreY);
    void BuildViewMatrixPerspective(float centreX, float centreY);
    void SetMatrices(const Matrix& view, const Matrix& projection);

    CameraPose pose;
    bool is2D = true;
    bool viewDirty = false; // the matrices are older than the rectangle
};

class CCameraManager {
  public:
    CCamera& CreateCamera();
    CCamera& CreateFromView(const RoomView& view); // for a template
    CCamera* CloneCamera(int32_t id);              // for a live room; null when there is no such camera
    void DestroyCamera(int32_t id);
    CCamera* GetCamera(int32_t id) const { // null when there is none
        return id >= 0 && static_cast<size_t>(id) < cameras.size() ? cameras[id].get() : nullptr;
    }

    CCamera* GetActiveCamera() const { return activeCamera; }
    void SetActiveCamera(int32_t id) { activeCamera = GetCamera(id); }

    // These call game code, which may destroy the camera.
    void Update(int32_t id); // once a frame, before anything is drawn
    void RunBeginScript(int32_t id);
    void RunEndScript(int32_t id);

    void EnsureStructObject(); // at the start of a room
    void Clear();              // at its end: the cameras go that were made for it
    void ResetScripts();       // before a game is loaded: all cameras go
    void KeepLoadedCameras();  // the ids of loaded rooms' cameras are never given away, even when they go

    // The cameras in a saved game. A damaged one leaves as DamagedData, with nothing changed.
    void Serialize(SaveWriter& writer) const;
    void Deserialize(SaveReader& reader);

    CInstance* scriptInstance = nullptr; // runs the scripts of cameras, and methods of layers

  private:
    bool RunScript(int32_t id, const RValue& script);
    template<class Stream> static void StreamCamera(Stream& stream, CCamera& camera);

    std::vector<std::unique_ptr<CCamera>> cameras; // by id
    CCamera* activeCamera = nullptr;
    size_t firstFree = 0; // where the search for a free place begins
    size_t lastCreated = 0;
};
extern CCameraManager Cameras;

// The camera for everything that is drawn outside of views.
extern int32_t DefaultCamera; // -1 when there is none
void Camera_CreateDefault();  // when a game with layers is loaded
// Points a camera at a rectangle, and applies it.
void Camera_SetViewForRect(const ViewRectangle& rectangle, CCamera* camera);

// --- how cameras and the views of older games follow ---
CInstance* View_FindTarget(int32_t target); // the first living one; null when there is none
struct FollowingView {
    float position, size;
    float border, speed;
    float roomSize; // 0 when there is no room
};
// Answers where the view moves to, along one axis.
float View_Follow(const FollowingView& view, float targetPosition);
