#include "skeleton/skeleton_drawing.h"

#include <algorithm>

#include "core/start_value.h"
#include "core/time/game_speed.h"
#include "graphics/colours.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/textures/textures.h"
#include "graphics/view/view.h"
#include "sprite/sprite_drawing.h"
#include "sprite/upcalls.h"

namespace {

// Shared by all draws. They only grow, so that drawing soon allocates nothing any more.
std::vector<rig::Point> WorldVertices;
std::vector<rig::TexturedPoint> ClippedVertices;
rig::Clipper Clipper;

// --- blending ----------------------------------------------------------------------------------------------

// Sets the blend factors of each slot, if game code wants that, and puts back those from before.
class SlotBlending {
  public:
    SlotBlending() {
        if (SkeletonBlendModes)
            std::ranges::transform(STATES, saved.emplace().begin(),
                                   [](int state) { return RenderStates.GetRenderState(state); });
    }
    ~SlotBlending() {
        if (saved) Set(*saved);
    }

    void Use(rig::BlendMode mode) const {
        enum { ONE = 2, INVERSE_COLOUR = 4, ALPHA = 5, INVERSE_ALPHA = 6, TARGET_COLOUR = 9 };
        constexpr std::pair<int, int> FACTORS[] = {
            {ALPHA, INVERSE_ALPHA}, {ALPHA, ONE}, {TARGET_COLOUR, INVERSE_ALPHA}, {ONE, INVERSE_COLOUR}};
        const auto [source, destination] = FACTORS[size_t(mode)];
        if (saved) Set({source, destination, source, destination});
    }

  private:
    static constexpr int STATES[] = {RS_SOURCE_BLEND, RS_DESTINATION_BLEND, RS_SOURCE_BLEND_ALPHA,
                                     RS_DESTINATION_BLEND_ALPHA};
    static void Set(const std::array<int, 4>& values) {
        for (size_t i = 0; i < values.size(); ++i)
            RenderStates.SetRenderState(STATES[i], values[i]);
    }

    std::optional<std::array<int, 4>> saved;
};

// --- the dark colour ---------------------------------------------------------------------------------------

// A shader of the game can ask for each slot's dark colour. Sending it ends the batch, so it is sent only
// when it has changed.
class TintBlack {
  public:
    void FollowShader() {
        CShader* current = Shader_GetCurrent();
        if (current == shader) return;
        shader = current;
        uniform = shader ? Shader_GetUniform(shader, "zv_SpineTintBlackColour") : -1;
        sent.reset();
    }

    void Send(const rig::Colour& dark, const rig::Colour& tint) {
        if (uniform < 0) return;
        const rig::Colour values = {dark[0] * tint[0], dark[1] * tint[1], dark[2] * tint[2], tint[3]};
        if (sent == values) return;
        VertexBuilder_Flush();
        sent = values;
        Shader_SetUniformFloatArray(uniform, values);
    }

  private:
    CShader* shader = nullptr;
    int uniform = -1;
    std::optional<rig::Colour> sent;
};
TintBlack DarkColour;
const StartValue DarkColourAtStart(DarkColour);

// --- triangles ---------------------------------------------------------------------------------------------

uint32_t Multiply(const rig::Colour& slot, const rig::Colour& attachment, const rig::Colour& tint) {
    uint32_t word = 0;
    for (size_t i = 0; i < tint.size(); ++i)
        word |= Colour_AlphaToByte(slot[i] * attachment[i] * tint[i]) << 8 * i;
    return word;
}

template<class PointAt>
void WriteTriangles(TextureD3D* texture, uint32_t colour, size_t count, PointAt pointAt) {
    constexpr size_t MOST = VertexBuilder_GetMaxVerts() / 3 * 3;
    for (size_t first = 0; first < count; first += MOST) {
        const size_t end = std::min(count, first + MOST);
        auto* out = static_cast<TexturedVertex*>(
            VertexBuilder_Alloc(TRIANGLE_LIST, texture, FORMAT_TEXTURED, int(end - first)));
        for (size_t i = first; i < end; ++i) {
            const rig::TexturedPoint point = pointAt(i);
            *out++ = {point.uv.x, point.uv.y, colour, point.position.x, point.position.y, GR_Depth};
        }
    }
}

// Its vertices are in WorldVertices.
void DrawAttachment(const rig::Attachment& attachment, TextureD3D* texture, uint32_t colour, bool clipped) {
    const auto corner = [&](size_t i) {
        return rig::TexturedPoint{WorldVertices[attachment.triangles[i]],
                                  attachment.uvs[attachment.triangles[i]]};
    };
    if (!clipped) return WriteTriangles(texture, colour, attachment.triangles.size(), corner);
    ClippedVertices.clear();
    for (size_t i = 0; i < attachment.triangles.size(); i += 3)
        Clipper.Clip(std::array{corner(i), corner(i + 1), corner(i + 2)}, ClippedVertices);
    WriteTriangles(texture, colour, ClippedVertices.size(), [](size_t i) { return ClippedVertices[i]; });
}

// The shaders of a game expect texture coordinates.
void DrawLine(rig::Point from, rig::Point to) {
    if (!Shader_IsBound()) return GR_Draw_Line(from.x, from.y, to.x, to.y);
    TextureD3D* white = GR_GetDefaultTexture();
    if (!white) return;
    auto* out = static_cast<TexturedVertex*>(VertexBuilder_Alloc(LINE_LIST, white, FORMAT_TEXTURED, 2));
    for (rig::Point point : {from, to})
        *out++ = {0, 0, GR_Draw_GetColour(), point.x, point.y, GR_Depth};
}

void DrawOutline(rig::Polygon polygon) {
    rig::AnyEdge(polygon, [](rig::Point from, rig::Point to) {
        DrawLine(from, to);
        return false;
    });
}

} // namespace

