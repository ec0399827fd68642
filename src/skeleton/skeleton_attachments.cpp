// What a skeleton wears: its skin, and in each slot an attachment of a skin or one made from a sprite's
// frame.
#include "core/consoles.h"
#include "graphics/colours.h"
#include "graphics/textures/textures.h"
#include "skeleton/skeleton_instance.h"

// --- skins -------------------------------------------------------------------------------------------------

const char* CSkeletonInstance::GetSkinName() const {
    return skeleton.skin ? skeleton.skin->name.c_str() : "";
}

void CSkeletonInstance::SetSkin(const char* name) {
    const rig::Skin* skin = name ? rig::Find(skeleton.data.skins, name) : skeleton.data.DefaultSkin();
    if (skin ? skin == skeleton.skin : !name) return;
    if (skin) skeleton.skin = skin;
    skeleton.SetSlotsToSetupPose();
}

// --- slots -------------------------------------------------------------------------------------------------

rig::Slot* CSkeletonInstance::FindSlot(const char* name) {
    const int slot = rig::IndexOf(skeleton.data.slots, name);
    return slot < 0 ? nullptr : &skeleton.slots[size_t(slot)];
}

// In its own skin, in the others, then among those made from sprites, which fit any slot.
const rig::Attachment* CSkeletonInstance::FindAttachment(int slot, const char* name) const {
    const auto findIn = [&](const rig::Skin* skin) {
        return skin && slot >= 0 ? rig::Find(skin->attachments[size_t(slot)], name) : nullptr;
    };
    if (const rig::Attachment* found = findIn(skeleton.skin)) return found;
    for (const rig::Skin& skin : skeleton.data.skins)
        if (const rig::Attachment* found = findIn(&skin)) return found;
    for (const auto& made : spriteAttachments)
        if (made->attachment.name == name && made->GetEntry()) return &made->attachment;
    return nullptr;
}

bool CSkeletonInstance::HasAttachment(const char* slot, const char* name) const {
    return FindAttachment(rig::IndexOf(skeleton.data.slots, slot), name);
}

void CSkeletonInstance::SetSlotAttachment(const char* slotName, const char* name) {
    if (!skeleton.skin)
        return OutputConsole.Output(
            "Skeleton instance has no skin set so cannot set attachment \"%s\" on slot \"%s\"\n",
            name ? name : "", slotName);
    const int slot = rig::IndexOf(skeleton.data.slots, slotName);
    if (slot < 0) return;
    const rig::Attachment* attachment = name ? FindAttachment(slot, name) : nullptr;
    if (attachment || !name) skeleton.slots[size_t(slot)].attachment = attachment;
}

// --- attachments made from sprites -------------------------------------------------------------------------

const TPageEntry* CSkeletonInstance::SpriteAttachment::GetEntry() const {
    const CSprite* shown = Sprite_Get(sprite);
    return shown && shown->contents == contents ? shown->frameEntries[size_t(frame)] : nullptr;
}

void CSkeletonInstance::AddSpriteAttachment(const char* name, const CSprite& sprite, int32_t frame,
                                            rig::Placement placement, uint32_t colour, float alpha) {
    const bool hasFrames = sprite.type == SPRITE_BITMAP && !sprite.frameEntries.empty();
    const TPageEntry* entry = hasFrames ? sprite.frameEntries[size_t(sprite.WrapFrame(frame))] : nullptr;
    const TextureEntry* page = entry ? GR_Texture_GetEntry(entry->texture) : nullptr;
    if (!page)
        return DebugConsole.Output("ERROR: Sprite '%s' is not valid for use as an attachment\n", sprite.name);
    if (entry->targetWidth != entry->fullWidth || entry->targetHeight != entry->fullHeight)
        OutputConsole.Output("WARNING: Sprite '%s' is cropped, sprites used by Spine must be uncropped\n",
                             sprite.name);
    if (FindAttachment(-1, name)) return; // a second one of that name would never be found

    rig::Attachment region{.name = name, .colour = Colour_ToFloats(colour)};
    region.colour[3] = alpha;
    placement.x -= entry->xOffset;
    placement.y -= entry->yOffset;
    const float halfWidth = float(entry->targetWidth) / 2, halfHeight = float(entry->targetHeight) / 2;
    region.SetRegion({-halfWidth, halfHeight}, {halfWidth, -halfHeight}, placement);
    const float left = entry->x * page->texelWidth, right = left + entry->sourceWidth * page->texelWidth;
    const float top = entry->y * page->texelHeight, bottom = top + entry->sourceHeight * page->texelHeight;
    region.uvs = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    spriteAttachments.push_back(std::make_shared<SpriteAttachment>(
        SpriteAttachment{std::move(region), sprite.index, sprite.WrapFrame(frame), sprite.contents}));
}

void CSkeletonInstance::TakeSpriteAttachments(const CSkeletonInstance& original) {
    for (size_t slot = 0; slot < skeleton.slots.size(); ++slot) {
        const rig::Attachment* worn = original.skeleton.slots[slot].attachment;
        const auto isWorn = [=](const auto& made) { return &made->attachment == worn; };
        if (!worn || std::ranges::any_of(spriteAttachments, isWorn)) skeleton.slots[slot].attachment = worn;
    }
}

// A sprite gets new textures whenever it is edited, so its attachments ask each time.
int CSkeletonInstance::GetTexture(const rig::Attachment& attachment) const {
    if (attachment.texture >= 0) return attachment.texture;
    for (const auto& made : spriteAttachments)
        if (const TPageEntry* entry = &made->attachment == &attachment ? made->GetEntry() : nullptr)
            return entry->texture;
    return -1;
}
