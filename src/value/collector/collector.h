// The garbage collector: five generations, marked a little in every frame, so that games never stop for it.
// It runs on the main thread at the end of a step, when no game code is running; a second thread frees the
// large batches that it finds. Whoever stores a reference to an array or object in another object tells it,
// by GC_WriteBarrier or by copying values while the container is the current owner; a reference that it was
// not told of may be freed under its holder.
#pragma once

#include <cstdint>

#include "value/collector/object_table.h"
#include "value/objects/script_object.h"

// --- for everybody who stores references ---

namespace collector_detail {
extern WZObjectBase* Owner;
void NoteReference(WZObjectBase& container, WZObjectBase& value);
} // namespace collector_detail

// `container` now refers to `value`. Either may be null.
inline void GC_WriteBarrier(WZObjectBase* container, WZObjectBase* value) {
    if (container && value) collector_detail::NoteReference(*container, *value);
}

// The object that values are being copied into; null when there is none.
inline WZObjectBase* GC_GetOwner() { return collector_detail::Owner; }

// Makes an object the owner until the scope ends. The interpreter keeps some on its stack, so it is small.
class OwnerScope {
  public:
    explicit OwnerScope(WZObjectBase* owner) : before(collector_detail::Owner) {
        collector_detail::Owner = owner;
    }
    ~OwnerScope() { collector_detail::Owner = before; }
    OwnerScope(const OwnerScope&) = delete;
    OwnerScope& operator=(const OwnerScope&) = delete;

  private:
    WZObjectBase* before;
};

// The same for code that cannot hold a scope. Pops that find nothing do nothing.
void GC_PushOwner(WZObjectBase* owner);
void GC_PopOwner(int count = 1);

// --- for GCMark overrides ---
void GC_QueueMark(WZObjectBase* object); // null does nothing
void GC_QueueMark(const RValue* values, int count);

// --- for the life of single objects, which script_object.h takes care of ---
void GC_RegisterObject(WZObjectBase* object);
void GC_ForgetObject(WZObjectBase* object); // before it is released without a collection

// Static pointers to objects that live as long as the game: cleared when the collector shuts down.
void GC_ClearAtShutdown(WZObjectBase*& holder);

// --- the game's life ---

// "-headless" switches the collector off before anything is loaded. Resources then own their objects.
extern bool GC_On;

// Objects that are made while the game loads are born old.
void GC_SetBirthGeneration(int generation);
int GC_GetCurrentGeneration();

// One step: -1 goes on with the running cycle, or begins the next one, within the frame's budget. A
// generation runs a whole cycle up to it.
void GC_CollectGenerations(int generation);
void GC_Collect(); // everything, now
void GC_Shutdown();
void GC_ResetGenerations();

// From the start of the first room to the end of the game, dying objects may call their dispose methods.
void GC_SetGameRunning(bool running);
bool GC_IsGameRunning();

// --- settings and figures ---
void GC_Request(); // the next step runs a whole cycle
void GC_SetEnabled(bool enabled);
bool GC_IsEnabled();
void GC_SetTargetFrameTime(int64_t microseconds);
int64_t GC_GetTargetFrameTime();
void GC_SetMultithreaded(bool multithreaded);

struct GCStatistics {
    int objectsTouched = 0; // of the cycle that the last step completed, else 0
    int objectsCollected = 0;
    int64_t traversalTime = 0;  // microseconds
    int64_t collectionTime = 0; // microseconds that the collector thread last spent
    int frame = 0;
    int generationCollected = 0;
    int objectsInGeneration[GC_GENERATION_COUNT] = {};
};
GCStatistics GC_GetStatistics();
