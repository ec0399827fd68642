#include <array>
#include <cmath>

#include "data/save_stream.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/upcalls.h"
#include "object/events.h"
#include "object/instances/engine_instances.h"
#include "room/cameras/cameras.h"
#include "room/rooms.h"
#include "script/builtin_functions.h"
#include "script/scripts.h"
#include "value/conversions.h"
#include "value/scoped_value.h"

CCameraManager Cameras;
int32_t DefaultCamera = -1;

// --- the table ---------------------------------------------------------------------------------------------

CCamera& CCameraManager::CreateCamera() {
    size_t id = firstFree;
    while (id < cameras.size() && cameras[id])
        ++id;
    if (id >= cameras.size()) cameras.resize(id + 1);
    cameras[id] = std::make_unique<CCamera>();
    cameras[id]->id = static_cast<int32_t>(id);
    lastCreated = id;
    return *cameras[id];
}

CCamera& CCameraManager::CreateFromView(const RoomView& view) {
    CCamera& camera = CreateCamera();
    camera.speedX = static_cast<float>(view.view_hspeed);
    camera.speedY = static_cast<float>(view.view_vspeed);
    camera.borderX = static_cast<float>(view.view_hborder);
    camera.borderY = static_cast<float>(view.view_vborder);
    camera.target = view.view_object;
    camera.SetRectangle({view.view_xview, view.view_yview, view.view_wview, view.view_hview, 0});
    camera.UpdateViewMatrix();
    return camera;
}

CCamera* CCameraManager::CloneCamera(int32_t id) {
    const CCamera* source = GetCamera(id);
    if (!source) return nullptr;
    CCamera& clone = CreateCamera();
    clone.SetMatrices(source->GetViewMat(), source->GetProjMat());
    clone.pose.rectangle = source->GetRectangle();
    clone.viewDirty = source->viewDirty;
    clone.speedX = source->speedX;
    clone.speedY = source->speedY;
    clone.borderX = source->borderX;
    clone.borderY = source->borderY;
    clone.target = source->target;
    clone.beginScript.Set(source->beginScript.Get());
    clone.endScript.Set(source->endScript.Get());
    clone.updateScript.Set(source->updateScript.Get());
    clone.madeForRoom = true;
    clone.keptWithRoom = source->keptWithRoom;
    return &clone;
}

void CCameraManager::DestroyCamera(int32_t id) {
    const CCamera* camera = GetCamera(id);
    if (!camera) return;
    if (activeCamera == camera) activeCamera = nullptr;
    cameras[id].reset();
}

void CCameraManager::KeepLoadedCameras() { firstFree = lastCreated; }

void CCameraManager::EnsureStructObject() {
    if (!scriptInstance) scriptInstance = EngineInstance_Create();
}

void CCameraManager::Clear() {
    EngineInstance_End(scriptInstance);
    for (size_t id = firstFree; id < cameras.size(); ++id)
        if (cameras[id] && cameras[id]->madeForRoom && !cameras[id]->keptWithRoom)
            DestroyCamera(static_cast<int32_t>(id));
}

void CCameraManager::ResetScripts() {
    EngineInstance_End(scriptInstance);
    activeCamera = nullptr;
    cameras.clear();
    firstFree = lastCreated = 0;
    DefaultCamera = -1;
}

void Camera_CreateDefault() { DefaultCamera = Cameras.CreateCamera().id; }

// --- scripts -----------------------------------------------------------------------------------------------

// True when there is a script, whatever it did.
bool CCameraManager::RunScript(int32_t id, const RValue& reference) {
    const ScopedValue script = ScopedValue::CopyOf(reference); // it may give the camera another one
    ScopedValue result;
    const PartScope scope("a camera's script", id, EventTypeCurrent, EventNumber);
    if (RValue_GetKind(script) == VALUE_OBJECT) {
        Call_ScriptFunctionValue(scriptInstance, result, script, 0, nullptr);
        return true;
    }
    const int32_t number = RValue_ToInt32(script);
    if (number == -1) return false;
    ArgumentList none{0, nullptr};
    if (scriptInstance) Script_Perform(number, scriptInstance, scriptInstance, 0, result, none);
    return true;
}

void CCameraManager::Update(int32_t id) {
    CCamera* camera = GetCamera(id);
    if (!camera) return;
    if (!RunScript(id, camera->updateScript.Get())) camera->FollowTarget();
    if ((camera = GetCamera(id))) camera->UpdateIfDirty();
}

void CCameraManager::RunBeginScript(int32_t id) {
    if (const CCamera* camera = GetCamera(id)) RunScript(id, camera->beginScript.Get());
}
void CCameraManager::RunEndScript(int32_t id) {
    if (const CCamera* camera = GetCamera(id)) RunScript(id, camera->endScript.Get());
}

// --- saved games -------------------------------------------------------------------------------------------

namespace {

// Methods are not saved.
void StreamScript(SaveWriter& writer, const KeptValue& script) {
    writer(RValue_GetKind(script.Get()) == VALUE_OBJECT ? -1 : RValue_ToInt32(script.Get()));
}
void StreamScript(SaveReader& reader, KeptValue& script) { script.Set(RValue::Real(reader.ReadInt32())); }

} // namespace

