// Rooms of a little game, without a frame loop: the test enters them, answers events with routines of its own
// (object_world.h) and draws frames.
#pragma once

#include <optional>

#include "core/game_format.h"
#include "graphics/textures/texture_groups.h"
#include "graphics/textures/texture_pages.h"
#include "graphics/textures/textures.h"
#include "object/object_world.h"
#include "room/cameras/cameras.h"
#include "room/layers/layer_scripts.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "script/game_code.h"
#include "sprite/backgrounds.h"
#include "sprite/sprites.h"
#include "support/packed_game.h"

class RoomWorld : public ObjectWorld {
  protected:
    ~RoomWorld() override {
        CarriedInstances.clear();
        Room_Free();
        Sprite_FreeAll();
        Background_Free();
        LayersEnabled = false;
    }

    void Load(const packer::GameBuilder& game) {
        data.emplace(game);
        LayersEnabled = game.layers;
        GameCode.bytecodeVersion = 17;
        TexturePages_Init();
        Object_Init();
        Room_Init();
        Cameras.ResetScripts();
        if (LayersEnabled) Camera_CreateDefault();
        const std::pair<const char*, bool (*)(ByteReader, const ByteReader&)> readers[] = {
            {"TPAG", TexturePages_LoadEntries}, {"TXTR", Texture_Load}, {"SPRT", Sprite_Load},
            {"BGND", Background_Load},          {"OBJT", Object_Load},  {"ROOM", Room_Load}};
        for (const auto& [chunk, read] : readers)
            ASSERT_TRUE(read(data->Chunk(chunk), data->File())) << chunk;
        LastInstanceID = FIRST_INSTANCE_ID + 10;
    }

    // As the runner does, but without any event.
    static CRoom& Enter(int32_t index) {
        LiveRoomSlots.resize(Room_Count());
        LiveRoomSlots[index] = std::make_unique<CRoom>();
        CRoom& live = *LiveRoomSlots[index];
        Room_SetCurrent(&live);
        CurrentRoomIndex = index;
        live.CopyFrom(*Room_Get(index), true);
        if (LayersEnabled) Cameras.EnsureStructObject();
        Layer_StartRoom(live);
        return live;
    }
    static void EndStage() {
        CRoom& live = *Room_Current();
        live.ApplyActivation();
        ActivationChangeList.Clear();
        for (CInstance* instance : DepthChangeList) {
            DepthChangeList.Remove(instance);
            if (LayersEnabled) Layer_UpdateInstanceDepth(live, *instance);
        }
        live.RemoveDeadInstances(false);
    }

    // The layers in their order, each with what is on it: "Balls:-100[i1 i2 tile]", "@30[i3]" for managed
    // ones.
    static std::string Describe(const CRoom& room) {
        static constexpr const char* KINDS[] = {"",        "background", "i",    "old-tiles", "sprite",
                                                "tilemap", "particles",  "tile", "sequence"};
        std::string text;
        for (const RoomLayer* layer : room.layers) {
            text += (text.empty() ? "" : " ") + (layer->managed ? "@" : layer->name + ":") +
                    std::to_string(layer->depth) + "[";
            for (LayerElement* element : layer->elements) {
                if (text.back() != '[') text += " ";
                text += KINDS[element->type];
                if (const auto* holder = Element_As<LayerInstanceElement>(element))
                    text += std::to_string(holder->instanceID - FIRST_INSTANCE_ID);
            }
            text += "]";
        }
        return text;
    }

    std::optional<PackedGame> data;
};
