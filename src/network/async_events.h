// Work that ends outside the game's step never calls game code by itself. It leaves an entry on one list, and
// once a frame the main thread turns what is finished into events, whose values game code reads from the map
// async_load. Entries are made and posted by any thread.
#pragma once

#include <atomic>
#include <cstdint>

#include "core/event_numbers.h"
#include "core/memory_manager.h"
#include "core/threads.h"

// Guards the list. Taken before DsMutex by whoever needs both. The main thread holds the two while the events
// run. Never destroyed, as threads may go on while the process ends.
extern Mutex& HttpMutex;

// The map of the event that is running, which game code reads as async_load; else -1.
extern int32_t AsyncLoadMap;

// --- events that are ready ---

// The next frame runs the event and destroys the map, and the buffer if it has one.
void AsyncEvent_Post(int map, int kind);
void AsyncEvent_PostWithBuffer(int map, int buffer, int kind);
// After an event that has brought a buffer. Leaves alone what game code has made in its place.
void AsyncEvent_FreeBuffer(int index);

// How many were ready so far, and how many of those, in the same order, are over.
extern uint32_t AsyncEventsPosted, AsyncEventsOver;

// The frame's stage: runs the events of all finished entries.
void AsyncEvent_Process();
// When the game ends: no event comes any more. After the threads that work on requests, before the maps.
void AsyncEvent_FreeAll();

// --- requests that take their time ---

extern std::atomic<int32_t> NextRequestId;

enum RequestStatus : int32_t {
    REQUEST_STARTED = 1,
    REQUEST_RECEIVING = 3, // tells game code of its progress in every frame
    REQUEST_FINISHED = 7,  // set last, by whoever did the work: the entry is then taken and deleted
};

// An entry of the list, from its constructor on until it is finished. Derive from it to add what the request
// needs; an entry that is deleted early leaves the list by itself, on the main thread.
class HTTP_REQ_CONTEXT : public EngineObject {
  public:
    // The entry is finished. Answers the event to run, none below 60, and gives it a map through `map`, which
    // is -1 at first. The map is destroyed after the event.
    using CompleteRoutine = int (*)(HTTP_REQ_CONTEXT* request, void* userData, int32_t& map);
    using Routine = void (*)(HTTP_REQ_CONTEXT* request);

    // Url, routines and user data may be null. Requests of game code go to the front of the list, events that
    // are ready to its end.
    HTTP_REQ_CONTEXT(const char* url, int dataSize, CompleteRoutine complete, Routine cleanUp, void* userData,
                     bool atEnd = false);
    virtual ~HTTP_REQ_CONTEXT();
    HTTP_REQ_CONTEXT(const HTTP_REQ_CONTEXT&) = delete;
    HTTP_REQ_CONTEXT& operator=(const HTTP_REQ_CONTEXT&) = delete;

    HTTP_REQ_CONTEXT* next = nullptr;
    HTTP_REQ_CONTEXT* previous = nullptr;
    const OwnedText url;
    const CompleteRoutine complete;
    const Routine cleanUp;       // after the event, before the entry is deleted
    Routine eachFrame = nullptr; // for owners who have to look after the request
    void* const userData;
    const bool isReadyEvent; // at the list's end
    const int32_t id;        // what game code knows the request by
    const int32_t headerMap; // for the headers of an answer; belongs to the event

    // The thread that works on the request writes these, and owns the data until the request is finished.
    std::atomic<int32_t> status = REQUEST_STARTED;
    std::atomic<int32_t> httpStatus = 200;
    std::atomic<int32_t> received = 0; // bytes in the data
    std::atomic<int32_t> contentLength = -1;
    int32_t capacity;
    OwnedBlock<uint8_t[]> data; // filled with 0xFF at first; null when no size was asked for
};
