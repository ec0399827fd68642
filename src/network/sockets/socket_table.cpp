#include "network/sockets/socket_table.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/consoles.h"
#include "network/async_events.h"
#include "network/sockets/reliable_udp.h"

Mutex& SocketMutex = *new Mutex("SocketMutex");
uint64_t EventsAnswered = 0;

namespace {

// Holds one of the three, or none.
struct SocketSlot {
    std::unique_ptr<wzSocket> socket;
    std::unique_ptr<wzServer> server;
    wzSocket* accepted = nullptr;
    uint64_t eventsToWaitFor = 0; // when it is free: they may still tell of whoever had the number

    bool IsFree() const { return !socket && !server && !accepted; }
    bool IsUnknown() const { return IsFree() && AsyncEventsOver >= eventsToWaitFor; }
    void Free() { *this = {.eventsToWaitFor = AsyncEventsPosted}; }
};

// As many as were ever needed at once. Serving a server adds to them, so they are walked by number.
auto& Slots = *new std::vector<SocketSlot>;

int SlotCount() { return static_cast<int>(Slots.size()); }
SocketSlot* SlotAt(int index) { return index >= 0 && index < SlotCount() ? &Slots[index] : nullptr; }

int Socket_AllocSlot() {
    auto slot = std::ranges::find_if(Slots, &SocketSlot::IsUnknown);
    if (slot == Slots.end() && SlotCount() == SOCKET_SLOTS) {
        slot = std::ranges::find_if(Slots, &SocketSlot::IsFree);
        if (slot == Slots.end()) return -1;
    }
    if (slot == Slots.end()) slot = Slots.emplace(slot);
    return static_cast<int>(slot - Slots.begin());
}

void Update(wzSocket& socket) {
    socket.UpdateConnection();
    socket.SendRest();
    if (socket.IsConnecting()) return;
    if (socket.IsStream()) {
        socket.Process();
    } else if (socket.ReadsDatagrams()) {
        socket.ProcessUDP();
    }
}

} // namespace

// --- the table ---

int Socket_Add(std::unique_ptr<wzSocket> socket) {
    ScopedLock lock(SocketMutex);
    const int index = socket->id = Socket_AllocSlot();
    if (index >= 0) Slots[index].socket = std::move(socket);
    return index;
}

int Socket_AddServer(std::unique_ptr<wzServer> server) {
    ScopedLock lock(SocketMutex);
    const int index = Socket_AllocSlot();
    server->SetId(index);
    if (index >= 0) Slots[index].server = std::move(server);
    return index;
}

bool Socket_HasFreeSlot() {
    ScopedLock lock(SocketMutex);
    return Socket_AllocSlot() >= 0;
}

bool Socket_AddAccepted(wzSocket& client) {
    client.id = Socket_AllocSlot();
    if (client.id >= 0) Slots[client.id].accepted = &client;
    return client.id >= 0;
}

void Socket_RemoveAccepted(int index) {
    if (SocketSlot* slot = SlotAt(index)) {
        slot->Free();
        Rely_ForgetSocket(index);
    }
}

wzSocket* Socket_Get(int index) {
    const SocketSlot* slot = SlotAt(index);
    if (!slot) return nullptr;
    return slot->socket ? slot->socket.get() : slot->accepted;
}

wzServer* Socket_GetServer(int index) {
    const SocketSlot* slot = SlotAt(index);
    return slot ? slot->server.get() : nullptr;
}

wzSocket* Socket_GetSender(int index) {
    const wzServer* server = Socket_GetServer(index);
    return server ? server->Listener() : Socket_Get(index);
}

void FreeSocket(int index) {
    if (index < 0 || index >= SOCKET_SLOTS)
        return DebugConsole.Output("FreeSocket: Specified socket %d invalid\n", index);
    ScopedLock lock(SocketMutex);
    SocketSlot* slot = SlotAt(index);
    if (!slot) return;
    if (slot->accepted) return slot->accepted->owner->RemoveClient(*slot->accepted);
    if (slot->socket) Socket_LetGo(std::move(slot->socket));
    slot->Free();
    Rely_ForgetSocket(index);
}

void FreeAllSockets() {
    ScopedLock lock(SocketMutex);
    for (int index = 0; index < SlotCount(); ++index)
        FreeSocket(index);
    Slots.clear();
}

// --- the frame's stage ---

void Network_Update() {
    ScopedLock lock(SocketMutex);
    static uint64_t overInLastFrame = 0;
    EventsAnswered = std::exchange(overInLastFrame, AsyncEventsOver);
    for (int index = 0; index < SlotCount(); ++index) {
        if (wzSocket* socket = Slots[index].socket.get()) Update(*socket);
        if (wzServer* server = Slots[index].server.get()) server->Process();
    }
    Socket_ServeLeaving();
    Rely_RunTimers();
}

void Network_ProcessServers() {
    ScopedLock lock(SocketMutex);
    for (int index = 0; index < SlotCount(); ++index)
        if (wzServer* server = Slots[index].server.get()) server->Process();
}
