// A sequence instance is one playing of a sequence, for one element of a layer: its head, its tree of nodes,
// and the emitters and instances of its keys. Game code can destroy the element in any event and keep the
// struct, so whoever calls game code asks afterwards whether it still plays.
#pragma once

#include "sequence/playback/eval_nodes.h"
#include "sequence/playback/track_paths.h"

class CRoom;
struct LayerSequenceElement;

struct EmitterBinding {
    void StopVoice();

    int32_t emitter = -1;
    int32_t voice = -1;
    int32_t direction = 0; // in which the head has last run since the voice began; 0 when it has only rested
    bool isSilent = false; // it could not play, and the log says why
    bool wanted = false;   // by the evaluation that is under way
};

struct InstanceBinding {
    int32_t objectOverride = -1; // to be made in place of the key's object
    int32_t instanceID = -1;
    bool owned = false;  // made for the sequence, and ends with it
    bool wanted = false; // by the evaluation that is under way
};

class CSequenceInstance final : public CSequenceBaseClass {
  public:
    static constexpr ObjectKind KIND = OBJECT_SEQUENCE_INSTANCE;
    CSequenceInstance();

    bool IsRunning() const { return !paused && !finished; }
    void SetHeadPosition(float position); // a jump, which passes no key
    void SetHeadDirection(float direction);
    void ReleaseEmitters();

    int32_t index = -1;
    int32_t elementID = -1; // -1 once it was destroyed
    int32_t sequence = -1;
    float headPosition = 0, prevHeadPosition = 0;
    float headDirection = 1, speedScale = 1, volume = 1;
    bool paused = false, finished = false;
    bool started = false;  // its keys have their emitters and instances
    bool scrolled = false; // its layer, when it was last evaluated
    bool ending = false;   // its destroy or clean-up event has begun
    TrackEvalNode* firstNode = nullptr;
    TrackPathMap<EmitterBinding> emitters;
    TrackPathMap<InstanceBinding> instances;

  private:
    void QueueReferences() override;
};

CSequenceInstance* SequenceInstance_Get(int32_t index);                             // null when there is none
CSequenceInstance* SequenceInstance_OfElement(const LayerSequenceElement* element); // null when none plays
void SequenceInstances_FreeAll();

void SequenceInstance_Pause(CSequenceInstance& instance);
void SequenceInstance_Resume(CSequenceInstance& instance);
void SequenceInstance_Play(CSequenceInstance& instance); // resumes, and rewinds one that has finished

constexpr int32_t FIRST_REPLACING_INSTANCE = 10000; // smaller replacements are objects
// The keys of `object`, with -3 those of all and with -1 none, get another object or the id of an instance,
// and what the sequence had made for them is destroyed. The other keys get the instances that they lack, on
// the layer or with -1 at depth 0.
void SequenceInstance_BindInstances(CSequenceInstance& instance, int32_t object, int32_t replacement,
                                    int32_t layer);

// Game code may add and remove elements meanwhile.
void Room_ForEachSequence(CRoom* room,
                          const std::function<void(LayerSequenceElement&, CSequenceInstance&)>& visit);
// The frame's stage: moves all heads, evaluates the tracks, and delivers messages and moments.
void SequenceInstances_Advance(CRoom* room);
