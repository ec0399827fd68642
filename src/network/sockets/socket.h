// One end of a connection, or a socket for datagrams. It never makes the frame wait: what the peer does not
// take yet is kept and sent first, and what has arrived is kept until it is a whole packet. Used with
// SocketMutex held. Failures are negative answers and lines on the debug console, never errors of game code.
#pragma once

#include <memory>
#include <string>

#include "core/memory_manager.h"
#include "data/buffers/byte_buffer.h"
#include "host/net/sockets.h"
#include "network/byte_queue.h"
#include "network/websocket/frames.h"

class WebSocketClient;
class wzServer;

// The numbers are those of game code, which may give any other as well.
enum SocketType : int32_t {
    SOCKET_TCP = 0,
    SOCKET_UDP = 1,
    SOCKET_BLUETOOTH = 2,
    SOCKET_TCP_UNBOUND = 3,
    SOCKET_LEGACY_DATAGRAMS = 4, // this and the next: made as TCP, read as datagrams
    SOCKET_LEGACY_DATAGRAMS_TOO = 5,
    SOCKET_WEB = 6,
    SOCKET_WEB_SECURE = 7,
};

// Of a client, as its server sees it.
enum ClientState { CLIENT_NONE, CLIENT_GREETED, CLIENT_CONNECTED, CLIENT_CLOSED, CLIENT_UPGRADE_AWAITED };

enum MessageType { MESSAGE_NONE = 0, MESSAGE_BINARY = 1, MESSAGE_TEXT = 2 }; // of WebSocket messages

// Shared by a socket and the events that tell of this connection of it.
struct SocketConnection {
    bool isOver = false; // the socket has begun another one
};
using SharedConnection = std::shared_ptr<SocketConnection>;

extern int32_t g_network_connect_timeout; // milliseconds
extern bool g_network_async_connect;      // connects answer at once, and end in an event
extern bool NetworkDebug;                 // "-networkdebug": packets are dumped to the debug console

class wzSocket : public EngineObject {
  public:
    explicit wzSocket(int32_t type);
    ~wzSocket();
    wzSocket(const wzSocket&) = delete;
    wzSocket& operator=(const wzSocket&) = delete;

    bool IsWebSocket() const { return type == SOCKET_WEB || type == SOCKET_WEB_SECURE; }
    bool IsStream() const { return type == SOCKET_TCP || type == SOCKET_TCP_UNBOUND || IsWebSocket(); }
    bool ReadsDatagrams() const {
        return type == SOCKET_UDP || type == SOCKET_LEGACY_DATAGRAMS || type == SOCKET_LEGACY_DATAGRAMS_TOO;
    }

    // --- socket.cpp: the handle, and bytes as they are. 0 is success where nothing else is said ---

    void CreateHandle();
    void Configure(); // makes the handle of a server, if there are servers of this type
    int Bind(HostAddress local);
    int Listen();
    std::unique_ptr<wzSocket> Accept(); // null when nobody waits
    int SetTimeouts(int receiveMilliseconds, int sendMilliseconds);
    int SetAbortiveClose(); // drops what is not sent when the socket is destroyed
    void CloseHandle();

    // For a socket that game code has let go of: says goodbye, and then tells in every frame whether the peer
    // has got all that it was sent.
    void StartLeaving();
    bool HasLeft();

    // All of the bytes, whose number is the answer, or none of them.
    int Send(ByteSpan bytes);
    // Sends what was left over. False when nothing is left.
    bool SendRest();
    int SendToHost(const char* host, int remotePort,
                   ByteSpan bytes); // waits with them until the host is found
    int Broadcast(int remotePort, ByteSpan bytes);

    // --- socket_connecting.cpp: 0 when connected, or on the way there with g_network_async_connect. What the
    // socket was connected to before, it leaves ---

    int Connect(const char* host, int remotePort);
    int ConnectWrap(const char* host, int remotePort, bool handshake);
    void UpdateConnection(); // every frame
    bool IsConnecting() const { return connecting != NOT_CONNECTING; }
    bool ConnectTimedOut() const;

    // --- socket_packets.cpp: the first three answer how many bytes have gone out ---

    int SendPacket(ByteSpan payload);                                          // with the header
    int SendTo(const char* host, int remotePort, ByteSpan bytes, bool framed); // with the header
    int SendWebSocket(ByteSpan bytes, bool framed, bool text);                 // without
    int SendMessage(ByteSpan bytes); // of the handshake: as they are, or as a binary message