void Skeleton_Draw(const CSkeletonInstance& instance, uint32_t colour, float alpha) {
    const rig::Skeleton& skeleton = instance.skeleton;
    rig::Colour tint = Colour_ToFloats(colour);
    tint[3] = alpha;
    const SlotBlending blending;
    DarkColour.FollowShader();

    const rig::Attachment* clipping = nullptr; // one at a time: another that begins meanwhile is left out
    for (size_t number : skeleton.drawOrder) {
        const rig::Slot& slot = skeleton.slots[number];
        const rig::Attachment* attachment = slot.attachment;
        if (attachment && attachment->kind == rig::AttachmentKind::clipping && !clipping) {
            clipping = attachment;
            skeleton.ComputeWorldVertices(number, WorldVertices);
            Clipper.Start(WorldVertices);
            continue;
        }
        if (TextureD3D* texture = GR_Texture_GetTexture(attachment ? instance.GetTexture(*attachment) : -1)) {
            blending.Use(skeleton.data.slots[number].blend);
            DarkColour.Send(slot.dark, tint);
            skeleton.ComputeWorldVertices(number, WorldVertices);
            DrawAttachment(*attachment, texture, Multiply(slot.colour, attachment->colour, tint), clipping);
        }
        if (clipping && clipping->endSlot == int(number)) clipping = nullptr;
    }
}

void Skeleton_DrawBounds(const rig::Bounds& bounds) {
    if (bounds.boxes.empty()) return;
    const rig::Point least = bounds.least, most = bounds.most;
    DrawOutline(std::array<rig::Point, 4>{least, {least.x, most.y}, most, {most.x, least.y}});
    for (const rig::Bounds::Box& box : bounds.boxes)
        DrawOutline(box.points);
}

// --- skeletons as sprites ----------------------------------------------------------------------------------

float Skeleton_GetFramePosition(const CSprite& sprite, float frame) {
    if (const CSkeletonInstance* own = g_pDrawInstance ? g_pDrawInstance->GetSkeletonInstance() : nullptr)
        return Sprite_WrapFrame(frame, own->GetAnimationFrames(&sprite, 0));
    const auto gameSpeed = float(GameSpeed_GetFPS());
    const float rate = sprite.playbackSpeedType == SPEED_PER_GAME_FRAME ? gameSpeed : sprite.playbackSpeed;
    const bool moves = sprite.skeleton && !sprite.skeleton->data.animations.empty();
    return gameSpeed *
           Sprite_WrapFrame(frame, moves ? rate * sprite.skeleton->data.animations[0].duration : 0);
}

// An instance that is being drawn shows its own skeleton, whichever skeleton sprite it asks for.
void Skeleton_DrawSprite(const CSprite& sprite, float position, const InstanceLook& look) {
    const SkeletonPose pose(position, look.x, look.y, look.xScale, look.yScale, look.angle);
    if (CSkeletonInstance* own = g_pDrawInstance ? g_pDrawInstance->GetSkeletonInstance() : nullptr) {
        const HeldSkeleton held(*own);
        own->Pose(pose, g_pDrawInstance, nullptr);
        Skeleton_Draw(*own, look.blend, look.alpha);
        if (own->drawCollision) Skeleton_DrawBounds(own->GetBounds());
    } else if (sprite.skeleton) {
        CSkeletonInstance temporary(sprite.skeleton);
        temporary.Pose(pose, nullptr, nullptr);
        Skeleton_Draw(temporary, look.blend, look.alpha);
    }
}
