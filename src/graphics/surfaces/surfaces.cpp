#include "graphics/surfaces/surfaces.h"

#include <algorithm>
#include <array>

#include "core/containers/hash_table.h"
#include "core/game_format.h"
#include "core/start_value.h"
#include "graphics/device/device.h"
#include "graphics/device/device_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "graphics/upcalls.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "script/errors.h"

bool NewSurfacesHaveDepth = true;
int NextSurfaceId = 0;
const StartValue SurfacesAtStart(NewSurfacesHaveDepth, NextSurfaceId);

namespace {

CHashTable<SurfaceEntry*>& Surfaces() {
    static CHashTable<SurfaceEntry*> table(128);
    return table;
}

// What was drawn into, and how, before a surface took its place.
using Targets = std::array<int, SURFACE_TARGETS>;
struct SurfaceStackEntry {
    GpuRect viewport;
    bool hasCamera = false; // whether the matrices below are a camera's
    CameraView camera;
    bool cullingDisabled = false;
    Targets targets{};
    bool pushedSet = false; // of the device's targets; not when the first target stayed the same
};
constexpr int STACK_SIZE = 17;
std::array<SurfaceStackEntry, STACK_SIZE> stack;
int stackDepth = 0;
Targets currentTargets = {-1, -1, -1, -1};

void Remove(SurfaceEntry* surface) {
    Surfaces().Remove(surface->id);
    delete surface;
}

void SetCurrentTargets(const Targets& targets) {
    currentTargets = targets;
    const SurfaceEntry* first = GR_Surface_Get(targets[0]);
    RenderState_SetTargetIsLayer(first && first->isLayer);
}

bool IsApplicationSurface(int id) { return id == ApplicationSurface.surface; }

void SetApplicationSize(int id, int width, int height) {
    if (!IsApplicationSurface(id)) return;
    ApplicationSurface.width = width;
    ApplicationSurface.height = height;
}

// Targets 1 to 3 can be set without a first one, and then no reset takes them back.
void ClearTargets() {
    for (int target = 1; target < SURFACE_TARGETS; ++target)
        if (currentTargets[size_t(target)] != -1) GR_D3D_SetRenderTarget(target, nullptr);
    SetCurrentTargets({-1, -1, -1, -1});
}

// Its picture goes, the record stays.
SurfaceEntry* GR_Surface_Unlink(int id) {
    SurfaceEntry* surface = GR_Surface_Get(id);
    if (!surface) return nullptr;
    if (std::ranges::count(currentTargets, id)) {
        if (stackDepth > 0)
            GR_Surface_ResetTarget();
        else
            ClearTargets();
    }
    GR_Texture_Free(surface->texture);
    return surface;
}

} // namespace

// --- the table --------------------------------------------------------------------------------------------

int GR_Surface_Create(int width, int height, int id) {
    SurfaceEntry* surface = GR_Surface_Get(id);
    if (id < 0) {
        while (GR_Surface_Exists(NextSurfaceId))
            ++NextSurfaceId;
        surface = new SurfaceEntry{.id = NextSurfaceId++};
        Surfaces().Add(surface->id, surface);
    }
    if (!surface) return -1;
    surface->texture = GR_Texture_Create(width, height, true);
    if (surface->texture < 0) {
        SetApplicationSize(surface->id, 1, 1);
        Remove(surface);
        return -1;
    }
    surface->width = width;
    surface->height = height;
    SetApplicationSize(surface->id, width, height);
    return surface->id;
}

void GR_Surface_Free(int id, bool force) {
    if (IsApplicationSurface(id) && !force) return;
    VertexBuilder_Flush();
    SurfaceEntry* surface = GR_Surface_Unlink(id);
    if (surface && !GR_Texture_Exists(surface->texture)) Remove(surface); // else it is still a target below
}

bool GR_Surface_Resize(int id, int width, int height) {
    if (GR_Surface_IsOnStack(id)) {
        Error_Raise(
            "Surface in use via surface_set_target(). It can not be resized until it has been removed "
            "from the surface stack.");
        return false;
    }
    VertexBuilder_Flush();
    SurfaceEntry* surface = GR_Surface_Unlink(id);
    if (!surface) return false;
    surface->texture = -1;
    surface->width = 0;
    SetApplicationSize(id, 1, 1);
    return GR_Surface_Create(width, height, id) == id;
}

SurfaceEntry* GR_Surface_Get(int id) { return Surfaces().Find(id); }
bool GR_Surface_Exists(int id) { return GR_Surface_Get(id) != nullptr; }
int Surface_LiveCount() { return Surfaces().Count(); }

std::vector<SurfaceEntry> GR_Surface_List() {
    std::vector<SurfaceEntry> list;
    for (const auto& node : Surfaces())
        list.push_back(*node.value);
    return list;
}

int GR_Surface_GetWidth(int id) {
    if (IsApplicationSurface(id)) return ApplicationSurface.width;
    const SurfaceEntry* surface = GR_Surface_Get(id);
    return surface ? surface->width : -1;
}

int GR_Surface_GetHeight(int id) {
    if (IsApplicationSurface(id)) return ApplicationSurface.height;
    const SurfaceEntry* surface = GR_Surface_Get(id);
    return surface ? surface->height : -1;
}

