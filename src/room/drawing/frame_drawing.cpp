#include "room/drawing/frame_drawing.h"

#include <algorithm>
#include <utility>

#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "graphics/colours.h"
#include "graphics/device/device.h"
#include "graphics/device/device_state.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/upcalls.h"
#include "graphics/window/window_services.h"
#include "object/events.h"
#include "object/variables/game_state.h"
#include "room/cameras/cameras.h"
#include "room/drawing/room_drawing.h"
#include "room/live_room.h"
#include "script/errors.h"
#include "sprite/sprite_drawing.h"
#include "value/conversions.h"

namespace {

uint32_t WindowColour() { return Colour_PackAlpha(Window_GetColour(), 0xFF); }

CullRectangle WholeWindow() {
    return {0, 0, float(GameDisplay.windowSize.width), float(GameDisplay.windowSize.height)};
}

// --- the application surface -------------------------------------------------------------------------------

void CreateApplicationSurface() {
    ApplicationSurfaceState& state = ApplicationSurface;
    if (state.width < 1 || state.height < 1) {
        state.width = GameDisplay.gameSize.width;
        state.height = GameDisplay.gameSize.height;
    }
    const HostSize size{state.width, state.height};
    state.surface = GR_Surface_Create(size.width, size.height);
    GameDisplay.gameSize = size;
}

// Answers whether the room is drawn into it in this frame.
bool PrepareApplicationSurface() {
    ApplicationSurfaceState& state = ApplicationSurface;
    if (!state.enabled) {
        GR_Surface_Free(state.surface, true);
        state.surface = NO_APPLICATION_SURFACE;
        state.width = GameDisplay.windowSize.width;
        state.height = GameDisplay.windowSize.height;
        return state.enabledThisFrame = false;
    }
    if (!state.enabledThisFrame) {
        state.width = state.restoreWidth;
        state.height = state.restoreHeight;
    }
    if (!GR_Surface_Exists(state.surface)) CreateApplicationSurface();
    if (std::exchange(state.resizePending, false))
        GR_Surface_Resize(state.surface, state.pendingWidth, state.pendingHeight);
    return state.enabledThisFrame = GR_Surface_Exists(state.surface);
}

// --- views that follow -------------------------------------------------------------------------------------

void FollowTarget(const CRoom& room, RoomView& view) {
    const CInstance* target = View_FindTarget(view.view_object);
    if (!target) return;
    view.view_xview = View_Follow({view.view_xview, view.view_wview, float(view.view_hborder),
                                   float(view.view_hspeed), float(room.room_width)},
                                  target->x);
    view.view_yview = View_Follow({view.view_yview, view.view_hview, float(view.view_vborder),
                                   float(view.view_vspeed), float(room.room_height)},
                                  target->y);
}

void FollowTargets(CRoom& room) {
    for (int number = 0; number < ROOM_VIEWS; ++number) {
        RoomView& view = room.views[number];
        if (!view.view_visible) continue;
        if (LayersEnabled) {
            CurrentViewNumber = number;
            Cameras.Update(view.view_camera);
            CurrentViewNumber = 0;
        } else {
            FollowTarget(room, view);
        }
    }
}

// --- ports -------------------------------------------------------------------------------------------------

int64_t PortRight(const RoomView& view) { return int64_t(view.view_xport) + view.view_wport; }
int64_t PortBottom(const RoomView& view) { return int64_t(view.view_yport) + view.view_hport; }

void SetPortScale(int64_t width, int64_t height) {
    ViewPortScale.x = width > 0 ? float(ApplicationSurface.width) / float(width) : 1;
    ViewPortScale.y = height > 0 ? float(ApplicationSurface.height) / float(height) : 1;
}

// The ports of all views together fill the application surface, whatever its size.
void RecordPorts(const CRoom& room) {
    int64_t left = 999999, top = 999999, right = -999999, bottom = -999999;
    for (int number = 0; number < ROOM_VIEWS; ++number) {
        const RoomView& view = room.views[number];
        Window_ClearViewPort(number);
        if (!view.view_visible) continue;
        ViewPortRecord record{.portX = float(view.view_xport),
                              .portY = float(view.view_yport),
                              .portWidth = float(view.view_wport),
                              .portHeight = float(view.view_hport)};
        record.view = {view.view_xview, view.view_yview, view.view_wview, view.view_hview, view.view_angle};
        record.surface = view.view_surface_id;
        record.camera = view.view_camera;
        Window_SetViewPort(number, record);
        left = std::min<int64_t>(left, view.view_xport);
        top = std::min<int64_t>(top, view.view_yport);
        right = std::max(right, PortRight(view));
        bottom = std::max(bottom, PortBottom(view));
    }
    SetPortScale(right - left, bottom - top);
}

// --- the room through its views ----------------------------------------------------------------------------

void SetPort(const RoomView& view) {
    const auto scaled = [](int32_t position, float scale) { return Real_ToInt32(float(position) * scale); };
    GR_SetViewport(scaled(view.view_xport, ViewPortScale.x), scaled(view.view_yport, ViewPortScale.y),
                   scaled(view.view_wport, ViewPortScale.x), scaled(view.view_hport, ViewPortScale.y));
}

void LookThroughCamera(int32_t id) {
    Cameras.SetActiveCamera(id);
    Cameras.RunBeginScript(id);
    Cameras.SetActiveCamera(id); // its script may have drawn elsewhere, or destroyed it
    if (CCamera* camera = Cameras.GetActiveCamera()) camera->Apply();
}

void DrawView(const RoomView& view) {
    const int surface = view.view_surface_id;
    const bool hasSurface = GR_Surface_Exists(surface) && GR_Surface_SetTarget(0, surface);
    if (hasSurface)
        GR_SetViewport(0, 0, GR_Surface_GetWidth(surface), GR_Surface_GetHeight(surface));
    else
        SetPort(view);
    if (LayersEnabled)
        LookThroughCamera(view.view_camera);
    else
        GR_Set2DView(view.view_xview, view.view_yview, view.view_wview, view.view_hview, view.view_angle);
    DrawTheRoom(CullRectangle(ViewCull));
    if (LayersEnabled) {
        Cameras.SetActiveCamera(view.view_camera);
        Cameras.RunEndScript(view.view_camera);
        Cameras.SetActiveCamera(-1);
    }
    if (hasSurface) GR_Surface_ResetTarget();
}

void DrawViews(const CRoom& room) {
    if (room.clearsViews) GR_Draw_Clear(WindowColour());
    for (int number = 0; number < ROOM_VIEWS; ++number) {
        CurrentViewNumber = number;
        if (room.views[number].view_visible) DrawView(RoomView(room.views[number]));
    }
    VertexBuilder_Flush();
}

void DrawWholeRoom(const CRoom& room) {
    CurrentViewNumber = 0;
    VertexBuilder_Flush();
    SetPortScale(room.room_width, room.room_height);
    GR_SetPlainView(ApplicationSurface.width, ApplicationSurface.height, room.room_width, room.room_height);
    DrawTheRoom(CullRectangle(ViewCull));
}

void DrawRoomThroughViews(CRoom& room) {
    if (room.view_enabled) {
        FollowTargets(room);
        RecordPorts(room);
    } else {
        for (int number = 0; number < ROOM_VIEWS; ++number)
            Window_ClearViewPort(number);
    }
    if (room.layers.IsEmpty()) room.SortTiles();
    room.view_enabled ? DrawViews(room) : DrawWholeRoom(room);
}

// --- what lies over it -------------------------------------------------------------------------------------

// False, after a runtime error, when game code has left a surface as the target.
bool IsSurfaceStackBalanced() {
    if (GR_Surface_StackDepth() == 0) return true;
    while (GR_Surface_StackDepth() > 0 && GR_Surface_ResetTarget()) {
    }
    Error_Raise("Unbalanced surface stack. You MUST use surface_reset_target() for each set.");
    return false;
}

void DrawGui() {
    InGuiPass = true;
    Draw_RestoreGuiView();
    for (int32_t event : {DRAW_GUI_BEGIN, DRAW_GUI, DRAW_GUI_END})
        Layer_PerformDrawEvent(CullRectangle(ViewCull), EVENT_DRAW, event);
    InGuiPass = false;
}

void DrawCursor() {
    const CSprite* sprite = Sprite_Get(Game.cursorSprite);
    if (!sprite) return;
    Matrix view = IDENTITY_MATRIX;
    view[12] = -float(GameDisplay.windowSize.width) / 2;
    view[13] = -float(GameDisplay.windowSize.height) / 2;
    view[14] = 16000;
    GR_SetMatrix(MATRIX_VIEW, view);
    const bool before = std::exchange(CullingDisabled, true);
    SpriteDraw(sprite, float(Game.drawCount), float(Window_MouseGetX()), float(Window_MouseGetY()), 1, 1, 0,
               0xFFFFFF, 1);
    CullingDisabled = before;
}

} // namespace

