#include "room/drawing/instance_drawing.h"

#include <algorithm>

#include "graphics/drawing/vertex_batcher.h"
#include "object/events.h"
#include "object/objects.h"
#include "room/rooms.h"
#include "room/upcalls.h"
#include "sprite/backgrounds.h"
#include "sprite/sprite_drawing.h"

void Instance_Draw(CInstance* instance) {
    if (instance->object && instance->object->HasEvent(EVENT_DRAW, DRAW_NORMAL)) {
        const DrawInstanceScope scope(instance);
        Instance_PerformEvent(instance, instance, EVENT_DRAW, DRAW_NORMAL);
    } else if (const CSprite* sprite = Sprite_Get(instance->sprite_index)) {
        instance->Has(INSTANCE_SIMPLE_DRAW) ? sprite->DrawInstanceSimple(instance)
                                            : sprite->DrawInstance(instance);
    }
}

// --- rooms without layers ----------------------------------------------------------------------------------

namespace {

constexpr float BACKGROUND_DEPTH = 12000, FOREGROUND_DEPTH = -12000, DEPTH_AFTERWARDS = -13000;
constexpr float DEEPEST = 11000; // of what lies between the two

void DrawBackgrounds(const CRoom& room, bool foreground) {
    for (const RoomBackground& shown : room.backgrounds) {
        if (!shown.background_visible || shown.background_foreground != foreground) continue;
        if (const CBackground* background = Background_Get(shown.background_index))
            background->DrawTiled(shown.background_x, shown.background_y, shown.background_xscale,
                                  shown.background_yscale, shown.background_htiled, shown.background_vtiled,
                                  shown.background_blend, shown.background_alpha);
    }
}

void DrawTile(const RoomTile& tile) {
    const CBackground* background = Background_Get(tile.background);
    if (background && Tile_IsInView(tile, tile.x, tile.y))
        background->DrawPart(float(tile.left), float(tile.top), float(tile.width), float(tile.height), tile.x,
                             tile.y, tile.xscale, tile.yscale, tile.blend, tile.alpha);
}

// Three rows of things that are each in order already, the greatest depth first. At the same depth instances
// come before particles, and those before tiles.
class DepthMerge {
  public:
    explicit DepthMerge(const CRoom& room)
        : tiles(room.tiles), instance(room.active.Last()), particles(ParticleSystem_MaxDepth()),
          setsDepth(!tiles.empty() || !instance) {
        SkipHidden();
    }

    bool DrawNext() {
        const RoomTile* tile = tileNumber < tiles.size() ? &tiles[tileNumber] : nullptr;
        if (HasParticles() && (!instance || particles > instance->depth) &&
            (!tile || particles >= tile->depth)) {
            SetDepth(particles);
            ParticleSystem_DrawAtDepth(particles);
            particles = ParticleSystem_NextDepthBelow(particles);
        } else if (tile && (!instance || tile->depth > instance->depth)) {
            SetDepth(tile->depth);
            DrawTile(*tile);
            ++tileNumber;
        } else if (instance) {
            CInstance* drawn = instance;
            instance = RoomInstanceList::Previous(instance);
            SetDepth(drawn->depth);
            Instance_Draw(drawn);
        } else {
            return false;
        }
        SkipHidden();
        return true;
    }

  private:
    // Without tiles everything is drawn at one depth, and only the order counts.
    void SetDepth(float depth) const {
        if (setsDepth) GR_SetDepth(std::min(DEEPEST, depth));
    }
    bool HasParticles() const { return particles > -1e8f; }
    void SkipHidden() {
        while (tileNumber < tiles.size() && !tiles[tileNumber].visible)
            ++tileNumber;
        while (instance && !Instance_IsDrawable(*instance))
            instance = RoomInstanceList::Previous(instance);
    }

    const std::vector<RoomTile>& tiles;
    size_t tileNumber = 0;
    CInstance* instance;
    float particles;
    const bool setsDepth;
};

} // namespace

void Room_DrawWithoutLayers(const CRoom& room) {
    GR_SetDepth(BACKGROUND_DEPTH);
    DrawBackgrounds(room, false);
    DepthMerge merge(room);
    while (merge.DrawNext()) {
    }
    VertexBuilder_Flush();
    GR_SetDepth(FOREGROUND_DEPTH);
    DrawBackgrounds(room, true);
    GR_SetDepth(DEPTH_AFTERWARDS);
}
