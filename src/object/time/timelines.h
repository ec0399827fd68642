// Timelines: moments on a time scale, each with code that an instance runs when its own timeline position
// passes the moment. They come from the data file's TMLN chunk or are put together by game code.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "object/objects.h"

class ByteReader;
class RecordAllowance;

class CTimeLine {
  public:
    // Runs an event's code, or a script, or nothing.
    struct Moment {
        int32_t step;
        int32_t script = -1;
        std::unique_ptr<ObjectEvent> event;
    };

    explicit CTimeLine(std::string name) : name(std::move(name)) {}
    ~CTimeLine() { Clear(); }

    int GetCount() const { return static_cast<int>(moments.size()); }
    int GetMomentTime(int index) const; // 0 when there is no such moment
    const Moment* GetMoment(int index) const;
    int FindMoment(int32_t step) const;  // -1 when there is none at exactly this step
    int FindFrom(double position) const; // the first moment at or after the position; the count if none is
    int FindBack(double position) const; // the last moment at or before it; -1 if none is

    // These two do nothing when there is a moment at that step already.
    void AddMoment(int32_t step, std::unique_ptr<ObjectEvent> event);
    void AddMomentScript(int32_t step, int32_t script);
    void SetMomentScript(int32_t step, int32_t script); // only if there is one
    void DeleteMoment(int32_t step);
    void Clear();
    void LoadFromChunk(ByteReader record, const ByteReader& file, RecordAllowance& allowance);

    const std::string name;

  private:
    void Insert(Moment moment);
    static void Retire(Moment& moment);

    std::vector<Moment> moments; // in ascending order
};

void TimeLine_Init();
bool TimeLine_Load(ByteReader chunk, const ByteReader& file);
void TimeLine_FreeAll();

CTimeLine* TimeLine_Get(int index); // null when there is none
bool TimeLine_Exists(int index);
int TimeLine_Find(const char* name);     // -1 when there is none
const char* TimeLine_GetName(int index); // "<undefined>" when there is none
int TimeLine_Count();                    // places, the empty ones included
int TimeLine_CountUsed();
int TimeLine_Add();
bool TimeLine_Delete(int index); // the others keep their numbers

void TimeLine_StepInstances(); // the frame's timeline stage
