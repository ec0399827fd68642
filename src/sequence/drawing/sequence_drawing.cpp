// Draws a playing sequence: its tracks and their nodes are walked side by side, and each track draws the key
// under the head. The Draw events of instances run in between, and may change the tracks or destroy the
// element.
#include <cmath>

#include "core/profiler_marks.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "room/drawing/instance_drawing.h"
#include "room/layers/layers.h"
#include "room/upcalls.h"
#include "sequence/drawing/clip_masks.h"
#include "sequence/playback/nested_keys.h"
#include "sequence/playback/sequence_instances.h"
#include "sequence/playback/track_evaluation.h"
#include "skeleton/skeleton_instance.h"
#include "sprite/sprite_drawing.h"
#include "text/text_drawing.h"
#include "text/text_layout.h"
#include "value/conversions.h"

namespace {

// One sequence, the played one or a nested one, and where its head is.
struct Shown {
    CSequence& sequence;
    float head;
};

// --- sprites -----------------------------------------------------------------------------------------------

// Frames of the sprite in one frame of the sequence.
float FrameRateOf(const CSprite& sprite, const CSequence& outer) {
    if (sprite.sequence) return Sequence_GetNestedRate(*sprite.sequence, outer);
    if (sprite.playbackSpeed == 0) return 1;
    // To a picture in a scene, the scene's frames are the steps of the game. A skeleton moves by the time.
    const bool perSecond = sprite.playbackSpeedType == SPEED_PER_SECOND;
    if (!perSecond && !sprite.skeleton) return sprite.playbackSpeed;
    return Sequence_InFramesOf(outer, sprite.playbackSpeed, perSecond);
}

float ChooseFrame(const CSprite& sprite, const Shown& shown, const TrackEvalNode& node,
                  const KeyAt<CGraphicTrackKey>& key) {
    const int32_t count = sprite.frameCount;
    if (count < 2) return 0;
    if (node.setFlags & NODE_IMAGE_INDEX_SET)
        return float(std::clamp(Real_ToInt32(node.imageindex), 0, count - 1));
    const float time = (node.imageFrames >= 0 ? node.imageFrames : key.TimeAt(shown.head, key.Length())) *
                       FrameRateOf(sprite, shown.sequence);
    if (!sprite.sequence) {
        const int32_t frame = Real_ToInt32(time) % count;
        return float(frame < 0 ? frame + count : frame);
    }
    float frame = 0;
    Sequence_GetSpriteFrame(*sprite.sequence, Sequence_WrapTime(*sprite.sequence, time), frame);
    return frame;
}

struct Scale {
    float x = 1, y = 1;
};

// Slices keep their size, so the sprite must do the track's scaling, and the matrix must not.
Scale TakeScale(const TrackEvalNode& node, Matrix& world) {
    const Scale scale{std::hypot(node.matrix[0], node.matrix[1]), std::hypot(node.matrix[4], node.matrix[5])};
    const auto isPlain = [](float factor) { return factor >= 0.999f && factor <= 1.001f; };
    if ((isPlain(scale.x) && isPlain(scale.y)) || scale.x == 0 || scale.y == 0) return {};
    world[0] /= scale.x;
    world[1] /= scale.x;
    world[4] /= scale.y;
    world[5] /= scale.y;
    return scale;
}

// --- texts -------------------------------------------------------------------------------------------------

TextFrame FrameOf(const CTextTrackKey& key, const TrackEvalNode& node) {
    TextFrame frame{.alignment = key.alignment, .xOrigin = node.xorigin, .yOrigin = node.yorigin};
    if (node.Carries(PARAMETER_FRAME_SIZE)) {
        frame.wrap = key.wrap; // a text without a frame has nothing to keep to, and is shown as it is
        frame.width = Real_ToInt32(node.frameSizeX);
        frame.height = Real_ToInt32(node.frameSizeY);
    }
    if (node.Carries(PARAMETER_CHARACTER_SPACING)) frame.letterSpacing = node.characterSpacing;
    if (node.Carries(PARAMETER_LINE_SPACING)) frame.lineSpacing = Real_ToInt32(node.lineSpacing);
    if (node.Carries(PARAMETER_PARAGRAPH_SPACING))
        frame.paragraphSpacing = Real_ToInt32(node.paragraphSpacing);
    return frame;
}

void DrawFrameRectangle(const TextFrame& frame) {
    auto* corner = static_cast<ColourVertex*>(VertexBuilder_Alloc(TRIANGLE_STRIP, nullptr, FORMAT_COLOUR, 4));
    for (const float x : {0.0f, float(frame.width) + 1})
        for (const float y : {0.0f, float(frame.height) + 1})
            *corner++ = {x, y, GR_Depth, 0xFFFFFFFF};
    VertexBuilder_Flush();
}

void DrawFramedText(const char* text, const TextFrame& frame) {
    constexpr float TOLERANCE = 2;
    const OverlaySection section(0xFFFF00, "Text");
    TStringList lines;
    const TextSize size = Text_LayoutElement(text, lines, frame);
    const auto drawLines = [&] { Text_DrawElementLines(0, 0, lines, frame.letterSpacing); };
    if (frame.wrap &&
        (size.width > float(frame.width) + TOLERANCE || size.height > float(frame.height) + TOLERANCE))
        ClipMask_Draw([&] { DrawFrameRectangle(frame); }, drawLines);
    else
        drawLines();
}

// --- the walk ----------------------------------------------------------------------------------------------

// Gives the tracks of a list their nodes, in their order.
class NodeWalk {
  public:
    NodeWalk(const TrackList& tracks, const TrackEvalNode* first) : tracks(tracks), next(first) {}

