// Paths: lines through the room that instances follow and planners fill. A path keeps the points as they were
// given; from them it computes a line, straight or smooth, which says for every fraction of its length where
// that is. The data file's PATH chunk fills the table of paths, game code may change all of them. A path's
// index never changes, and is not used again.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class ByteReader;
class RecordAllowance;

struct PathPoint {
    float x = 0, y = 0;
    float speed = 100; // in percent of the speed that the instance follows it with
};

enum PathKind : int32_t {
    PATH_STRAIGHT = 0,
    PATH_SMOOTH = 1
}; // data files may hold others, which are straight

class CPath {
  public:
    explicit CPath(std::string name) : name(std::move(name)) {}

    // --- the points as given. What concerns a point that does not exist does nothing ---
    int32_t AddPoint(const PathPoint& point);                // answers its index
    void InsertPoint(int32_t index, const PathPoint& point); // before this one
    void ChangePoint(int32_t index, const PathPoint& point);
    void DeletePoint(int32_t index);
    void Clear(); // kind, closed and precision stay
    void Append(const CPath& other);
    void Assign(const CPath& source); // all but the name
    int32_t GetNumber() const { return static_cast<int32_t>(points.size()); }
    PathPoint GetPoint(int32_t index) const; // (0, 0) with speed 1 when there is none

    void SetKind(int32_t value);
    void SetClosed(bool value);
    void SetPrecision(int32_t value); // 0 to 8: how finely a smooth line is divided
    int32_t GetKind() const { return kind; }
    bool GetClosed() const { return closed; }
    int32_t GetPrecision() const { return precision; }

    // --- all points at once, the last four around the middle of the box that holds them ---
    void Shift(float x, float y);
    void Reverse();
    void Flip();   // upside down
    void Mirror(); // left to right
    void Rotate(float degrees);
    void Rescale(float xScale, float yScale);

    // --- the computed line ---
    float GetLength() const { return line.empty() ? 0 : line.back().length; }
    PathPoint GetPosition(float fraction) const; // (0, 0) with speed 100 on a path without points
    // From (x, y) on, or where it lies. In the current colour.
    void Draw(float x, float y, bool absolute) const;

    void LoadFromChunk(ByteReader record, RecordAllowance& allowance);

    const std::string name;

  private:
    struct LinePoint : PathPoint {
        float length; // of the line up to here
    };

    void Compute();
    void ComputeSmooth();
    void Subdivide(int32_t depth, const PathPoint& from, const PathPoint& control, const PathPoint& to);
    void AddToLine(const PathPoint& point);
    template<class Change> void TransformAroundCentre(Change change);
    PathPoint GetCentre() const;

    std::vector<PathPoint> points;
    std::vector<LinePoint> line;
    int32_t kind = PATH_STRAIGHT;
    int32_t precision = 4;
    bool closed = true;
};

// --- the table ---
void Path_Init(); // before a game is loaded
bool Path_Load(ByteReader chunk, const ByteReader& file);
void Path_FreeAll();

CPath* Path_Get(int32_t index); // null when there is none
// The same for those who run game code meanwhile, which may delete it.
std::shared_ptr<CPath> Path_Hold(int32_t index);
bool Path_Exists(int32_t index);
int32_t Path_CountUsed();
int32_t Path_Find(const char* name);     // -1 when there is none
const char* Path_GetName(int32_t index); // "<undefined>" when there is none

int32_t Path_Add();
int32_t Path_Duplicate(int32_t index); // -1 when there is none
// Makes one path a copy of another; the number of a deleted path may be filled again. Answers whether it did.
bool Path_Assign(int32_t destination, int32_t source);
bool Path_Delete(int32_t index);
