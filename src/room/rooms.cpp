#include "room/rooms.h"

#include <algorithm>
#include <cstring>

#include "graphics/view/view.h"
#include "object/objects.h"
#include "room/cameras/cameras.h"
#include "room/cameras/gui_transform.h"
#include "room/layers/layer_scripts.h"
#include "room/layers/layers.h"
#include "room/layers/tilemaps.h"
#include "room/live_room.h"
#include "value/conversions.h"

std::vector<std::unique_ptr<CRoom>> RoomTemplates;
int32_t LastTileID = 0;

// --- the table ---------------------------------------------------------------------------------------------

void Room_Init() {
    RoomTemplates.clear();
    Room_LoadOrder({});
}

void Room_Free() {
    Room_SetCurrent(nullptr);
    LiveRoomSlots.clear();
    RoomTemplates.clear();
    Room_LoadOrder({});
    Cameras.ResetScripts();
    Layer_EndScriptInstance();
}

int32_t Room_Count() { return static_cast<int32_t>(RoomTemplates.size()); }
int32_t Room_CountValid() {
    return static_cast<int32_t>(
        std::ranges::count_if(RoomTemplates, [](const auto& room) { return room != nullptr; }));
}

CRoom* Room_Get(int32_t index) {
    return index >= 0 && index < Room_Count() ? RoomTemplates[index].get() : nullptr;
}
bool Room_Exists(int32_t index) { return Room_Get(index); }

const char* Room_Name(int32_t index) {
    const CRoom* room = Room_Get(index);
    return room ? room->name.c_str() : "<undefined>";
}

int32_t Room_Find(const char* name) {
    for (int32_t index = 0; index < Room_Count(); ++index)
        if (RoomTemplates[index] && RoomTemplates[index]->name == name) return index;
    return -1;
}

// --- the order in which they are played --------------------------------------------------------------------

namespace {

std::vector<int32_t> RoomOrder;

} // namespace

void Room_LoadOrder(std::vector<int32_t> order) { RoomOrder = std::move(order); }

int32_t Room_First() { return RoomOrder.empty() ? -1 : RoomOrder.front(); }
int32_t Room_Last() { return RoomOrder.empty() ? -1 : RoomOrder.back(); }

// A room that stands in the order twice is looked for from the end here, and from the start below.
int32_t Room_Next(int32_t index) {
    for (size_t place = RoomOrder.size(); place-- > 1;)
        if (RoomOrder[place - 1] == index) return RoomOrder[place];
    return -1;
}
int32_t Room_Previous(int32_t index) {
    for (size_t place = 1; place < RoomOrder.size(); ++place)
        if (RoomOrder[place] == index) return RoomOrder[place - 1];
    return -1;
}

// --- templates that game code makes ------------------------------------------------------------------------

namespace {

int32_t Append(std::unique_ptr<CRoom> room) {
    const int32_t index = Room_Count();
    room->name = "__newroom" + std::to_string(index);
    RoomTemplates.push_back(std::move(room));
    return index;
}

std::unique_ptr<CRoom> CopyTemplate(const CRoom& source) {
    auto room = std::make_unique<CRoom>();
    room->CopyFrom(source, false);
    // Its cameras must outlive the room that is being played.
    for (const RoomView& view : room->views)
        if (CCamera* camera = Cameras.GetCamera(view.view_camera)) camera->madeForRoom = false;
    return room;
}

} // namespace

int32_t Room_Add() { return Append(std::make_unique<CRoom>()); }

int32_t Room_Duplicate(int32_t index) {
    const CRoom* source = Room_Get(index);
    return source ? Append(CopyTemplate(*source)) : -1;
}

bool Room_Assign(int32_t destination, int32_t source) {
    if (!Room_Exists(destination) || !Room_Exists(source)) return false;
    std::unique_ptr<CRoom> copy = CopyTemplate(*RoomTemplates[source]);
    copy->name = RoomTemplates[destination]->name;
    RoomTemplates[destination] = std::move(copy);
    return true;
}

int32_t CRoom::AddInstanceRecord(float x, float y, int32_t object) {
    RoomInstanceRecord record;
    record.x = Real_ToInt32(x);
    record.y = Real_ToInt32(y);
    record.object = object;
    record.id = ++LastInstanceID;
    placedInstances.push_back(record);
    return record.id;
}