    // Null for a track that waits for its first evaluation. But when the head has jumped into another nested
    // sequence since the last one, its tracks make do with the nodes of the other.
    const TrackEvalNode* Take(const CSequenceBaseTrack& track) {
        const TrackEvalNode* node = next;
        while (node && node->track != &track)
            node = node->nextSibling;
        if (!node && next && std::ranges::find(tracks, next->track) == tracks.end()) node = next;
        if (node) next = node->nextSibling;
        return node;
    }

  private:
    const TrackList& tracks;
    const TrackEvalNode* next;
};

class SequencePainter {
  public:
    SequencePainter(CSequenceInstance& instance, const LayerSequenceElement& element)
        : instance(instance), blend(element.blend), alpha(element.alpha) {}
    ~SequencePainter() { UseMatrix(worldBefore); }
    SequencePainter(const SequencePainter&) = delete;
    SequencePainter& operator=(const SequencePainter&) = delete;

    void DrawTracks(const Shown& shown, const TrackList& tracks, const TrackEvalNode* first,
                    const Matrix& world) {
        if (TrackPath_IsFull(SequenceEvalStack)) return;
        NodeWalk nodes(tracks, first);
        for (size_t place = 0; place < tracks.size(); ++place) {
            CSequenceBaseTrack& track = *tracks[place];
            if (!track.TakesNode()) continue;
            const TrackEvalNode* node = nodes.Take(track);
            const bool isPartOfClip =
                track.type == TRACK_CLIP_MASK_MASK || track.type == TRACK_CLIP_MASK_SUBJECT;
            if (node && track.IsVisible() && !isPartOfClip) DrawTrack(shown, track, *node, world);
        }
    }

  private:
    // Every new matrix ends a batch, so it is set only for what is really drawn.
    static void UseMatrix(const Matrix& world) {
        if (world != GR_GetMatrix(MATRIX_WORLD)) GR_SetMatrixInvalidateCull(MATRIX_WORLD, world);
    }

    uint32_t ColourOf(const TrackEvalNode& node) const {
        uint32_t colour = 0;
        for (int part = 0; part < 3; ++part) {
            const float value =
                (node.colormultiply[part] + node.coloradd[part]) * float(blend >> part * 8 & 255);
            colour |= static_cast<uint32_t>(value > 0 ? std::min(value, 255.0f) : 0) << part * 8;
        }
        return colour;
    }
    float AlphaOf(const TrackEvalNode& node) const {
        const float value = (node.colormultiply[3] + node.coloradd[3]) * alpha;
        return value > 0 ? std::min(value, 1.0f) : 0;
    }

    void DrawTrack(const Shown& shown, CSequenceBaseTrack& track, const TrackEvalNode& node,
                   const Matrix& outer) {
        const PathStep step = SequenceEvalStack_Push({&track});
        Matrix world;
        Matrix_Multiply(world, node.matrix, outer);
        if (track.type == TRACK_GRAPHIC) DrawGraphicTrack(shown, track, node, world);
        if (track.type == TRACK_SEQUENCE) DrawSequenceTrack(shown, track, node, world);
        if (track.type == TRACK_CLIP_MASK) DrawClipMaskTrack(shown, track, node, world);
        if (track.type == TRACK_INSTANCE) DrawInstanceTrack(shown, track);
        if (track.type == TRACK_TEXT) DrawTextTrack(shown, track, node, world);
        DrawTracks(shown, track.tracks, node.firstChild, world);
    }

    // The node's matrix has taken the sprite's origin into account already.
    void DrawGraphicTrack(const Shown& shown, CSequenceBaseTrack& track, const TrackEvalNode& node,
                          Matrix world) const {
        const KeyAt<CGraphicTrackKey> key(Track_GetKeyframeStore(track), shown.head, shown.sequence.length);
        const CSprite* sprite = key ? Sprite_Get(key->spriteIndex) : nullptr;
        if (!sprite) return;
        const Scale scale = sprite->DrawsNineSlices() ? TakeScale(node, world) : Scale{};
        UseMatrix(world);
        float frame = ChooseFrame(*sprite, shown, node, key);
        // A skeleton that no instance plays is asked for a time, in seconds.
        if (sprite->skeleton && Skeleton_FrameRate(sprite) > 0) frame /= Skeleton_FrameRate(sprite);
        SpriteDraw(sprite, frame, float(sprite->xOrigin) * scale.x, float(sprite->yOrigin) * scale.y, scale.x,
                   scale.y, 0, ColourOf(node), AlphaOf(node));
    }