    // Hands on what a stream has received, as far as a frame has room. False when the connection has ended. A
    // peer may have ended only its own sending and wait for an answer: game code first hears all of it, and
    // has a step to answer.
    bool Process();
    // Process has work, even when nothing new has come.
    bool HasBacklog() const { return backlog || doubtSince >= 0; }
    bool PeerIsDone() const { return peerHasEnded && !backlog; } // nothing more will come
    void ProcessUDP();
    void Deliver(ByteSpan packet, MessageType message); // to game code

    const int32_t type;
    HostSocket handle;
    int32_t id = -1;       // in the socket table; none for the debugger's connections
    std::string address;   // of the peer, or of the last datagram's sender
    int32_t port = 0;      // theirs too, except for a server's client, which has the server's
    int32_t otherPort = 0; // of a server's client
    bool reliable = false;
    SharedConnection connection; // null before the first connect
    int64_t connectStart = 0;    // when the connect, a step of its handshake, or a server's wait began

    // Of a server's clients.
    wzServer* owner = nullptr;
    ClientState state = CLIENT_NONE;
    uint64_t lastEvent = 0;    // that tells of it, as AsyncEventsPosted counts them
    bool speaksFrames = false; // of a WebSocket, after the upgrade
    bool debugConnection = false;
    std::unique_ptr<IBuffer> packetBuffer; // for the debugger's replies

  private:
    enum Connecting {
        NOT_CONNECTING,
        LOOKING_UP,
        CONNECTING_TCP,
        CONNECTING_WEB,
        AWAITING_GREETING,
        AWAITING_ANSWER
    };
    enum Progress { FAILED, IN_PROGRESS, DONE };
    struct Datagram {
        std::string host;
        int port;
        std::vector<uint8_t> bytes;
    };

    // socket.cpp
    bool SetNoDelay();
    int SetLinger(bool abortive);
    void Receive(ByteQueue& queue);
    void SendWaitingDatagrams();
    void LeaveConnection();

    // socket_connecting.cpp
    void BeginConnection();
    bool StartWebSocket(const char* text, int remotePort, std::string& host);
    Progress LookUpHost(int waitMilliseconds = 0);
    HostResult StartConnect(HostAddress remote);
    bool WaitForTcp();
    void GiveUpConnecting();
    bool WaitForWebSocket();
    bool WaitForHandshake();
    Progress AdvanceConnection();
    Progress AfterConnecting();
    void StartHandshake();
    Progress ProcessZVSHandshakeData2();
    Progress AwaitGreeting();
    Progress AwaitAnswer();
    Progress ReadExact(std::span<uint8_t> block);
    Progress FailHandshake(int step);
    Progress CheckHandshakeTime(int step);

    // socket_packets.cpp
    ByteSpan Framed(ByteSpan payload);
    int SendFrame(WebSocketOpcode opcode, ByteSpan payload);
    void ProcessClientMessages(bool mayRead);
    void ProcessFrames();
    void HandleControlFrame(const WebSocketFrame& frame);
    void CutMessage(const WebSocketFrame& message);
    void CutPackets();
    size_t LeastHeaderMatch();

    HostSocket broadcastHandle;
    uint16_t chosenPort = 0;                         // 0: the system chooses
    int32_t receiveTimeout = 120, sendTimeout = 120; // milliseconds
    bool abortiveClose = false;
    bool hasLastWords = false;

    Connecting connecting = NOT_CONNECTING;
    bool handleIsUsed = false; // for a connect. A stream's can be used but once
    std::string wantedHost;
    bool handshakeWanted = false;

    std::vector<Datagram> waitingDatagrams; // for the name server
    ByteQueue unsent;
    ByteQueue sendBlock;        // where a header is put before its payload
    ByteQueue received;         // not yet cut into packets
    bool followsPacket = false; // what lies in there is the rest behind a packet
    int64_t doubtSince = -1;    // when it began to hold too few bytes to tell a header from a raw message
    int allowance = 0;          // how many more packets this call of Process may hand on
    bool backlog = false;
    bool peerHasEnded = false;
    bool broken = false; // the peer has sent what cannot be followed

    std::unique_ptr<WebSocketClient> webClient;
    MessageType messageType = MESSAGE_NONE; // of the bytes in `received`
    // Of the client of a WebSocket server.
    ByteQueue receivedFrames;
    WebSocketReader frameReader;
    ByteQueue frameBlock;
    bool closeSent = false;
};

void Socket_LogLastError(const HostResult& result);

// Destroys the socket, but not before its peer has got what the game has sent, within the connect time-out.
void Socket_LetGo(std::unique_ptr<wzSocket> socket);
void Socket_ServeLeaving();                            // every frame
void Socket_AwaitLeaving(int64_t longest = 2'000'000); // microseconds; when the program ends
