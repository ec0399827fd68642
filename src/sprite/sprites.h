// Sprites: the pictures that instances, layers, fonts and game code show, with their frames, origin, bounding
// box and collision masks. The data file's SPRT chunk fills the table, game code may add sprites, and each is
// named by its index. Frames of the data file lie on its texture pages and are never freed; frames that were
// made while the game runs keep their pixels, with a texture and a page entry of their own for each.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "core/byte_reader.h"
#include "core/memory_manager.h"
#include "graphics/images/bitmaps.h"
#include "graphics/textures/texture_pages.h"
#include "sprite/sprite_masks.h"

class CInstance;
class CNineSliceData;
class CSequence;
class CSkeletonSprite;
class Sprite_GCProxy;
struct VectorPicture;

enum SpriteType : int32_t { SPRITE_BITMAP = 0, SPRITE_VECTOR = 1, SPRITE_SKELETON = 2 };
enum SpriteSpeedType : int32_t { SPEED_PER_SECOND = 0, SPEED_PER_GAME_FRAME = 1 };

constexpr int32_t SKELETON_FRAME_COUNT = 0x7FFFFFFF; // an animation has as many frames as one asks for

// How a picture becomes a sprite while the game runs.
struct SpriteOptions {
    int32_t frames = 1; // side by side
    bool precise = false;
    bool transparent = false; // the colour of the lower left pixel is removed, and the picture's alpha lost
    bool smooth = false;
    bool preload = false;
    int32_t xOrigin = 0, yOrigin = 0;
};

class CSprite : public EngineObject {
  public:
    CSprite();
    ~CSprite();
    CSprite(const CSprite&) = delete;
    CSprite& operator=(const CSprite&) = delete;

    int32_t index = -1;
    const char* name = ""; // the table owns it
    uint64_t contents = 0; // another number, which no sprite has had, whenever it is emptied
    SpriteType type = SPRITE_BITMAP;
    int32_t frameCount = 0;
    int32_t width = 1, height = 1;
    int32_t xOrigin = 0, yOrigin = 0;
    int32_t cullRadius = 0; // from the origin to the farthest corner

    float playbackSpeed = 30;
    SpriteSpeedType playbackSpeedType = SPEED_PER_SECOND;
    CSequence* sequence = nullptr; // when its frames are played as a sequence

    BBoxMode bboxMode = BBOX_AUTOMATIC;
    SpriteBox bbox;
    bool precise = true;      // collides by its masks
    bool rotatedMask = false; // collides by its box, turned with the instance
    SpriteMasks masks;        // once a test has needed them, see UnpackMasks

    bool transparent = true;
    bool smooth = false;
    bool preload = true;

    // --- frames ---
    // A frame is drawn through its entry, which may be null. Only without entries the textures count.
    std::vector<const TPageEntry*> frameEntries;
    std::vector<int> textures;      // ids, -1 for none; only of frames made while the game runs
    std::vector<CBitmap32> bitmaps; // likewise
    std::vector<OwnedPageEntry> ownedEntries;
    bool HasFileEntries() const { return !frameEntries.empty() && ownedEntries.empty(); }
    int32_t WrapFrame(int32_t frame) const { // there must be frames
        frame %= frameCount;
        return frame < 0 ? frame + frameCount : frame;
    }

    // What game code holds as the frame's texture: the address of its entry or a texture id. The frame is
    // wrapped. -1 for none.
    int64_t GetFrameTexture(int32_t frame) const;
    SpriteBox GetFrameBounds(int32_t frame) const; // where something is to be seen

    // After a change of the bitmaps.
    void CreateTextures();
    void CreateFrameEntries();
    void ComputeBoundingBox();
    bool ReadBackFrames(); // makes the bitmaps from what is drawn; false when a frame could not be read
    void FreeTextures();
    void Free(); // back to an empty sprite without a name

    // --- changes while the game runs; what cannot be loaded answers false and changes nothing ---
    bool LoadStrip(IBitmap* image, const SpriteOptions& options);
    bool LoadFromImageData(std::span<const uint8_t> data, SpriteOptions options); // PNG, GIF or JPEG
    bool LoadFromFile(const char* fileName, const SpriteOptions& options);        // those, or a skeleton
    bool LoadFromAnyFile(const char* fileName, const SpriteOptions& options); // vector shapes too; if empty
    void Assign(const CSprite& source); // shares the frames of the data file
    // These need the pixels of the frames, which MakeEditable fetches from the texture pages.
    bool IsEditable() const { return bitmaps.size() == static_cast<size_t>(frameCount); }
    void MakeEditable();
    void AddFrame(IBitmap* image, bool removeBackground, bool smoothEdges);
    void Merge(const CSprite& source);
    void SetAlphaFromSprite(const CSprite& source);

    // --- vector and skeleton sprites ---
    std::unique_ptr<VectorPicture> vector;
    std::shared_ptr<CSkeletonSprite> skeleton; // with the instances that play it; null when it is damaged

    // --- nine slices ---
    CNineSliceData* nineSlice = nullptr;         // owned only while the collector is off
    void SetNineSlice(CNineSliceData* settings); // null for none
    bool DrawsNineSlices() const;

    // --- masks and boxes ---
    void UnpackMasks();
    void CreateMasks(); // after a change of the bitmaps
    void FreeMasks();
    // `tolerance` is the highest alpha, 0 to 255, that still counts as empty.
    void SetCollisionMask(bool separateMasks, int32_t mode, const SpriteBox& box, int32_t shape,
                          int32_t tolerance);
    void SetBBoxMode(int32_t mode);
    void SetManualBBox(const SpriteBox& box);              // only in the manual mode
    SpriteBox ScaleBBox(float xScale, float yScale) const; // around the origin

