// Reads sprites from the data file. Their records came in three shapes over time: the oldest holds pictures
// only, later ones say themselves what kind of sprite follows, and games with layers add how it is played.
#include "core/game_format.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/skeleton_payload.h"
#include "sprite/sprites.h"
#include "sprite/upcalls.h"
#include "sprite/vector/vector_reading.h"
#include "value/conversions.h"

namespace {

constexpr int32_t EXTENDED_RECORD = -1; // in the place of the frame count
enum RecordVersion { WITH_SEQUENCE = 2, WITH_NINE_SLICE = 3 };
enum CollisionKind { COLLISION_PRECISE = 1, COLLISION_ROTATED = 2 };

} // namespace

void CSprite::LoadFromChunk(ByteReader record, const ByteReader& file) {
    Free();
    const uint32_t nameOffset = record.At(record.Position() - sizeof(uint32_t)).ReadUInt32();
    width = record.ReadInt32();
    height = record.ReadInt32();
    if (width < 0 || height < 0) record.Fail("a sprite cannot have a negative size");
    for (float* side : {&bbox.left, &bbox.right, &bbox.bottom, &bbox.top})
        *side = static_cast<float>(record.ReadInt32());
    transparent = record.ReadBool32();
    smooth = record.ReadBool32();
    preload = record.ReadBool32();
    bboxMode = static_cast<BBoxMode>(record.ReadInt32());
    const int32_t collision = record.ReadInt32();
    precise = collision == COLLISION_PRECISE;
    rotatedMask = collision == COLLISION_ROTATED;
    xOrigin = record.ReadInt32();
    yOrigin = record.ReadInt32();

    int32_t frames = record.ReadInt32();
    if (frames == EXTENDED_RECORD)
        return LoadExtended(record, file, nameOffset ? file.TextAt(nameOffset) : "");
    if (LayersEnabled && frames == 0) frames = record.ReadInt32();
    LoadBitmaps(record, file, frames);
}

void CSprite::LoadExtended(ByteReader record, const ByteReader& file, const char* spriteName) {
    const int32_t version = record.ReadInt32();
    const int32_t kind = record.ReadInt32();
    uint32_t sequenceOffset = 0, nineSliceOffset = 0;
    if (LayersEnabled) {
        playbackSpeed = record.ReadFloat();
        playbackSpeedType = static_cast<SpriteSpeedType>(record.ReadInt32());
        if (version >= WITH_SEQUENCE) sequenceOffset = record.ReadUInt32();
        if (version >= WITH_NINE_SLICE) nineSliceOffset = record.ReadUInt32();
    }

    switch (kind) {
    case SPRITE_BITMAP: {
        const int32_t frames = LayersEnabled ? record.ReadInt32() : 0; // before the reader is copied
        LoadBitmaps(record, file, frames);
        break;
    }
    case SPRITE_VECTOR:
        if (record.ReadInt32() >= VECTOR_PAGES) LoadEntries(record, file, record.ReadCount(sizeof(uint32_t)));
        LoadVector(record, xOrigin, yOrigin, true);
        break;
    case SPRITE_SKELETON:
        LoadSkeleton(record, spriteName);
        break;
    default:
        record.Fail("there is no such kind of sprite");
    }
    if (sequenceOffset) LoadSequence(file.At(sequenceOffset), file);
    if (nineSliceOffset) LoadNineSlice(file.At(nineSliceOffset));
}

// --- pictures ----------------------------------------------------------------------------------------------

void CSprite::LoadBitmaps(ByteReader record, const ByteReader& file, int32_t frames) {
    if (frames < 0) record.Fail("a sprite cannot have a negative number of frames");
    LoadEntries(record, file, frames);
    frameCount = frames;
    LoadPackedMasks(record);
    ComputeCullRadius();
}

void CSprite::LoadEntries(ByteReader& record, const ByteReader& file, int32_t count) {
    for (int32_t frame = 0; frame < count; ++frame)
        frameEntries.push_back(TexturePage_At(file, record.ReadUInt32()));
}

void CSprite::LoadPackedMasks(ByteReader& record) {
    const size_t bytesPerMask = (static_cast<size_t>(width) + 7) / 8 * static_cast<size_t>(height);
    if (bytesPerMask == 0) return;
    packedMaskCount = record.ReadCount(bytesPerMask);
    const size_t size = bytesPerMask * static_cast<size_t>(packedMaskCount);
    packedMasks = {record.ReadBytes(size), size};
}

// --- skeletons ---------------------------------------------------------------------------------------------

void CSprite::LoadSkeleton(ByteReader record, const char* spriteName) {
    type = SPRITE_SKELETON;
    frameCount = SKELETON_FRAME_COUNT;
    enum { FIRST_WITH_PAGES = 2, LAST = 3 };
    const int32_t version = record.ReadInt32();
    if (version > LAST) return;
    record.Skip(sizeof(uint32_t));
    const uint32_t skeletonLength = record.ReadUInt32();
    const uint32_t atlasLength = record.ReadUInt32();

    SkeletonPayload payload;
    const auto readTexts = [&] {
        payload.skeletonText = {record.ReadBytes(skeletonLength), skeletonLength};
        payload.atlasText = {record.ReadBytes(atlasLength), atlasLength};
    };
    if (version < FIRST_WITH_PAGES) {
        const uint32_t imageLength = record.ReadUInt32();
        SkeletonPage page{record.ReadInt32(), record.ReadInt32(), {}};
        readTexts();
        page.image = {record.ReadBytes(imageLength), imageLength};
        payload.pages = {page};
    } else {
        constexpr size_t PAGE_HEAD = 3 * sizeof(uint32_t);
        payload.pages.resize(record.ReadCount(PAGE_HEAD));
        readTexts();
        for (SkeletonPage& page : payload.pages) {
            page.width = record.ReadInt32();
            page.height = record.ReadInt32();
            const uint32_t imageLength = record.ReadUInt32();
            page.image = {record.ReadBytes(imageLength), imageLength};
        }
    }
    skeleton = Skeleton_LoadFromPayload(payload, spriteName);
}

// --- what a sprite may carry besides -----------------------------------------------------------------------

void CSprite::LoadSequence(ByteReader record, const ByteReader& file) {
    record.Skip(sizeof(uint32_t));
    SequenceOrigin origin;
    sequence = Sequence_LoadForSprite(record, file, origin);
    if (!sequence) return;
    xOrigin = Real_ToInt32(origin.x);
    yOrigin = Real_ToInt32(origin.y);
}

void CSprite::LoadNineSlice(ByteReader record) {
    constexpr size_t WORDS = 10;
    ByteReader block = record.ReadBlock(WORDS * sizeof(uint32_t), "nine slices"); // all there, or no settings
    auto* settings = new CNineSliceData();
    for (int32_t* slice : {&settings->left, &settings->top, &settings->right, &settings->bottom})
        *slice = block.ReadInt32();
    settings->enabled = block.ReadBool32();
    for (int32_t& mode : settings->tileModes)
        mode = block.ReadInt32();
    SetNineSlice(settings);
}