    // Its origin is in the node's matrix as well.
    void DrawSequenceTrack(const Shown& shown, CSequenceBaseTrack& track, const TrackEvalNode& node,
                           const Matrix& world) {
        const NestedKey key(track, shown.head, shown.sequence.length);
        if (!key.nested) return;
        const PathStep step = SequenceEvalStack_Push({key.keyframe, key.key, key.nested});
        const float head = Sequence_WrapTime(*key.nested, key.NestedTimeAt(shown.head, shown.sequence, node));
        DrawTracks({*key.nested, head}, key.nested->tracks, node.firstChild, world);
    }

    void DrawInstanceTrack(const Shown& shown, CSequenceBaseTrack& track) {
        Keyframe* keyframe =
            KeyAt<CInstanceTrackKey>(Track_GetKeyframeStore(track), shown.head, shown.sequence.length)
                .keyframe;
        if (!keyframe) return;
        std::vector<InstanceBinding> bindings; // gathered first, as a Draw event may change the keys
        keyframe->ForEachKey<CInstanceTrackKey>([&](CInstanceTrackKey& key) {
            const PathStep step = SequenceEvalStack_Push({keyframe, &key});
            if (const InstanceBinding* binding = instance.instances.Find(SequenceEvalStack))
                bindings.push_back(*binding);
        });
        for (const InstanceBinding& binding : bindings) {
            CInstance* bound = CInstance_FindById(binding.instanceID);
            if (!bound || !bound->object || !Instance_IsDrawable(*bound)) continue;
            // One of the game's own is drawn by its layer again once it was let go.
            const bool isFree = !bound->ownerSequence && binding.owned;
            if (!isFree && bound->ownerSequence != &instance) continue;
            UseMatrix(IDENTITY_MATRIX); // it stands at its own place in the room
            Instance_Draw(bound);
        }
    }

    void DrawClipMaskTrack(const Shown& shown, CSequenceBaseTrack& track, const TrackEvalNode& node,
                           const Matrix& world) {
        struct Part {
            CSequenceBaseTrack* track = nullptr;
            const TrackEvalNode* node = nullptr;
        } mask, subject;
        NodeWalk nodes(track.tracks, node.firstChild);
        for (CSequenceBaseTrack* part : track.tracks) {
            if (mask.track && subject.track) break;
            const TrackEvalNode* child = part->TakesNode() ? nodes.Take(*part) : nullptr;
            if (!child) continue;
            if (part->type == TRACK_CLIP_MASK_MASK) mask = {part, child};
            if (part->type == TRACK_CLIP_MASK_SUBJECT) subject = {part, child};
        }
        if (!mask.track || !subject.track) return;
        const auto draw = [&](const Part& part) {
            const PathStep step = SequenceEvalStack_Push({part.track});
            DrawTracks(shown, part.track->tracks, part.node->firstChild, world);
        };
        ClipMask_Draw([&] { draw(mask); }, [&] { draw(subject); });
    }

    void DrawTextTrack(const Shown& shown, CSequenceBaseTrack& track, const TrackEvalNode& node,
                       const Matrix& world) const {
        const KeyAt<CTextTrackKey> key(Track_GetKeyframeStore(track), shown.head, shown.sequence.length);
        if (!key || key->text.empty()) return;
        const int32_t fontBefore = Text_GetFont();
        const uint32_t colourBefore = GR_Draw_GetColour();
        Text_SetFont(key->fontIndex);
        GR_Draw_SetColour(ColourOf(node));
        GR_Draw_SetAlpha(AlphaOf(node));
        UseMatrix(world);
        DrawFramedText(key->text.c_str(), FrameOf(*key.key, node));
        Text_SetFont(fontBefore);
        GR_Draw_SetColourWord(colourBefore);
    }

    CSequenceInstance& instance;
    const uint32_t blend;
    const float alpha;
    const Matrix worldBefore = GR_GetMatrix(MATRIX_WORLD);
};

} // namespace

void Layer_DrawSequenceElement(const LayerSequenceElement& element) {
    CSequenceInstance* instance = SequenceInstance_OfElement(&element);
    CSequence* sequence = instance ? Sequence_Get(instance->sequence) : nullptr;
    if (!sequence) return;
    Matrix world;
    Matrix_Multiply(world, SequenceElement_BuildMatrix(element, *sequence), GR_GetMatrix(MATRIX_WORLD));
    const PathStep step = SequenceEvalStack_Push({sequence});
    SequencePainter(*instance, element)
        .DrawTracks({*sequence, instance->headPosition}, sequence->tracks, instance->firstNode, world);
}