template<class Stream> void CCameraManager::StreamCamera(Stream& stream, CCamera& camera) {
    CameraPose& pose = camera.pose;
    stream(camera.id);
    for (Matrix* matrix : {&pose.projection, &pose.view, &pose.viewProjection, &pose.inverseProjection,
                           &pose.inverseView, &pose.inverseViewProjection})
        for (float& number : *matrix)
            stream(number);
    stream(pose.rectangle.x, pose.rectangle.y, pose.rectangle.width, pose.rectangle.height, camera.speedX,
           camera.speedY, camera.borderX, camera.borderY, pose.rectangle.angle, camera.target);
    for (KeptValue* script : {&camera.beginScript, &camera.endScript, &camera.updateScript})
        StreamScript(stream, *script);
    stream(camera.is2D, camera.viewDirty);
}

void CCameraManager::Serialize(SaveWriter& writer) const {
    writer.Count(cameras.size());
    for (const std::unique_ptr<CCamera>& camera : cameras) {
        writer(camera != nullptr);
        if (camera) StreamCamera(writer, *camera);
    }
}

void CCameraManager::Deserialize(SaveReader& reader) {
    std::vector<std::unique_ptr<CCamera>> loaded(reader.ReadCount(sizeof(int32_t)));
    for (int32_t id = 0; id < std::ssize(loaded); ++id) {
        if (!reader.ReadBool32()) continue;
        loaded[id] = std::make_unique<CCamera>();
        StreamCamera(reader, *loaded[id]);
        if (loaded[id]->id != id) reader.Fail("a camera is not in its place");
    }
    activeCamera = nullptr;
    cameras = std::move(loaded);
}

// --- the view of everything that is drawn outside of the room's views --------------------------------------

namespace {

// Surfaces set and reset the same few views many times in a frame.
struct CachedPose {
    CameraPose pose;
    int64_t lastUsed = -1; // a frame
};
std::array<CachedPose, 16> PoseCache;

bool IsSame(const ViewRectangle& first, const ViewRectangle& second) {
    constexpr float TOLERANCE = 0.00001f;
    const auto near = [](float a, float b) { return std::abs(a - b) <= TOLERANCE; };
    return near(first.height, second.height) && near(first.width, second.width) && near(first.x, second.x) &&
           near(first.y, second.y) && near(first.angle, second.angle);
}

void LookFlat(const ViewRectangle& rectangle, CCamera& camera) {
    const auto frame = static_cast<int64_t>(VertexBuilder_FrameNumber());
    CachedPose* oldest = &PoseCache[0];
    for (CachedPose& cached : PoseCache) {
        if (cached.lastUsed >= 0 && IsSame(cached.pose.rectangle, rectangle)) {
            cached.lastUsed = frame;
            camera.SetPose(cached.pose);
            return;
        }
        if (cached.lastUsed < oldest->lastUsed) oldest = &cached;
    }
    camera.SetRectangle(rectangle);
    camera.UpdateViewMatrix();
    *oldest = {camera.GetPose(), frame};
}

} // namespace

void Camera_SetViewForRect(const ViewRectangle& rectangle, CCamera* camera) {
    if (!camera) return;
    if (camera->Is2D()) {
        LookFlat(rectangle, *camera);
        camera->Apply();
        return;
    }
    camera->SetRectangle(rectangle);
    camera->Apply();
    CurrentView = rectangle;
    GR_SetCullRect(rectangle.x, rectangle.y, rectangle.width, rectangle.height, rectangle.angle);
}

void GR_SetDefaultCamera(float x, float y, float width, float height, float angle) {
    Cameras.SetActiveCamera(DefaultCamera);
    if (CCamera* camera = Cameras.GetActiveCamera())
        Camera_SetViewForRect({x, y, width, height, angle}, camera);
    else
        GR_Set2DView(x, y, width, height, angle);
}

// --- what the graphics folder asks -------------------------------------------------------------------------

bool Camera_GetViewProjection(int id, Matrix& out) {
    CCamera* camera = Cameras.GetCamera(id);
    if (!camera) return false;
    camera->UpdateIfDirty();
    out = camera->GetViewProjMat();
    return true;
}

bool Camera_GetInverseViewProjection(int id, Matrix& out) {
    CCamera* camera = Cameras.GetCamera(id);
    if (!camera) return false;
    camera->UpdateIfDirty();
    out = camera->GetInvViewProjMat();
    return true;
}

bool Camera_GetActiveView(CameraView& out) {
    const CCamera* camera = Cameras.GetActiveCamera();
    if (!camera) return false;
    out = {camera->GetRectangle(), camera->GetViewMat(), camera->GetProjMat()};
    return true;
}
bool Camera_IsActiveFlat() {
    const CCamera* camera = Cameras.GetActiveCamera();
    return !camera || camera->Is2D();
}

bool Camera_SetActiveView(const ViewRectangle& rectangle, const Matrix* view, const Matrix* projection) {
    CCamera* camera = Cameras.GetActiveCamera();
    if (!camera) return false;
    Camera_SetViewForRect(rectangle, camera);
    if (!view && !projection) return true;
    if (view) camera->SetViewMat(*view);
    if (projection) camera->SetProjMat(*projection);
    camera->Apply();
    return true;
}
