#include "room/drawing/room_drawing.h"

#include <algorithm>
#include <cmath>

#include "core/profiler_marks.h"
#include "graphics/colours.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/view/matrices.h"
#include "graphics/window/window_services.h"
#include "object/events.h"
#include "room/drawing/instance_drawing.h"
#include "room/effects/layer_effects.h"
#include "room/layers/layer_scripts.h"
#include "room/layers/layers.h"
#include "room/layers/tilemaps.h"
#include "room/live_room.h"
#include "room/upcalls.h"
#include "script/reports/running_part.h"
#include "sprite/sprite_drawing.h"
#include "value/conversions.h"

namespace {

void SetCullRectangle(const CullRectangle& area) {
    ViewCull = area;
    GR_InvalidateCullRect();
}

void SetLayerDepth(const RoomLayer& layer) {
    GR_SetDepth(LayerForcedDepth.on ? LayerForcedDepth.depth : static_cast<float>(layer.depth));
}

// --- what surrounds the elements of a layer ----------------------------------------------------------------

// Game code runs here that may destroy the layer. What was begun is ended all the same.
class LayerPass {
  public:
    LayerPass(const RoomLayer& layer, int32_t type, int32_t subtype)
        : layerID(layer.id), type(type), subtype(subtype), effect(Layer_GetEffectHost(layer)),
          hasShader(layer.shader != -1) {}

    // Answers the layer, or null when it is gone.
    RoomLayer* Begin() {
        Layer_CallEffectMethod(effect, layerID, "layer_begin", type, subtype);
        if (const RoomLayer* layer = Find(); layer && hasShader) Shader_Set(layer->shader);
        if (const RoomLayer* layer = Find())
            Layer_RunScript(layerID, layer->beginScript.Get(), type, subtype);
        return Find();
    }
    void End() {
        if (const RoomLayer* layer = Find()) Layer_RunScript(layerID, layer->endScript.Get(), type, subtype);
        if (hasShader) Shader_Reset();
        Layer_CallEffectMethod(effect, layerID, "layer_end", type, subtype);
    }

  private:
    RoomLayer* Find() const { return Layer_FindByID(Room_Current(), layerID); }

