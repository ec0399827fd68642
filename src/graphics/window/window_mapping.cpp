// From a point in the window to the room it shows, and back. The frame draw leaves a record of every view
// port it filled; the highest one that contains a point wins.
#include <algorithm>
#include <array>
#include <cmath>

#include "core/directions.h"
#include "core/game_format.h"
#include "core/start_value.h"
#include "graphics/device/device.h"
#include "graphics/upcalls.h"
#include "graphics/view/matrices.h"
#include "graphics/window/window_services.h"
#include "value/conversions.h"

namespace {

std::array<ViewPortRecord, VIEW_PORT_COUNT> ports;
const StartValue PortsAtStart(ports);

bool IsLetterboxed() {
    return GameDisplay.keepAspect && ApplicationSurface.enabledThisFrame && ApplicationSurface.width > 0 &&
           ApplicationSurface.height > 0;
}

// Pixels of the application surface for each pixel of the window, over the scale of the ports.
struct PortFactors {
    float x, y;
};
PortFactors GetPortFactors(const WindowRectangle& picture) {
    auto width = float(std::max(picture.right - picture.left, 1));
    auto height = float(std::max(picture.bottom - picture.top, 1));
    return {float(ApplicationSurface.width) / width / ViewPortScale.x,
            float(ApplicationSurface.height) / height / ViewPortScale.y};
}

bool Contains(float left, float top, float width, float height, float x, float y) {
    return x >= left && x < left + width && y >= top && y < top + height;
}

bool IsCandidate(int view) { return ports[size_t(view)].inUse && Room_ViewShowsRoom(view); }

// Not by where the point lands in the room: that is rounded, and may be the first one of the view beside it.
bool IsUnder(const ViewPortRecord& port, int x, int y) {
    const WindowRectangle picture = AppSurface_GetPosition();
    PortFactors factors = GetPortFactors(picture);
    return Contains(port.portX, port.portY, port.portWidth, port.portHeight,
                    std::trunc(factors.x * (float(x) - float(picture.left))),
                    std::trunc(factors.y * (float(y) - float(picture.top))));
}

} // namespace

// --- the records ------------------------------------------------------------------------------------------

void Window_SetViewPort(uint32_t index, const ViewPortRecord& record) {
    if (index >= VIEW_PORT_COUNT) return;
    ports[index] = record;
    ports[index].inUse = true;
}

void Window_ClearViewPort(uint32_t index) {
    if (index < VIEW_PORT_COUNT) ports[index].inUse = false;
}

// --- into the room ----------------------------------------------------------------------------------------

void Window_ViewMouseToRoom(uint32_t index, int x, int y, int& outX, int& outY) {
    if (index >= VIEW_PORT_COUNT) return;
    const ViewPortRecord& port = ports[index];
    if (!port.inUse || port.portWidth == 0 || port.portHeight == 0) return;
    const WindowRectangle picture = AppSurface_GetPosition();
    PortFactors factors = GetPortFactors(picture);
    int portX =
        Real_ToInt32(std::trunc(factors.x * (float(x) - float(picture.left))) - std::trunc(port.portX));
    int portY =
        Real_ToInt32(std::trunc(factors.y * (float(y) - float(picture.top))) - std::trunc(port.portY));

    if (LayersEnabled) {
        outX = portX;
        outY = portY;
        Matrix inverse;
        if (!Camera_GetInverseViewProjection(port.camera, inverse)) return;
        float across = float(portX) / port.portWidth * 2 - 1, down = float(portY) / port.portHeight * 2 - 1;
        outX = Real_ToInt32(across * inverse[0] + down * inverse[4] + inverse[12] + 0.5f);
        outY = Real_ToInt32(across * inverse[1] + down * inverse[5] + inverse[13] + 0.5f);
        return;
    }
    const ViewRectangle& view = port.view;
    float viewX = float(portX) * view.width / port.portWidth,
          viewY = float(portY) * view.height / port.portHeight;
    if (std::abs(view.angle) < 0.0001f) {
        outX = Real_RoundToInt32(view.x + viewX);
        outY = Real_RoundToInt32(view.y + viewY);
        return;
    }
    float turn = Degrees_ToRadians(-view.angle), cosine = std::cos(turn), sine = std::sin(turn);
    float centreX = view.x + view.width / 2, centreY = view.y + view.height / 2;
    float fromX = viewX - view.width / 2, fromY = viewY - view.height / 2;
    outX = Real_RoundToInt32(cosine * fromX + centreX + sine * fromY);
    outY = Real_RoundToInt32(centreY - sine * fromX + cosine * fromY);
}