void DrawRoom() {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_DRAW_ROOM);
    CRoom* room = Room_Current();
    if (!room) return;
    const bool intoSurface = PrepareApplicationSurface();
    const auto [width, height] = GameDisplay.windowSize;
    GR_SetPlainView(width, height, width, height);
    ViewPortScale = {};

    const bool cleared = Layer_PerformPreDrawEvent(WholeWindow(), EVENT_DRAW, DRAW_PRE, room->clearsDisplay);
    const bool mustClear = room->clearsDisplay && !cleared;
    if (intoSurface)
        GR_Surface_SetTarget(0, ApplicationSurface.surface);
    else if (mustClear)
        GR_Draw_Clear(WindowColour());
    DrawRoomThroughViews(*room);
    if (intoSurface) GR_Surface_ResetTarget();

    GR_SetViewport(0, 0, width, height);
    GR_Set2DView(0, 0, float(width), float(height), 0);
    const PortScale portScale = std::exchange(ViewPortScale, {});
    if (intoSurface && mustClear) GR_Draw_Clear(WindowColour());
    Layer_PerformDrawEvent(WholeWindow(), EVENT_DRAW, DRAW_POST);
    ViewPortScale = portScale;
    if (!IsSurfaceStackBalanced()) return;

    if (LayersEnabled) GR_SetDepth(0);
    if (intoSurface && ApplicationSurface.drawEnabled)
        GR_BlitApplicationSurface(ApplicationSurface.surface, AppSurface_GetPosition(), true);
    DrawGui();
    DrawCursor();
    CurrentViewNumber = 0; // until now game code finds the last one
}