    const int32_t layerID, type, subtype;
    WZObjectBase* const effect;
    const bool hasShader;
};

// --- elements ----------------------------------------------------------------------------------------------

// A sprite that is drawn in nine slices cannot be cut or tiled, which ends the game. No event is running that
// the report could name, so it names the sprite and its layer.
template<class Draw>
void DrawPieces(const char* use, const RoomLayer& layer, const CSprite& sprite, const Draw& draw) {
    if (!sprite.DrawsNineSlices()) return draw();
    const std::string place = layer.name.empty() ? "depth " + std::to_string(layer.depth) : layer.name;
    const std::string part = use + std::string(" ") + sprite.name + " on the layer " + place;
    const RunningPart running(part.c_str());
    draw();
}

// A tile element, or one of a list of older tiles, which call their sprite a background.
template<class Tile> void DrawTile(const RoomLayer& layer, const Tile& tile, int32_t spriteIndex) {
    const float x = layer.x + tile.x, y = layer.y + tile.y;
    if (!tile.visible || !Tile_IsInView(tile, x, y)) return;
    const CSprite* sprite = Sprite_Get(spriteIndex);
    if (!sprite) return;
    DrawPieces("the tile", layer, *sprite, [&] {
        sprite->DrawPart(0, float(tile.left), float(tile.top), float(tile.width), float(tile.height), x, y,
                         tile.xscale, tile.yscale, tile.blend, tile.alpha);
    });
}

// Over all that is drawn into, wherever the camera looks.
void FillTarget(uint32_t colour) {
    const Matrix world = GR_GetMatrix(MATRIX_WORLD), view = GR_GetMatrix(MATRIX_VIEW),
                 projection = GR_GetMatrix(MATRIX_PROJECTION);
    const int cullMode = RenderStates.GetRenderState(RS_CULL_MODE);
    GR_SetMatrices(&IDENTITY_MATRIX, &IDENTITY_MATRIX, &IDENTITY_MATRIX);
    RenderStates.SetRenderState(RS_CULL_MODE, 0);
    // The game's own shaders expect a texture.
    auto* corner = static_cast<TexturedVertex*>(
        VertexBuilder_Alloc(TRIANGLE_STRIP, GR_GetDefaultTexture(), FORMAT_TEXTURED, 4));
    for (float x : {0.0f, 1.0f})
        for (float y : {0.0f, 1.0f})
            *corner++ = {x, y, colour, x * 2 - 1, y * 2 - 1, 1};
    VertexBuilder_Flush();
    RenderStates.SetRenderState(RS_CULL_MODE, cullMode);
    GR_SetMatrices(&world, &view, &projection);
}

void DrawBackground(const RoomLayer& layer, const LayerBackgroundElement& background) {
    if (!background.visible) return;
    CSprite* sprite = Sprite_Get(background.sprite_index);
    if (!sprite) return FillTarget(Colour_PackAlpha(background.blend, Colour_AlphaToByte(background.alpha)));
    float scaleX = background.xscale, scaleY = background.yscale;
    if (const CRoom* room = Room_Current(); room && background.stretch) {
        scaleX = float(room->room_width) / float(std::max(sprite->width, 1));
        scaleY = float(room->room_height) / float(std::max(sprite->height, 1));
    }
    // The copies of a vector sprite have to end somewhere.
    CullRectangle area = GR_FindVisibleArea();
    if (std::isinf(area.right)) area = ViewCull;
    // Its upper left corner counts here.
    const int32_t originX = std::exchange(sprite->xOrigin, 0), originY = std::exchange(sprite->yOrigin, 0);
    DrawPieces("the background", layer, *sprite, [&] {
        sprite->DrawTiled(Real_ToInt32(background.image_index), layer.x, layer.y, scaleX, scaleY,
                          background.htiled, background.vtiled, area.left, area.top, area.right - area.left,
                          area.bottom - area.top, background.blend, background.alpha);
    });
    sprite->xOrigin = originX;
    sprite->yOrigin = originY;
}

void DrawSprite(const RoomLayer& layer, const LayerSpriteElement& shown) {
    if (const CSprite* sprite = Sprite_Get(shown.sprite_index))
        SpriteDraw(sprite, shown.image_index, layer.x + shown.x, layer.y + shown.y, shown.xscale,
                   shown.yscale, shown.angle, shown.blend, shown.alpha);
}

void DrawElement(const RoomLayer& layer, LayerElement* element) {
    if (const auto* background = Element_As<LayerBackgroundElement>(element)) {
        DrawBackground(layer, *background);
    } else if (const auto* tiles = Element_As<LayerLegacyTilesElement>(element)) {
        for (const RoomTile& tile : tiles->tiles)
            DrawTile(layer, tile, tile.background);
    } else if (const auto* sprite = Element_As<LayerSpriteElement>(element)) {
        DrawSprite(layer, *sprite);
    } else if (const auto* tilemap = Element_As<LayerTilemapElement>(element)) {
        Tilemap_Draw(layer, *tilemap);
    } else if (const auto* particles = Element_As<LayerParticleElement>(element)) {
        ParticleSystem_DrawElement(particles->systemID);
    } else if (const auto* tile = Element_As<LayerTileElement>(element)) {
        DrawTile(layer, *tile, tile->sprite_index);
    } else if (const auto* sequence = Element_As<LayerSequenceElement>(element)) {
        Layer_DrawSequenceElement(*sequence);
    }
}

// In a scene that is sorted by depth, neighbours on a layer lie anywhere in memory.
void FetchAhead(LayerElement* upcoming) {
    const auto* holder = Element_As<LayerInstanceElement>(upcoming);
    if (!holder || !holder->instance) return;
    __builtin_prefetch(holder->next);
    Instance_FetchAhead(*holder->instance);
}

void DrawElements(const RoomLayer& layer) {
    for (LinkedRow<LayerElement>::Walk walk(layer.elements); LayerElement* element = walk.Next();) {
        const auto* holder = Element_As<LayerInstanceElement>(element);
        if (!holder) {
            DrawElement(layer, element);
            continue;
        }
        CInstance* instance = holder->instance;
        if (!instance) continue;
        FetchAhead(element->next);
        if (Layer_EndsAt(element)) return;
        const bool isDrawnBySequence = instance->Has(INSTANCE_SEQUENCE_CREATED | INSTANCE_IN_SEQUENCE);
        if (Instance_IsDrawable(*instance) && !isDrawnBySequence) Instance_Draw(instance);
    }
}

} // namespace

void Layer_DrawRoomLayers() {
    const CRoom* room = Room_Current();
    if (!room) return;
    using Layers = LinkedRow<RoomLayer>::Walk;
    for (Layers layers(room->layers, Layers::BACKWARDS); const RoomLayer* layer = layers.Next();) {
        if (!layer->visible) continue;
        SetLayerDepth(*layer);
        LayerPass pass(*layer, EVENT_DRAW, DRAW_NORMAL);
        if ((layer = pass.Begin())) DrawElements(*layer);
        pass.End();
    }
    VertexBuilder_Flush();
}

// --- the other draw events ---------------------------------------------------------------------------------

namespace {

class DrawEventPass {
  public:
    DrawEventPass(int32_t type, int32_t subtype, bool isFirstOfFrame, bool clearFirst)
        : type(type), subtype(subtype), setsDepth(!isFirstOfFrame), clearFirst(clearFirst) {}