int Window_ViewMouseGetX(uint32_t view) {
    int x = Window_MouseGetX(), y = Window_MouseGetY();
    Window_ViewMouseToRoom(view, x, y, x, y);
    return x;
}

int Window_ViewMouseGetY(uint32_t view) {
    int x = Window_MouseGetX(), y = Window_MouseGetY();
    Window_ViewMouseToRoom(view, x, y, x, y);
    return y;
}

void Window_ToRoomViaViews(int x, int y, int& outX, int& outY) {
    const WindowRectangle picture = AppSurface_GetPosition();
    int pictureWidth = std::max(picture.right - picture.left, 1);
    int pictureHeight = std::max(picture.bottom - picture.top, 1);
    int roomWidth = pictureWidth, roomHeight = pictureHeight;
    bool room = Room_GetCurrentSize(roomWidth, roomHeight);
    outX = Real_ToInt32((float(x) - float(picture.left)) * float(roomWidth) / float(pictureWidth));
    outY = Real_ToInt32((float(y) - float(picture.top)) * float(roomHeight) / float(pictureHeight));
    for (int view = VIEW_PORT_COUNT - 1; room && view >= 0; --view) {
        if (!IsCandidate(view)) continue;
        Window_ViewMouseToRoom(uint32_t(view), x, y, outX, outY);
        if (IsUnder(ports[size_t(view)], x, y)) return;
    }
}

int Window_ViewPortAt(int x, int y) {
    int width, height;
    if (!Room_GetCurrentSize(width, height)) return -1;
    for (int view = VIEW_PORT_COUNT - 1; view >= 0; --view)
        if (IsCandidate(view) && IsUnder(ports[size_t(view)], x, y)) return view;
    return -1;
}

namespace {

// The mouse of an input device, through the view under it.
HostPoint RoomMouse(int device) {
    HostPoint mouse;
    if (device < 0 || device > 9) return mouse;
    Input_GetMousePosition(device, mouse.x, mouse.y);
    int width, height;
    if (Room_GetCurrentSize(width, height)) Window_ToRoomViaViews(mouse.x, mouse.y, mouse.x, mouse.y);
    return mouse;
}

} // namespace

int Window_ViewsMouseGetX(int device) { return RoomMouse(device).x; }
int Window_ViewsMouseGetY(int device) { return RoomMouse(device).y; }

// --- out of the room --------------------------------------------------------------------------------------

void Window_RoomToViewPort(uint32_t index, float x, float y, int& outX, int& outY) {
    outX = Real_RoundToInt32(x);
    outY = Real_RoundToInt32(y);
    if (index >= VIEW_PORT_COUNT) return;
    const ViewPortRecord& port = ports[index];
    const ViewRectangle& view = port.view;
    if (!port.inUse || view.width == 0 || view.height == 0) return;
    if (LayersEnabled) {
        Matrix m;
        if (!Camera_GetViewProjection(port.camera, m)) return;
        float w = m[3] * x + m[7] * y + m[15];
        outX = Real_ToInt32(((m[0] * x + m[4] * y + m[12]) / w * 0.5f + 0.5f) * port.portWidth + port.portX);
        outY = Real_ToInt32(((m[1] * x + m[5] * y + m[13]) / w * 0.5f + 0.5f) * port.portHeight + port.portY);
        return;
    }
    float acrossX = (x - view.x) * port.portWidth / view.width,
          acrossY = (y - view.y) * port.portHeight / view.height;
    if (std::abs(view.angle) < 0.01f) {
        outX = Real_RoundToInt32(port.portX + acrossX);
        outY = Real_RoundToInt32(port.portY + acrossY);
        return;
    }
    float turn = Degrees_ToRadians(view.angle), cosine = std::cos(turn), sine = std::sin(turn);
    float fromX = acrossX - port.portWidth / 2, fromY = acrossY - port.portHeight / 2;
    outX = Real_RoundToInt32(cosine * fromX + port.portX + port.portWidth / 2 + sine * fromY);
    outY = Real_RoundToInt32(port.portY + port.portHeight / 2 - sine * fromX + cosine * fromY);
}

// --- the picture in the window ----------------------------------------------------------------------------

// In whole numbers: a side of 799.99 would lose a pixel.
WindowRectangle AppSurface_GetPosition() {
    const auto [width, height] = GameDisplay.windowSize;
    if (!IsLetterboxed()) return {0, 0, width, height};
    const int64_t across = ApplicationSurface.width, down = ApplicationSurface.height;
    const int64_t rest = height * across - width * down; // of the height times `across`, or missing there
    if (rest > 0) {
        const int top = int(rest / (2 * across));
        return {0, top, width, top + int(width * down / across)};
    }
    const int left = int(-rest / (2 * down));
    return {left, 0, left + int(height * across / down), height};
}
