// What the files about layers share and nobody else needs: how layers join a room's tables and leave them.
#pragma once

#include "room/layers/layers.h"

class RecordFile;

int32_t Layer_TakeElementID();

void Layer_Link(CRoom& room, std::unique_ptr<RoomLayer> layer); // after all layers of the same depth
void Layer_Drop(CRoom& room, RoomLayer& layer);                 // an empty one
RoomLayer* Layer_GetManaged(CRoom& room, int32_t depth);        // made when there is none
RoomLayer* Layer_FindManaged(const CRoom& room, int32_t depth); // the first one; null when there is none
void Layer_MoveToDepth(CRoom& room, RoomLayer& layer, int32_t depth);

// For an element that is in no row.
// Sleepers come to stand at the end all the same.
void Layer_PutInFront(CRoom& room, RoomLayer& layer, LayerInstanceElement& element);
void Layer_PutLast(RoomLayer& layer, LayerElement& element);

constexpr int64_t MOST_TILEMAP_CELLS = 1 << 28;
// A tilemap of a size below 1, or with more cells than that, has none.
inline size_t Tilemap_CountCells(int32_t width, int32_t height) {
    const int64_t count = int64_t(width) * height;
    return width < 1 || height < 1 || count > MOST_TILEMAP_CELLS ? 0 : static_cast<size_t>(count);
}

// Fill a template from the data file.
void Layer_LoadRoomLayers(CRoom& room, uint32_t listOffset, RecordFile& file);
void Layer_CreateSequenceLayer(CRoom& room, uint32_t listOffset, RecordFile& file);
