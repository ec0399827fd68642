#include "skeleton/skeleton_sprite.h"

#include "core/consoles.h"
#include "core/start_value.h"
#include "core/text/bytes_as_text.h"
#include "files/disk_paths.h"
#include "files/load_save.h"
#include "graphics/images/image_files.h"
#include "graphics/textures/textures.h"
#include "graphics/upcalls.h"
#include "sprite/skeleton_payload.h"
#include "sprite/sprite_info.h"
#include "sprite/sprites.h"
#include "sprite/upcalls.h"

namespace {

std::optional<std::vector<uint8_t>> ReadGameFile(const std::string& name) {
    return LoadSave_ReadWholeFile(LoadSave_FindFile(name.c_str()));
}

// Into a copy: the data file stays as it is, so that it can be read again.
std::string Unscramble(std::span<const uint8_t> stored) {
    std::string text;
    SkeletonTextKey key;
    for (uint8_t byte : stored)
        text += static_cast<char>(byte - key.Next());
    return text.c_str(); // without the zeros that may pad it
}

void SetTexture(rig::AtlasPage& page, int texture, int width, int height) {
    page.texture = texture;
    page.width = width;
    page.height = height;
    if (width > 0 && height > 0)
        page.texel = {GR_Texture_GetUMax(texture) / float(width),
                      GR_Texture_GetVMax(texture) / float(height)};
    if (texture < 0) OutputConsole.Output("The page %s of a skeleton cannot be read\n", page.name.c_str());
}

void LoadPage(rig::AtlasPage& page, const std::string& fileName) {
    const auto file = ReadGameFile(fileName);
    const ImagePixels image = file ? ReadImageToRGBA(file->data(), file->size(), false) : ImagePixels{};
    const size_t size = image ? size_t(image.width) * size_t(image.height) * sizeof(uint32_t) : 0;
    SetTexture(page, GR_Texture_CreateFromMemory(image.width, image.height, image.pixels.get(), size),
               image.width, image.height);
}

void ReportUnplayed(const char* name, const rig::Unplayed& unplayed) {
    for (const std::string& what : unplayed)
        OutputConsole.Output("Skeleton %s: not played: %s\n", name, what.c_str());
}

} // namespace

// --- loading -----------------------------------------------------------------------------------------------

CSkeletonSprite::~CSkeletonSprite() {
    for (const rig::AtlasPage& page : atlas.pages)
        GR_Texture_Free(page.texture);
}

void CSkeletonSprite::LoadFromPayload(const SkeletonPayload& payload, rig::Unplayed& unplayed) {
    atlas = rig::ReadAtlas(Unscramble(payload.atlasText), unplayed);
    for (size_t number = 0; number < atlas.pages.size() && !payload.pages.empty(); ++number) {
        const SkeletonPage& stored = payload.pages[std::min(number, payload.pages.size() - 1)];
        SetTexture(
            atlas.pages[number],
            GR_Texture_CreateFromEncoded(stored.image.data(), stored.image.size(), atlas.pages[number].name),
            stored.width, stored.height);
    }
    data = rig::ReadSkeletonData(Unscramble(payload.skeletonText), atlas, unplayed);
}

void CSkeletonSprite::LoadFromFiles(std::string_view atlasText, std::string_view skeletonText,
                                    const std::string& directory, rig::Unplayed& unplayed) {
    atlas = rig::ReadAtlas(atlasText, unplayed);
    for (rig::AtlasPage& page : atlas.pages)
        LoadPage(page, directory + page.name);
    if (!atlas.regions.empty())
        OutputConsole.Output("First region name: %s, x: %d, y: %d\n", atlas.regions[0].name.c_str(),
                             atlas.regions[0].x, atlas.regions[0].y);
    OutputConsole.Output("First page name: %s, size: %d, %d\n", atlas.pages[0].name.c_str(),
                         atlas.pages[0].width, atlas.pages[0].height);
    data = rig::ReadSkeletonData(skeletonText, atlas, unplayed);
    if (const rig::Skin* skin = data.DefaultSkin())
        OutputConsole.Output("Default skin name: %s\n", skin->name.c_str());
}

SkeletonErrors SkeletonLoadErrors;
const StartValue ErrorsAtStart(SkeletonLoadErrors);

