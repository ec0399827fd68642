// A listening socket and the clients that it has accepted, which it owns. One that is not raw admits a client
// only after the handshake. The servers of game code stand in the socket table; the debugger keeps its own.
#pragma once

#include <memory>
#include <vector>

#include "network/sockets/socket.h"

constexpr int MOST_CLIENTS = 1014;

class wzServer : public EngineObject {
  public:
    explicit wzServer(bool raw) : raw(raw) {}
    ~wzServer() { Close(); }

    // Answers 0, or a negative number when it cannot listen. The clients of a server for the debugger get no
    // place in the socket table, and the debugger hears of them (upcalls.h), not game code.
    int Start(int32_t type, int port, int limit, bool forDebugger = false,
              uint32_t address = HostAddress::ANY);
    void SetId(int32_t serverId);
    void Close();

    // Accepts, reads and notices who has left. For any thread: it takes SocketMutex.
    void Process();
    void RemoveClient(wzSocket& client); // destroys it, without an event

    wzSocket* Listener() const { return listener.get(); }
    int ClientCount() const { return static_cast<int>(clients.size()); }
    bool IsRaw() const { return raw; }

    // What a client has received. The first two answer how many bytes they have taken, none while more must
    // come, and close a client that they refuse.
    size_t AcceptWebSocket(wzSocket& client, ByteSpan bytes);
    size_t AcceptReply(wzSocket& client, ByteSpan bytes);
    void HandleData(wzSocket& client, ByteSpan packet, MessageType message);

  private:
    void ProcessTCP();
    void AcceptWaiting();
    bool FindPlace(wzSocket& client);
    bool MakeRoom();
    void Welcome(wzSocket& client);
    void Admit(wzSocket& client);
    void Serve(wzSocket& client, bool readable);
    void LetClosedGo();
    void ReportLeaving(const wzSocket& client);

    const bool raw;
    int32_t id = -1;
    int32_t clientLimit = MOST_CLIENTS;
    std::unique_ptr<wzSocket> listener;
    std::vector<std::unique_ptr<wzSocket>> clients;
    std::vector<HostSocket::Watch> watches; // one for each client, then the listener's
    bool processing = false;
};