// --- the picture in the window -----------------------------------------------------------------------------

void GR_BlitApplicationSurface(int surface, const WindowRectangle& place, bool resetStates) {
    VertexBuilder_Flush();
    if (GR_Surface_GetTexture(surface) < 0) return;
    const int width = place.right - place.left, height = place.bottom - place.top;
    const bool keepsSize = width == GR_Surface_GetWidth(surface) && height == GR_Surface_GetHeight(surface);
    if (resetStates && keepsSize && GR_Surface_CopyToView(surface, place.left, place.top)) return;
    if (resetStates)
        for (RenderState state :
             {RS_CULL_MODE, RS_DEPTH_TEST, RS_LIGHTING, RS_FOG, RS_BLEND, RS_ALPHA_TEST, RS_STENCIL_TEST})
            RenderState_Apply(state, 0);
    GR_Surface_DrawStretched(surface, float(place.left), float(place.top), float(width), float(height),
                             0xFFFFFF, 1);
    VertexBuilder_Flush();
    if (resetStates) RenderStates.ApplyAll();
}

void GR_SizeWindowForRoom() {
    const CRoom* room = Room_Current();
    if (!room) return;
    int64_t width = room->room_width, height = room->room_height;
    if (room->view_enabled) {
        width = height = 8;
        for (const RoomView& view : room->views) {
            if (!view.view_visible) continue;
            width = std::max(width, PortRight(view));
            height = std::max(height, PortBottom(view));
        }
    }
    const HostSize most = GameDisplay.backBufferSize;
    const HostSize size{int(std::min<int64_t>(width, most.width)),
                        int(std::min<int64_t>(height, most.height))};
    if (size != GameDisplay.gameSize) GR_SetRenderSize(size.width, size.height);
}

bool Room_ViewShowsRoom(int view) {
    const CRoom* room = Room_Current();
    return room && view >= 0 && view < ROOM_VIEWS && room->views[view].view_visible &&
           !GR_Surface_Exists(room->views[view].view_surface_id);
}