    // --- precise collision: whether solid pixels touch ---
    // With another sprite; positions are the instances' own. The second one takes whole pixels, see
    // InclusiveBBoxCollision. A sprite without masks is solid wherever its box is.
    bool PreciseCollision(const MaskPose& pose, CSprite& other, const MaskPose& otherPose);
    bool PreciseCollisionInclusive(const MaskPose& pose, CSprite& other, const MaskPose& otherPose);
    // With shapes; x and y of the pose are rounded to whole numbers. True for a sprite without masks: the
    // caller has tested the box.
    bool CollideRect(const MaskPose& pose, const SpriteBox& rectangle);
    bool CollideEllipse(const MaskPose& pose, const SpriteBox& rectangle); // which the ellipse fills
    bool CollideLine(const MaskPose& pose, int32_t x1, int32_t y1, int32_t x2, int32_t y2); // x1 <= x2
    bool CollidePoint(const MaskPose& pose, int32_t px, int32_t py);

    // --- drawing; see sprite_drawing.h for what all of it has in common ---
    void DrawInstance(CInstance* instance) const;
    void DrawInstanceSimple(CInstance* instance) const; // neither scaled, turned, coloured nor translucent
    // A rectangle of the frame, its upper left corner at (x, y). The colours go clockwise from there.
    void DrawGeneral(int32_t frame, float left, float top, float partWidth, float partHeight, float x,
                     float y, float xScale, float yScale, float angle, uint32_t colour1, uint32_t colour2,
                     uint32_t colour3, uint32_t colour4, float alpha) const;
    void DrawPart(int32_t frame, float left, float top, float partWidth, float partHeight, float x, float y,
                  float xScale, float yScale, uint32_t colour, float alpha) const;
    // Between four corners, clockwise from the upper left.
    void DrawPos(int32_t frame, float x1, float y1, float x2, float y2, float x3, float y3, float x4,
                 float y4, uint32_t colour, float alpha) const;
    // Over a rectangle, whatever the origin.
    void DrawStretched(int32_t frame, float x, float y, float targetWidth, float targetHeight,
                       uint32_t colour, float alpha) const;
    void DrawTiled(int32_t frame, float x, float y, float xScale, float yScale, bool across, bool down,
                   float areaLeft, float areaTop, float areaWidth, float areaHeight, uint32_t colour,
                   float alpha) const;
    void DrawVector(int32_t frame, float originX, float originY, float x, float y, float xScale, float yScale,
                    float angle, uint32_t colour, float alpha) const;
    void DrawVectorTiled(int32_t frame, float x, float y, float xScale, float yScale, bool across, bool down,
                         float areaLeft, float areaTop, float areaWidth, float areaHeight, uint32_t colour,
                         float alpha) const;

    // --- loading ---
    void LoadFromChunk(ByteReader record, const ByteReader& file); // the reader stands behind the name
    // Vector shapes. Data from a file of its own comes without an origin, so it is given one.
    void LoadVector(ByteReader data, int32_t newXOrigin, int32_t newYOrigin, bool fromDataFile);

  private:
    void LoadExtended(ByteReader record, const ByteReader& file, const char* spriteName);
    void LoadBitmaps(ByteReader record, const ByteReader& file, int32_t frames);
    void LoadPackedMasks(ByteReader& record);
    void LoadSkeleton(ByteReader record, const char* spriteName);
    void LoadSequence(ByteReader record, const ByteReader& file);
    void LoadNineSlice(ByteReader record);
    void LoadEntries(ByteReader& record, const ByteReader& file, int32_t count);
    bool LoadVectorFromFile(const char* fileName, int32_t newXOrigin, int32_t newYOrigin);

    void Empty(); // keeps its place and its name
    void AppendFrames(std::vector<CBitmap32> frames);
    void RebuildFromBitmaps();
    void ComputeCullRadius();
    void FitBoundingBox();
    void FitBoxToShapes();
    void CropEntries();
    void DetachNineSlice();

    std::span<const uint8_t> packedMasks; // in the data file, one bit for each pixel
    int32_t packedMaskCount = 0;
    Sprite_GCProxy* nineSliceProxy = nullptr; // while the collector is on
};

// --- the table ---
void Sprite_Init();
bool Sprite_Load(ByteReader chunk, const ByteReader& file);
void Sprite_InitTextures(); // once the graphics device is there
void Sprite_FreeAll();

CSprite* Sprite_Get(int32_t index); // null when there is none
bool Sprite_Exists(int32_t index);
int32_t Sprite_Find(const char* name);     // -1 when there is none
const char* Sprite_GetName(int32_t index); // "<undefined>" when there is none
int32_t Sprite_Count();                    // without the empty places
int32_t Sprite_TableSize();                // one more than the highest index
bool Sprite_Delete(int32_t index);
int32_t Sprite_Append(std::unique_ptr<CSprite> sprite); // gives it a name; answers its index
CSprite* Sprite_GetOrRefill(int32_t index); // an empty place gets an empty sprite; null outside the table

// A saved game may show sprites that only the run which saved it had made. Until the game has them again,
// drawing them shows nothing, where any other missing sprite is a runtime error.
void Sprite_NoteLost(int32_t index);
bool Sprite_IsLost(int32_t index);

// From 0 up to the length, as frames that run on in a circle; unchanged when the length is not above 0.
float Sprite_WrapFrame(float position, float length);
