// The skeleton of one instance: its pose, what plays on its tracks, its skin and attachments. The instance
// counts in frames, and each pose turns the change of that count into time. Posing for an instance runs game
// code, which may take the skeleton from it: whoever goes on using it afterwards keeps it in a HeldSkeleton.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "object/instance.h"
#include "skeleton/runtime/animation_state.h"
#include "skeleton/skeleton_sprite.h"
#include "sprite/sprites.h"

struct SkeletonPose {
    SkeletonPose() = default;
    explicit SkeletonPose(const CInstance& instance)
        : frame(instance.image_index), x(instance.x), y(instance.y), xScale(instance.image_xscale),
          yScale(instance.image_yscale), angle(instance.image_angle) {}
    SkeletonPose(float frame, float x, float y, float xScale, float yScale, float angle)
        : frame(frame), x(x), y(y), xScale(xScale), yScale(yScale), angle(angle) {}

    float frame = 0;
    float x = 0, y = 0;
    float xScale = 1, yScale = 1;
    float angle = 0; // degrees
};

struct SkeletonBox {
    int32_t left, top, right, bottom;
};

// Frames a second of an animation: the sprite's own speed where it has one, else the game's.
float Skeleton_FrameRate(const CSprite* sprite = nullptr);

class CSkeletonInstance : public EngineObject {
  public:
    explicit CSkeletonInstance(std::shared_ptr<CSkeletonSprite> source); // plays the first animation
    CSkeletonInstance(const CSkeletonInstance& other); // keeps of its animations only that of track 0
    CSkeletonInstance& operator=(const CSkeletonInstance&) = delete;

    // One made with `new` starts with a holder, and goes with the last one.
    void AddHolder() { ++holders; }
    void Release();

    const std::shared_ptr<CSkeletonSprite> source;
    rig::Skeleton skeleton;
    bool drawCollision = false;

    // --- posing ---
    // Keys that are passed run their event on g_pDrawInstance; then `instance` runs its Animation Update. The
    // sprite, or else that of the instance, gives the frame rate. Both may be null.
    void Pose(const SkeletonPose& pose, CInstance* instance, const CSprite* sprite);
    const rig::Bounds& GetBounds() const { return bounds; } // as of the last pose
    const rig::Bounds& UpdateBounds();                      // with what has been changed since
    void ScaleFrame(float factor);

    // --- animations; tracks that do not exist count as empty ---
    // True when it is mixed in on track 0. Otherwise the animation is at its beginning, or unknown. Null
    // takes the first animation.
    bool SetAnimation(const char* name, int32_t track = 0);
    void ClearTrack(int32_t track);
    void SetMix(const char* from, const char* to, float seconds);
    const char* GetTrackAnimationName(int32_t track) const; // "" for none
    float GetAnimationFrames(const CSprite* sprite, int32_t track) const;
    float GetTrackFrame(int32_t track) const;
    void SetTrackFrame(int32_t track, float frame);
    // These say in the log what they do not find.
    float GetAnimationDuration(const char* name) const;
    int32_t GetAnimationLength(const char* name) const; // in frames
    std::vector<double> GetEventFrames(const char* animation, const char* event) const;

    // --- skins and attachments (skeleton_attachments.cpp) ---
    void SetSkin(const char* name); // null for the default one
    const char* GetSkinName() const;
    rig::Slot* FindSlot(const char* name); // null when there is none
    bool HasAttachment(const char* slot, const char* name) const;
    void SetSlotAttachment(const char* slot, const char* name); // null empties the slot
    // The middle of the frame comes to lie at the placement's position.
    void AddSpriteAttachment(const char* name, const CSprite& sprite, int32_t frame, rig::Placement placement,
                             uint32_t colour, float alpha);
    void TakeSpriteAttachments(const CSkeletonInstance& original); // and its empty slots; for a copy of it
    int GetTexture(const rig::Attachment& attachment) const;       // -1 for none

    // --- collisions (skeleton_collisions.cpp) ---
    // Each takes the pose first. A skeleton without bounding boxes has no box and touches nothing. Only the
    // first two run game code; g_pDrawInstance is the instance then.
    bool GetBoundingBox(const SkeletonPose& pose, SkeletonBox& box);
    std::vector<std::string> FindSlotsAt(CInstance& instance, float x, float y); // the topmost first
    bool CollidePoint(const SkeletonPose& pose, float x, float y);
    bool CollideRectangle(const SkeletonPose& pose, float x1, float y1, float x2, float y2);
    bool CollideLine(const SkeletonPose& pose, float x1, float y1, float x2, float y2);
    bool CollideEllipse(const SkeletonPose& pose, const SpriteBox& rectangle);
    bool CollideSkeleton(const SkeletonPose& pose, CSkeletonInstance& other, const SkeletonPose& otherPose);
    bool CollideMask(const SkeletonPose& pose, CSprite& sprite, const MaskPose& spritePose);

  private:
    // Shows a sprite's frame for as long as the sprite has the contents that it had then.
    struct SpriteAttachment {
        rig::Attachment attachment;
        int32_t sprite, frame;
        uint64_t contents;

        const TPageEntry* GetEntry() const; // null afterwards
    };

    bool Recompute(const SkeletonPose& pose, const CSprite* sprite); // false when nothing has changed
    void Advance(float frame, const CSprite* sprite);
    void RunEvents(CInstance* instance);
    const rig::Bounds& PoseForTest(const SkeletonPose& pose); // its events wait for the next pose
    const rig::Animation* FindAnimationOrWarn(const char* name) const;
    const rig::Attachment* FindAttachment(int slot, const char* name) const;

    rig::AnimationState state;
    rig::Bounds bounds;
    std::vector<rig::PassedEvent> passedEvents;
    std::vector<std::shared_ptr<const SpriteAttachment>> spriteAttachments; // shared with copies
    rig::Point rootScale;                                                   // in the setup pose
    float lastFrame = 0;
    int lastDirection = 0;
    bool forcePose = false;
    bool runsEvents = false;
    int holders = 1;
};

class HeldSkeleton {
  public:
    explicit HeldSkeleton(CSkeletonInstance& skeleton) : skeleton(skeleton) { skeleton.AddHolder(); }
    ~HeldSkeleton() { skeleton.Release(); }
    HeldSkeleton(const HeldSkeleton&) = delete;
    HeldSkeleton& operator=(const HeldSkeleton&) = delete;

  private:
    CSkeletonInstance& skeleton;
};

// The skeleton of whoever calls a built-in function; null for a struct, and for other kinds of sprites.
CSkeletonInstance* Skeleton_OfCaller(CInstance* caller);
