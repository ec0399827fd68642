#include "network/async_events.h"

#include <atomic>
#include <cstring>
#include <utility>

#include "data/buffers/buffer_table.h"
#include "data/structures/ds_maps.h"
#include "network/http/http_requests.h"
#include "network/upcalls.h"

Mutex& HttpMutex = *new Mutex("HttpMutex");
int32_t AsyncLoadMap = -1;
std::atomic<uint64_t> AsyncEventsPosted = 0, AsyncEventsOver = 0;
std::atomic<int32_t> NextRequestId = 0;

// --- the list ---

namespace {

HTTP_REQ_CONTEXT* Head = nullptr;
HTTP_REQ_CONTEXT* Tail = nullptr;

// The links that lead to the entry's place, from before and from behind.
HTTP_REQ_CONTEXT*& LinkFromBefore(HTTP_REQ_CONTEXT& entry) {
    return entry.previous ? entry.previous->next : Head;
}
HTTP_REQ_CONTEXT*& LinkFromBehind(HTTP_REQ_CONTEXT& entry) {
    return entry.next ? entry.next->previous : Tail;
}

void Unlink(HTTP_REQ_CONTEXT& entry) {
    if (LinkFromBefore(entry) != &entry) return;
    LinkFromBefore(entry) = entry.next;
    LinkFromBehind(entry) = entry.previous;
    entry.next = entry.previous = nullptr;
}

int ForEvent(int index) {
    ScopedLock lock(DsMutex);
    if (CDS_Map* map = DsMaps.Get(index)) map->belongsToEvent = true;
    return index;
}

// Leaves alone what game code has made in its place. Unlike DsMap_Destroy never an error, as destructors need
// it.
void DestroyMap(int index) {
    ScopedLock lock(DsMutex);
    const CDS_Map* map = DsMaps.Get(index);
    if (map && map->belongsToEvent) DsMaps.Take(index);
}

OwnedBlock<uint8_t[]> NewData(int size) {
    OwnedBlock<uint8_t[]> data(size > 0 ? static_cast<uint8_t*>(MemoryManager_Alloc(size, false)) : nullptr);
    if (data) std::memset(data.get(), 0xFF, size);
    return data;
}

} // namespace

HTTP_REQ_CONTEXT::HTTP_REQ_CONTEXT(const char* url, int dataSize, CompleteRoutine complete, Routine cleanUp,
                                   void* userData, bool atEnd)
    : url(String_Duplicate(url)), complete(complete), cleanUp(cleanUp), userData(userData),
      isReadyEvent(atEnd), id(NextRequestId++), headerMap(ForEvent(DsMap_Create())), data(NewData(dataSize)) {
    capacity = data ? dataSize : 0;
    ScopedLock lock(HttpMutex);
    previous = atEnd ? Tail : nullptr;
    next = atEnd ? nullptr : Head;
    LinkFromBefore(*this) = this;
    LinkFromBehind(*this) = this;
    AsyncEventsPosted += isReadyEvent;
}

HTTP_REQ_CONTEXT::~HTTP_REQ_CONTEXT() {
    ScopedLock lock(HttpMutex);
    Unlink(*this);
    AsyncEventsOver += isReadyEvent;
    DestroyMap(headerMap);
}

// --- events that are ready ---

namespace {

class ReadyEvent final : public HTTP_REQ_CONTEXT {
  public:
    ReadyEvent(int map, int buffer, int kind)
        : HTTP_REQ_CONTEXT(nullptr, 0, Complete, nullptr, nullptr, true), map(ForEvent(map)), buffer(buffer),
          kind(kind) {
        status = REQUEST_FINISHED; // from here on the main thread may delete it
    }
    ~ReadyEvent() override {
        DestroyMap(map); // which is still there if the event never came
        AsyncEvent_FreeBuffer(buffer);
    }

  private:
    static int Complete(HTTP_REQ_CONTEXT* request, void*, int32_t& map) {
        auto* event = static_cast<ReadyEvent*>(request);
        if (IBuffer* eventBuffer = Buffer_Get(event->buffer)) eventBuffer->belongsToEvent = true;
        map = std::exchange(event->map, -1);
        return event->kind;
    }

    int32_t map;
    const int32_t buffer; // -1 for none
    const int32_t kind;
};

} // namespace

void AsyncEvent_FreeBuffer(int index) {
    const IBuffer* buffer = Buffer_Get(index);
    if (buffer && buffer->belongsToEvent) Buffer_Free(index);
}

void AsyncEvent_PostWithBuffer(int map, int buffer, int kind) { new ReadyEvent(map, buffer, kind); }
void AsyncEvent_Post(int map, int kind) { AsyncEvent_PostWithBuffer(map, -1, kind); }

// --- the frame's stage ---

namespace {

// Runs one event with its map, if there is one, and destroys the map whatever happens.
void RunEvent(int kind, int32_t map) {
    struct LoadedMap {
        explicit LoadedMap(int32_t index) { AsyncLoadMap = ForEvent(index); }
        ~LoadedMap() {
            DestroyMap(AsyncLoadMap);
            AsyncLoadMap = -1;
        }
    } loaded(map);
    if (kind >= ASYNC_IMAGE_LOADED) Run_DispatchAsyncEvent(kind);
}

void TellProgress(const HTTP_REQ_CONTEXT& request) {
    RunEvent(ASYNC_HTTP, DsMap_CreateWithValues({{"id", request.id},
                                                 {"status", 1},
                                                 {"url", request.url.get()},
                                                 {"contentLength", request.contentLength.load()},
                                                 {"sizeDownloaded", request.received.load()}}));
}

void Delete(HTTP_REQ_CONTEXT* request) {
    if (request->cleanUp) request->cleanUp(request);
    delete request;
}

void Finish(HTTP_REQ_CONTEXT* request) {
    Unlink(*request);
    struct Deletion {
        ~Deletion() { Delete(request); } // also when game code fails
        HTTP_REQ_CONTEXT* request;
    } deletion{request};
    int32_t map = -1;
    int kind = request->complete ? request->complete(request, request->userData, map) : 0;
    RunEvent(kind, map);
}

// What an event asks for is served in the same frame, but only so often: a game that answers every failed
// save with another try must still come to its next frame.
constexpr int MOST_FOLLOW_UPS = 100;

} // namespace

void AsyncEvent_Process() {
    Http_ReapThreads();
    ScopedLock requests(HttpMutex);
    ScopedLock maps(DsMutex);
    const int32_t firstFollowUp = NextRequestId;
    int followUps = 0;
    for (HTTP_REQ_CONTEXT* request = Head; request;) {
        const bool isFollowUp = request->id >= firstFollowUp;
        if (isFollowUp && followUps == MOST_FOLLOW_UPS) {
            request = request->next;
            continue;
        }
        if (request->eachFrame) request->eachFrame(request);
        if (request->status == REQUEST_FINISHED) {
            followUps += isFollowUp;
            Finish(request);
            request = Head; // whatever the event has done to the list
            continue;
        }
        if (request->status == REQUEST_RECEIVING && request->complete) TellProgress(*request);
        request = request->next;
    }
}

void AsyncEvent_FreeAll() {
    ScopedLock lock(HttpMutex);
    while (Head)
        Delete(Head);
    NextRequestId = 0;
}