std::shared_ptr<CSkeletonSprite> Skeleton_LoadFromPayload(const SkeletonPayload& payload,
                                                          const char* sprite) {
    try {
        auto skeleton = std::make_shared<CSkeletonSprite>();
        rig::Unplayed unplayed;
        skeleton->LoadFromPayload(payload, unplayed);
        ReportUnplayed(sprite, unplayed);
        return skeleton;
    } catch (const rig::DamagedText& damage) {
        const std::string line = std::string(77, '!') + "\n", lines = line + line;
        const std::string message =
            std::string("Spine Error Detected: ") + sprite + " - " + damage.what() + "\n";
        DebugConsole.Output("%s%s%s", lines.c_str(), message.c_str(), lines.c_str());
        SkeletonLoadErrors = {SkeletonLoadErrors.count + 1, message};
        return nullptr;
    }
}

std::shared_ptr<CSkeletonSprite> Skeleton_LoadFromFile(const char* fileName) {
    const std::string_view name = fileName;
    const auto skeletonText = ReadGameFile(fileName);
    const auto atlasText = ReadGameFile(std::string(name.substr(0, name.rfind('.'))) + ".atlas");
    if (!skeletonText || !atlasText) return nullptr;
    try {
        auto skeleton = std::make_shared<CSkeletonSprite>();
        rig::Unplayed unplayed;
        skeleton->LoadFromFiles(TextOfBytes(*atlasText), TextOfBytes(*skeletonText),
                                Path_GetDirectory(name, true), unplayed);
        ReportUnplayed(fileName, unplayed);
        return skeleton;
    } catch (const rig::DamagedText& damage) {
        OutputConsole.Output("Error: %s\n", damage.what());
        return nullptr;
    }
}

// --- what sprites and texture groups ask -------------------------------------------------------------------

std::vector<int> CSkeletonSprite::GetPageTextures() const {
    std::vector<int> textures;
    for (const rig::AtlasPage& page : atlas.pages)
        textures.push_back(page.texture);
    return textures;
}

std::vector<int> Skeleton_GetPageTextures(int index) {
    const CSprite* sprite = Sprite_Get(index);
    return sprite && sprite->skeleton ? sprite->skeleton->GetPageTextures() : std::vector<int>();
}

namespace {

InfoStruct DescribeBone(const rig::SkeletonData& data, const rig::BoneData& bone) {
    return InfoStruct()
        .Value("parent", bone.parent < 0 ? ScopedValue() : ScopedValue(data.bones[bone.parent].name.c_str()))
        .Text("name", bone.name)
        .Number("index", double(&bone - data.bones.data()))
        .Number("length", bone.length)
        .Number("x", bone.setup.x)
        .Number("y", bone.setup.y)
        .Number("rotation", bone.setup.rotation)
        .Number("scale_x", bone.setup.scaleX)
        .Number("scale_y", bone.setup.scaleY)
        .Number("shear_x", bone.setup.shearX)
        .Number("shear_y", bone.setup.shearY)
        .Number("transform_mode", int(bone.mode));
}

void AddColour(InfoStruct& info, const std::string& prefix, const rig::Colour& colour) {
    const float* channel = colour.data();
    for (const char* name : {"red", "green", "blue", "alpha"})
        info.Number((prefix + name).c_str(), *channel++);
}

InfoStruct DescribeSlot(const rig::SkeletonData& data, const rig::SlotData& slot) {
    InfoStruct info;
    info.Text("name", slot.name)
        .Number("index", double(&slot - data.slots.data()))
        .Text("bone", data.bones[slot.bone].name)
        .Text("attachment", slot.attachment);
    AddColour(info, "", slot.colour);
    info.Number("blend_mode", int(slot.blend));
    if (slot.dark) AddColour(info, "dark_", *slot.dark);
    return info;
}

} // namespace

void Skeleton_Describe(const CSkeletonSprite& skeleton, InfoStruct& info) {
    const rig::SkeletonData& data = skeleton.data;
    const auto nameOf = [](const auto& named) { return ScopedValue(named.name.c_str()); };
    info.Number("num_atlas", double(skeleton.atlas.pages.size()))
        .List("atlas_textures", skeleton.GetPageTextures(), RValue::Real)
        .Flag("premultiplied", false) // pages never are
        .List("animation_names", data.animations, nameOf)
        .List("skin_names", data.skins, nameOf)
        .List("bones", data.bones, [&](const rig::BoneData& bone) { return DescribeBone(data, bone); })
        .List("slots", data.slots, [&](const rig::SlotData& slot) { return DescribeSlot(data, slot); });
}
