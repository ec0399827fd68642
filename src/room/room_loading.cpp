// The chunk of the data file that holds the rooms.
#include "core/game_format.h"
#include "room/cameras/cameras.h"
#include "room/layers/layer_links.h"
#include "room/record_file.h"
#include "room/rooms.h"
#include "script/code.h"
#include "script/game_code.h"
#include "script/link_record.h"
#include "sprite/backgrounds.h"
#include "value/conversions.h"

namespace {

constexpr int FIRST_VERSION_WITH_PHYSICS = 6;
// Positions in a room's record.
enum { PHYSICS = 56, LAYERS = 88 };
constexpr int WITH_LAYERS = 2, WITH_SEQUENCES = 3; // versions of the record
enum RoomFlags { VIEWS_ENABLED = 1, CLEARS_VIEWS = 2, KEEPS_DISPLAY = 4 };

float ReadWhole(ByteReader& record) { return static_cast<float>(record.ReadInt32()); }

void ReadPhysics(CRoom& room, ByteReader record) {
    constexpr size_t UNUSED = 16;
    if (!record.ReadBool32()) return;
    record.Skip(UNUSED);
    RoomPhysics& physics = room.physics.emplace();
    physics.gravityX = Real_ToInt32(record.ReadFloat());
    physics.gravityY = Real_ToInt32(record.ReadFloat());
    physics.pixelsToMetres = record.ReadFloat();
}

void StretchOverRoom(RoomBackground& background, const CRoom& room) {
    const CBackground* picture = Background_Get(background.background_index);
    if (!picture) return;
    if (picture->GetWidth() > 0)
        background.background_xscale = float(room.room_width) / float(picture->GetWidth());
    if (picture->GetHeight() > 0)
        background.background_yscale = float(room.room_height) / float(picture->GetHeight());
}

void ReadBackground(RoomBackground& background, const CRoom& room, ByteReader record) {
    background.background_visible = record.ReadBool32();
    background.background_foreground = record.ReadBool32();
    background.background_index = record.ReadInt32();
    background.background_x = ReadWhole(record);
    background.background_y = ReadWhole(record);
    background.background_htiled = record.ReadBool32();
    background.background_vtiled = record.ReadBool32();
    background.background_hspeed = ReadWhole(record);
    background.background_vspeed = ReadWhole(record);
    if (record.ReadBool32()) StretchOverRoom(background, room);
}

void ReadView(RoomView& view, ByteReader record) {
    view.view_visible = record.ReadBool32();
    for (float* number : {&view.view_xview, &view.view_yview, &view.view_wview, &view.view_hview})
        *number = ReadWhole(record);
    for (int32_t* number :
         {&view.view_xport, &view.view_yport, &view.view_wport, &view.view_hport, &view.view_hborder,
          &view.view_vborder, &view.view_hspeed, &view.view_vspeed, &view.view_object})
        *number = record.ReadInt32();
    if (LayersEnabled) view.view_camera = Cameras.CreateFromView(view).id;
}

RoomInstanceRecord ReadInstance(ByteReader record) {
    RoomInstanceRecord instance;
    instance.x = record.ReadInt32();
    instance.y = record.ReadInt32();
    instance.object = record.ReadInt32();
    instance.id = record.ReadInt32();
    instance.creationCode = Code_AddCode(record.ReadInt32());
    instance.image_xscale = record.ReadFloat();
    instance.image_yscale = record.ReadFloat();
    instance.image_speed = record.ReadFloat();
    instance.image_index = record.ReadInt32();
    Record_ReadColour(record, instance.image_blend, instance.image_alpha);
    instance.image_angle = record.ReadFloat();
    instance.preCreationCode = Code_AddCode(record.ReadInt32());
    return instance;
}

RoomTile ReadTile(ByteReader record) {
    RoomTile tile;
    tile.x = ReadWhole(record);
    tile.y = ReadWhole(record);
    for (int32_t* number : {&tile.background, &tile.left, &tile.top, &tile.width, &tile.height})
        *number = record.ReadInt32();
    tile.depth = ReadWhole(record);
    tile.id = record.ReadInt32();
    tile.xscale = record.ReadFloat();
    tile.yscale = record.ReadFloat();
    Record_ReadColour(record, tile.blend, tile.alpha);
    return tile;
}

void ReadLists(CRoom& room, ByteReader& record, RecordFile& file) {
    file.ForEach(
        record.ReadUInt32(),
        [&](ByteReader entry, int32_t place) { ReadBackground(room.backgrounds[place], room, entry); },
        ROOM_BACKGROUNDS);
    file.ForEach(
        record.ReadUInt32(), [&](ByteReader entry, int32_t place) { ReadView(room.views[place], entry); },
        ROOM_VIEWS);
    file.ForEach(record.ReadUInt32(),
                 [&](ByteReader entry, int32_t) { room.placedInstances.push_back(ReadInstance(entry)); });
    file.ForEach(record.ReadUInt32(),
                 [&](ByteReader entry, int32_t) { room.tiles.push_back(ReadTile(entry)); });
}

std::unique_ptr<CRoom> ReadRoom(ByteReader record, RecordFile& file) {
    const size_t start = record.Position();
    auto room = std::make_unique<CRoom>();
    room->name = file.Text(record.ReadUInt32());
    room->room_caption = file.Text(record.ReadUInt32());
    room->room_width = record.ReadInt32();
    room->room_height = record.ReadInt32();
    room->room_speed = record.ReadInt32();
    room->persistent = record.ReadBool32();
    room->background_colour = record.ReadUInt32();
    room->background_showcolour = record.ReadBool32();
    const int32_t code = record.ReadInt32();
    if (code != -1 && (Game_IsCompiled() || GameCode.hasBytecode))
        room->creationCode = std::make_shared<CCode>(code);
    const uint16_t flags = record.ReadUInt16();
    room->view_enabled = flags & VIEWS_ENABLED;
    room->clearsViews = flags & CLEARS_VIEWS;
    room->clearsDisplay = !(flags & KEEPS_DISPLAY);
    const int16_t version = record.ReadInt16();
    ReadLists(*room, record, file);
    if (GameCode.bytecodeVersion >= FIRST_VERSION_WITH_PHYSICS)
        ReadPhysics(*room, file.At(static_cast<uint32_t>(start + PHYSICS)));
    if (version < WITH_LAYERS) return room;
    record.Seek(start + LAYERS);
    Layer_LoadRoomLayers(*room, record.ReadUInt32(), file);
    if (version >= WITH_SEQUENCES) Layer_CreateSequenceLayer(*room, record.ReadUInt32(), file);
    return room;
}

} // namespace

bool Room_Load(ByteReader chunk, const ByteReader& file) {
    RecordFile records(file);
    RoomTemplates.clear();
    RoomTemplates.resize(chunk.ReadCount(sizeof(uint32_t)));
    for (std::unique_ptr<CRoom>& room : RoomTemplates)
        if (const uint32_t offset = chunk.ReadUInt32()) room = ReadRoom(records.At(offset), records);
    Cameras.KeepLoadedCameras();
    return true;
}
