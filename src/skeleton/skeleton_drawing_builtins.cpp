#include <cmath>

#include "skeleton/builtin_tables.h"
#include "skeleton/skeleton_drawing.h"
#include "sprite/sprite_arguments.h"

namespace {

// Behind the frame stand x, y, the two scales and the angle.
SkeletonPose ReadPose(float frame, const RValue* args, int first) {
    return {frame,
            Arg_GetFloat(args, first),
            Arg_GetFloat(args, first + 1),
            Arg_GetFloat(args, first + 2),
            Arg_GetFloat(args, first + 3),
            Arg_GetFloat(args, first + 4)};
}

// The arguments that three of the functions share. They are read first, as that may run game code.
struct Drawing {
    explicit Drawing(const RValue* args)
        : animation(Arg_GetString(args, 1)), skin(Arg_GetString(args, 2)),
          pose(ReadPose(Arg_GetFloat(args, 3), args, 4)), colour(uint32_t(Arg_GetInt32(args, 9))),
          alpha(Arg_GetFloat(args, 10)) {}

    void Pose(CSkeletonInstance& skeleton) const {
        skeleton.SetSkin(skin.c_str());
        skeleton.Pose(pose, nullptr, nullptr);
    }
    void Draw(const CSkeletonInstance& skeleton) const { Skeleton_Draw(skeleton, colour, alpha); }

    std::string animation, skin;
    SkeletonPose pose;
    uint32_t colour;
    float alpha;
};

// Null unless it is a skeleton sprite.
const CSprite* GetSkeletonSprite(const RValue* args) {
    const CSprite* sprite = Arg_GetSprite(args, 0);
    return sprite && sprite->skeleton ? sprite : nullptr;
}

void DrawWith(CSkeletonInstance& skeleton, const Drawing& drawing) {
    if (drawing.animation != skeleton.GetTrackAnimationName(0))
        skeleton.SetAnimation(drawing.animation.c_str());
    drawing.Pose(skeleton);
    drawing.Draw(skeleton);
}

// An instance that draws its own sprite keeps the animation and the skin.
void draw_skeleton(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    Drawing drawing(args);
    drawing.pose.frame = std::trunc(drawing.pose.frame);
    const CSprite* sprite = GetSkeletonSprite(args);
    if (!sprite) return;
    CSkeletonInstance* own = Skeleton_OfCaller(self);
    if (own && own->source == sprite->skeleton) {
        const HeldSkeleton held(*own);
        DrawWith(*own, drawing);
    } else {
        CSkeletonInstance temporary(sprite->skeleton);
        DrawWith(temporary, drawing);
    }
}

void draw_skeleton_time(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    Drawing drawing(args);
    const CSprite* sprite = GetSkeletonSprite(args);
    if (!sprite) return;
    drawing.pose.frame = std::floor(drawing.pose.frame * Skeleton_FrameRate() + 0.5f);
    CSkeletonInstance temporary(sprite->skeleton);
    DrawWith(temporary, drawing);
}

void draw_skeleton_instance(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const Drawing drawing(args);
    const int32_t id = Arg_GetInt32(args, 0);
    CInstance* instance = CInstance_FindById(id);
    if (!instance)
        return OutputConsole.Output("skeleton_draw_instance: could not find specified instance %d\n", id);
    CSkeletonInstance* original = instance->GetSkeletonInstance();
    if (!original)
        return OutputConsole.Output(
            "skeleton_draw_instance: specified instance %d does not have skeleton data\n", id);
    if (!Sprite_Exists(instance->sprite_index)) return;

    const HeldSkeleton held(*original);
    CSkeletonInstance copy(*original);
    copy.SetAnimation(drawing.animation.c_str());
    drawing.Pose(copy);
    copy.TakeSpriteAttachments(*original);
    drawing.Draw(copy);
}

// The lines take the draw colour, not the one that is given.
void draw_skeleton_collision(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const std::string animation = Arg_GetString(args, 1);
    const SkeletonPose pose = ReadPose(Arg_GetFloat(args, 2), args, 3);
    const CSprite* sprite = GetSkeletonSprite(args);
    if (!sprite) return;
    CSkeletonInstance temporary(sprite->skeleton);
    temporary.SetAnimation(animation.c_str());
    temporary.Pose(pose, nullptr, sprite);
    Skeleton_DrawBounds(temporary.UpdateBounds());
}

constexpr BuiltinRow TABLE[] = {
    {"draw_skeleton", draw_skeleton, 11},
    {"draw_skeleton_time", draw_skeleton_time, 11},
    {"draw_skeleton_instance", draw_skeleton_instance, 11},
    {"draw_skeleton_collision", draw_skeleton_collision, 9},
};

} // namespace

BuiltinTable SkeletonDrawing_Builtins() { return TABLE; }
