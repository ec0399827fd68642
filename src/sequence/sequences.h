// Sequences: tracks over a length of frames, with messages and moments that reach game code. Those of the
// data file and those that game code makes stand in one table, by which rooms and keys name them; the
// sequence of a sprite stands in none. What plays one is in playback/.
#pragma once

#include "room/animation/sequence_heads.h"
#include "sequence/model/tracks.h"

// The members of a sequence that may hold a function. The data file numbers them in this order.
enum SequenceEvent {
    SEQUENCE_CREATE,
    SEQUENCE_DESTROY,
    SEQUENCE_CLEAN_UP,
    SEQUENCE_STEP,
    SEQUENCE_STEP_BEGIN,
    SEQUENCE_STEP_END,
    SEQUENCE_ASYNC_SYSTEM,
    SEQUENCE_BROADCAST_MESSAGE, // only game code sets this one
};
constexpr const char* SEQUENCE_EVENT_MEMBERS[] = {
    "event_create",     "event_destroy",  "event_clean_up",     "event_step",
    "event_step_begin", "event_step_end", "event_async_system", "event_broadcast_message"};

class CSequence final : public CSequenceBaseClass {
  public:
    static constexpr ObjectKind KIND = OBJECT_SEQUENCE;
    CSequence();

    bool CountsPerSecond() const { return playbackSpeedType == 0; } // otherwise per step of the game
    CSequenceBaseTrack* GetFramesTrack() const;                     // of a sprite; null when it has none

    int32_t index = 0;
    std::string name;
    int32_t loopmode = PLAY_ONCE; // with any other than a SequencePlaybackMode, the head just runs on
    float playbackSpeed = 30;
    int32_t playbackSpeedType = 0;
    float length = 0;
    float xorigin = 0, yorigin = 0;
    float volume = 1;
    bool fromDataFile = false;
    CKeyFrameStore* const messageEventKeyframes;
    CKeyFrameStore* const momentKeyframes;
    TrackList tracks;
    std::vector<std::pair<SequenceEvent, int>> eventFunctions; // ids, until Sequence_Prepare binds them

  private:
    void QueueReferences() override;
};

extern SequenceSlots<CSequence> SequenceTable;

CSequence* Sequence_Create();
void Sequence_Destroy(CSequence* sequence); // what plays it stands still from then on
inline CSequence* Sequence_Get(int32_t index) { return SequenceTable.Get(index); }
bool Sequence_Exists(int32_t index);
int32_t Sequence_Find(const char* name);  // -1 when there is none
const char* Sequence_Name(int32_t index); // null for none
// A struct, a name or an index. Null when it names none.
CSequence* Sequence_FromValue(const RValue* args, int index);

// The end of a game: sequences, whatever plays them, and curves. No game code runs.
void Sequence_FreeAll();

float Sequence_GetFramesPerSecond(const CSequence& sequence); // also of one that counts by the game's steps
// How many frames pass at a speed, by the second or by the step, in one frame of a sequence. One that stands
// still leaves all within it at its own pace.
float Sequence_InFramesOf(const CSequence& outer, float speed, bool countsPerSecond);
// How many frames of a nested sequence, or of that of a sprite.
inline float Sequence_GetNestedRate(const CSequence& nested, const CSequence& outer) {
    return Sequence_InFramesOf(outer, nested.playbackSpeed, nested.CountsPerSecond());
}
// Where a head stands that has run so far from the beginning.
float Sequence_WrapTime(const CSequence& sequence, float time);
// How it gets from one such time to another.
HeadTravel Sequence_TravelBetween(const CSequence& sequence, float from, float to);