int GR_Surface_GetTexture(int id) {
    const SurfaceEntry* surface = GR_Surface_Get(id);
    return surface ? surface->texture : -1;
}

// --- targets ----------------------------------------------------------------------------------------------

int GR_Surface_GetTarget() { return currentTargets[0]; }
int GR_Surface_GetTargetExt(int target) {
    return target >= 0 && target < SURFACE_TARGETS ? currentTargets[size_t(target)] : -1;
}
int GR_Surface_StackDepth() { return stackDepth; }

bool GR_Surface_IsOnStack(int id) {
    if (std::ranges::count(currentTargets, id)) return true;
    return std::any_of(stack.begin(), stack.begin() + stackDepth, [id](const SurfaceStackEntry& entry) {
        return std::ranges::count(entry.targets, id) > 0;
    });
}

namespace {

SurfaceStackEntry DescribeTarget() {
    SurfaceStackEntry entry{
        .viewport = CurrentViewport, .cullingDisabled = CullingDisabled, .targets = currentTargets};
    entry.hasCamera = LayersEnabled && Camera_GetActiveView(entry.camera);
    if (!entry.hasCamera) entry.camera.rectangle = CurrentView;
    return entry;
}

bool ChangeFirstTarget(const SurfaceEntry& surface, TextureD3D* texture) {
    if (!GR_D3D_PushRenderTargets()) {
        Error_Raise("surface stack is full - ensure surface_reset_target() is called for each "
                    "surface_set_target().");
        return false;
    }
    stack[size_t(stackDepth - 1)].pushedSet = true;
    GR_D3D_SetRenderTarget(0, texture);
    GR_SetPlainView(surface.width, surface.height, surface.width, surface.height);
    SetCurrentTargets({surface.id, currentTargets[1], currentTargets[2], currentTargets[3]});
    GR_InvalidateCullRect();
    return true;
}

void RestoreView(const SurfaceStackEntry& entry) {
    GR_SetViewport(entry.viewport.x, entry.viewport.y, entry.viewport.width, entry.viewport.height);
    const ViewRectangle& view = entry.camera.rectangle;
    const Matrix* matrices = entry.hasCamera ? &entry.camera.view : nullptr;
    const Matrix* projection = entry.hasCamera ? &entry.camera.projection : nullptr;
    if (!LayersEnabled || !Camera_SetActiveView(view, matrices, projection))
        GR_Set2DView(view.x, view.y, view.width, view.height, view.angle);
    GR_InvalidateCullRect();
}

void RestoreFurtherTargets(const Targets& targets) {
    for (size_t target = 1; target < targets.size(); ++target)
        if (targets[target] != currentTargets[target])
            GR_D3D_SetRenderTarget(int(target),
                                   GR_Texture_GetTexture(GR_Surface_GetTexture(targets[target])));
}

void PopTarget() {
    const SurfaceStackEntry entry = stack[size_t(--stackDepth)];
    bool changes = entry.targets != currentTargets;
    if (entry.pushedSet)
        GR_D3D_PopRenderTargets();
    else
        RestoreFurtherTargets(entry.targets);
    SetCurrentTargets(entry.targets);
    CullingDisabled = entry.cullingDisabled;
    if (InGuiPass && stackDepth == 0) {
        Draw_RestoreGuiView();
        if (changes) GR_InvalidateCullRect();
    } else if (changes) {
        RestoreView(entry);
    }
}

} // namespace

bool GR_Surface_SetTarget(int target, int id) {
    if (target < 0 || target >= SURFACE_TARGETS) return false;
    bool changes = currentTargets[size_t(target)] != id;
    if (changes) {
        if (!GR_HasDevice()) return false;
        VertexBuilder_Flush();
    }
    const SurfaceEntry* surface = GR_Surface_Get(id);
    if (!surface) {
        Error_Raise("Trying to set a surface target that does not exist.");
        return false;
    }
    TextureD3D* texture = GR_Texture_GetTexture(surface->texture);
    if (!texture) return false;
    if (stackDepth >= STACK_SIZE) {
        Error_Raise(
            "Surface stack is full - ensure surface_reset_target() is called for each surface_set_target().");
        return false;
    }
    if (target > 0) {
        if (!changes) return true;
        currentTargets[size_t(target)] = id;
        return GR_D3D_SetRenderTarget(target, texture);
    }
    stack[size_t(stackDepth++)] = DescribeTarget();
    return !changes || ChangeFirstTarget(*surface, texture);
}

bool GR_Surface_ResetTarget() {
    if (stackDepth < 1) {
        Error_Raise("Unbalanced surface stack. you are trying to pop a surface that has not been set.");
        return false;
    }
    if (stack[size_t(stackDepth - 1)].targets != currentTargets && !GR_HasDevice()) return false;
    PopTarget();
    return true;
}

void GR_Surface_FreeAll() {
    while (stackDepth > 0)
        PopTarget();
    ClearTargets();
    VertexBuilder_Flush();
    for (auto& node : Surfaces()) {
        GR_Texture_Free(node.value->texture);
        delete node.value;
    }
    Surfaces().Clear();
    ApplicationSurface.surface = NO_APPLICATION_SURFACE;
}
