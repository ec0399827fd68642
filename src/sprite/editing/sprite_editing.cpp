// Gives sprites their frames while the game runs: from pictures, from files and from other sprites.
#include <algorithm>

#include "core/consoles.h"
#include "core/text/text_encodings.h"
#include "files/disk_paths.h"
#include "files/load_save.h"
#include "graphics/images/image_files.h"
#include "graphics/textures/textures.h"
#include "script/errors.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprites.h"
#include "sprite/upcalls.h"

namespace {

// Without the removal of its background a picture keeps its own alpha.
CBitmap32 Convert(IBitmap* image, bool transparent, bool smooth) {
    return CBitmap32::Load(image, transparent, transparent && smooth, !transparent);
}

// Lends out the pixels of a file as they were decoded: copying a large picture takes about as long.
class DecodedBitmap final : public IBitmap {
  public:
    explicit DecodedBitmap(const ImagePixels& image) : image(image) {}
    void SetWidth(int) override {}
    int GetWidth() const override { return image.width; }
    void SetHeight(int) override {}
    int GetHeight() const override { return image.height; }
    void SetFormat(int) override {}
    int GetFormat() const override { return BITMAP_32_BITS; }
    uint8_t* Lock(int row, size_t* stride) override {
        const size_t width = size_t(image.width);
        if (stride) *stride = width * 4;
        if (row < 0 || row >= image.height) return nullptr;
        return reinterpret_cast<uint8_t*>(&image.pixels[size_t(row) * width]);
    }
    void Unlock() override {}

  private:
    const ImagePixels& image;
};

bool HasExtension(const char* name, const char* extension) {
    return UTF8_CompareNoCase(Path_GetExtension(name).c_str(), extension) == 0;
}

} // namespace

// Page entries count in 16 bits.
bool Sprite_CanHaveFrame(int32_t width, int32_t height) {
    if (width >= 1 && height >= 1 && width <= INT16_MAX && height <= INT16_MAX) return true;
    OutputConsole.Output("A sprite cannot have frames of %d x %d pixels\n", width, height);
    return false;
}

void CSprite::RebuildFromBitmaps() {
    frameCount = static_cast<int32_t>(bitmaps.size());
    // Games record animations frame by frame, so those from before keep their textures.
    for (size_t frame = textures.size(); frame < bitmaps.size(); ++frame)
        textures.push_back(GR_Texture_CreateFromBitmap32(&bitmaps[frame]));
    CreateFrameEntries();
    ComputeBoundingBox();
    CreateMasks();
}

// --- pictures ----------------------------------------------------------------------------------------------

bool CSprite::LoadStrip(IBitmap* image, const SpriteOptions& options) {
    CBitmap32 strip = Convert(image, options.transparent, options.smooth);
    if (!strip.IsValid()) {
        OutputConsole.Output("CSprite::LoadStrip :: Unable to load sprite data\n");
        return false;
    }
    const int32_t count = std::max(1, options.frames), frameWidth = strip.GetWidth() / count;
    if (!Sprite_CanHaveFrame(frameWidth, strip.GetHeight())) return false;

    Empty();
    width = frameWidth;
    height = strip.GetHeight();
    precise = options.precise;
    transparent = options.transparent;
    smooth = options.smooth;
    preload = options.preload;
    xOrigin = options.xOrigin;
    yOrigin = options.yOrigin;
    if (count == 1)
        bitmaps.push_back(std::move(strip));
    else
        for (int32_t frame = 0; frame < count; ++frame)
            bitmaps.push_back(CBitmap32::Part(strip, frame * width, 0, width, height));
    RebuildFromBitmaps();
    return true;
}

bool CSprite::LoadFromImageData(std::span<const uint8_t> data, SpriteOptions options) {
    const ImagePixels image = ReadImage(data.data(), data.size());
    if (!image) return false;
    options.preload = true; // whatever the game asks for
    DecodedBitmap bitmap(image);
    return LoadStrip(&bitmap, options);
}

// --- files -------------------------------------------------------------------------------------------------