    bool HasCleared() const { return cleared; }

    void RunWithoutLayers(const CRoom& room) {
        if (ObjectEventLists_Get(type, subtype).empty()) return;
        for (CInstance *instance = room.active.Last(), *next; instance; instance = next) {
            next = RoomInstanceList::Previous(instance);
            Perform(instance);
        }
    }
    void Run(const CRoom& room) {
        // Walking all layers for the sake of one instance would cost more than its event. But once there are
        // layer scripts, they expect to run in every event.
        if (LayerScriptInstance) return RunLayers(room);
        const std::vector<int32_t>& objects = ObjectEventLists_Get(type, subtype);
        CInstance* only = nullptr;
        for (int32_t index : objects) {
            const CObject* object = Object_Get(index);
            CInstance* living = object ? FirstLiving(*object) : nullptr;
            if (!living) continue;
            if (objects.size() > 1 || object->instances.Count() > 1) return RunLayers(room);
            only = living;
        }
        RoomLayer* layer = only ? Layer_FindByID(&room, only->layer) : nullptr;
        if (!layer || !layer->visible) return;
        LayerPass pass(*layer, type, subtype);
        if ((layer = pass.Begin())) {
            SetDepth(*layer);
            Perform(only);
        }
        pass.End();
    }

  private:
    static CInstance* FirstLiving(const CObject& object) {
        for (CInstance* instance : object.instances)
            if (!instance->Has(INSTANCE_DEAD)) return instance;
        return nullptr;
    }

    void RunLayers(const CRoom& room) {
        using Layers = LinkedRow<RoomLayer>::Walk;
        for (Layers layers(room.layers, Layers::BACKWARDS); RoomLayer* layer = layers.Next();) {
            if (!layer->visible) continue;
            LayerPass pass(*layer, type, subtype);
            if ((layer = pass.Begin())) {
                SetDepth(*layer);
                PerformOn(*layer);
            }
            pass.End();
        }
    }

    void PerformOn(const RoomLayer& layer) {
        LinkedRow<LayerElement>::Walk elements(layer.elements);
        for (int32_t left = layer.elements.InstanceCount(); left > 0;) {
            LayerElement* element = elements.Next();
            if (!element || Layer_EndsAt(element)) return;
            left -= element->type == ELEMENT_INSTANCE;
            if (CInstance* instance = Element_GetInstance(element)) Perform(instance);
        }
    }

    void SetDepth(const RoomLayer& layer) const {
        if (setsDepth) SetLayerDepth(layer);
    }

    void Perform(CInstance* instance) {
        if (!Instance_IsDrawable(*instance) || !instance->object ||
            !instance->object->HasEvent(type, subtype))
            return;
        if (clearFirst && !cleared) {
            GR_Draw_Clear(Colour_PackAlpha(Window_GetColour(), 0xFF));
            cleared = true;
        }
        Instance_PerformEvent(instance, instance, type, subtype);
    }

    const int32_t type, subtype;
    const bool setsDepth, clearFirst;
    bool cleared = false;
};

bool PerformDrawEvent(const CullRectangle& area, DrawEventPass pass) {
    SetCullRectangle(area);
    const CRoom* room = Room_Current();
    if (!room) return false;
    room->layers.IsEmpty() ? pass.RunWithoutLayers(*room) : pass.Run(*room);
    return pass.HasCleared();
}

} // namespace

void Layer_PerformDrawEvent(const CullRectangle& area, int32_t type, int32_t subtype) {
    PerformDrawEvent(area, {type, subtype, false, false});
}
bool Layer_PerformPreDrawEvent(const CullRectangle& area, int32_t type, int32_t subtype, bool clearFirst) {
    return PerformDrawEvent(area, {type, subtype, true, clearFirst});
}

// --- a view ------------------------------------------------------------------------------------------------

namespace {

void ClearView(const CRoom& room) {
    const int wanted =
        (room.clearsDisplay ? CLEAR_DEPTH : 0) | (room.background_showcolour ? CLEAR_COLOUR : 0);
    if (!wanted) return;
    GR_Clear(Colour_PackAlpha(room.background_colour, 0xFF), 1, 0, wanted | CLEAR_DEPTH | CLEAR_STENCIL);
}

} // namespace

void DrawTheRoom(const CullRectangle& area) {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_DRAW_THE_ROOM);
    const CRoom* room = Room_Current();
    if (!room) return;
    SetCullRectangle(area);
    ClearView(*room);
    Layer_PerformDrawEvent(area, EVENT_DRAW, DRAW_BEGIN);
    room->layers.IsEmpty() ? Room_DrawWithoutLayers(*room) : Layer_DrawRoomLayers();
    Layer_PerformDrawEvent(CullRectangle(ViewCull), EVENT_DRAW, DRAW_END); // game code may look elsewhere
}