bool CSprite::LoadFromFile(const char* fileName, const SpriteOptions& options) {
    if (auto loaded = HasExtension(fileName, ".json") ? Skeleton_LoadFromFile(fileName) : nullptr) {
        Empty();
        type = SPRITE_SKELETON;
        frameCount = SKELETON_FRAME_COUNT;
        skeleton = std::move(loaded);
        return true;
    }
    const auto data = LoadSave_ReadWholeFile(LoadSave_FindFile(fileName));
    return data && LoadFromImageData(*data, options);
}

bool CSprite::LoadVectorFromFile(const char* fileName, int32_t newXOrigin, int32_t newYOrigin) {
    const auto data = LoadSave_ReadWholeFile(LoadSave_FindFile(fileName));
    if (!data) return false;
    try {
        LoadVector(ByteReader(*data, "vector sprite"), newXOrigin, newYOrigin, false);
        return true;
    } catch (const DamagedData& damage) {
        OutputConsole.Output("%s is damaged: %s\n", fileName, damage.what());
        return false;
    }
}

bool CSprite::LoadFromAnyFile(const char* fileName, const SpriteOptions& options) {
    return HasExtension(fileName, ".wzs") ? LoadVectorFromFile(fileName, options.xOrigin, options.yOrigin)
                                          : LoadFromFile(fileName, options);
}

// --- more frames -------------------------------------------------------------------------------------------

void CSprite::AppendFrames(std::vector<CBitmap32> frames) {
    if (frames.empty()) return;
    if (frameCount == 0) {
        width = frames[0].GetWidth();
        height = frames[0].GetHeight();
    }
    if (!Sprite_CanHaveFrame(width, height)) return;
    for (CBitmap32& frame : frames) {
        frame.Resize(width, height);
        bitmaps.push_back(std::move(frame));
    }
    RebuildFromBitmaps();
}

void CSprite::AddFrame(IBitmap* image, bool removeBackground, bool smoothEdges) {
    CBitmap32 frame = Convert(image, removeBackground, smoothEdges);
    if (frame.IsValid()) AppendFrames({std::move(frame)});
}

void CSprite::Merge(const CSprite& source) {
    if (!IsEditable())
        return Error_Raise("sprite_merge() requires the destination sprite to have been duplicated");
    if (!source.IsEditable())
        return Error_Raise("sprite_merge() requires the source sprite to have been duplicated");
    AppendFrames(source.bitmaps);
}

void CSprite::SetAlphaFromSprite(const CSprite& source) {
    if (source.frameCount == 0) return;
    if (!IsEditable() || !source.IsEditable())
        return Error_Raise("sprite_set_alpha_from_sprite() requires the %s sprite to have been duplicated",
                           IsEditable() ? "source" : "destination");
    for (size_t frame = 0; frame < bitmaps.size(); ++frame)
        bitmaps[frame].SetAlphaFrom(source.bitmaps[frame % source.bitmaps.size()]);
    CreateTextures();
    CreateFrameEntries();
}

// --- copies ------------------------------------------------------------------------------------------------

void CSprite::Assign(const CSprite& source) {
    if (source.type != SPRITE_BITMAP || &source == this) return;
    Empty();
    width = source.width;
    height = source.height;
    bbox = source.bbox;
    bboxMode = source.bboxMode;
    transparent = source.transparent;
    smooth = source.smooth;
    preload = source.preload;
    precise = source.precise;
    rotatedMask = source.rotatedMask;
    masks = source.masks;
    packedMasks = source.packedMasks;
    packedMaskCount = source.packedMaskCount;
    xOrigin = source.xOrigin;
    yOrigin = source.yOrigin;
    frameCount = source.frameCount;
    cullRadius = source.cullRadius;
    if (source.HasFileEntries()) frameEntries = source.frameEntries;
    bitmaps = source.bitmaps;
    CreateTextures();
    CreateFrameEntries();
    if (source.nineSlice) SetNineSlice(source.nineSlice->Clone());
}

void CSprite::MakeEditable() {
    if (IsEditable()) return;
    if (!ReadBackFrames()) return bitmaps.clear();
    frameEntries.clear();
    CreateTextures();
    CreateFrameEntries();
}
