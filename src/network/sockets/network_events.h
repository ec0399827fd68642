// The "Networking" events that tell game code of connections and data. They also set the pace: sockets hand
// on only as many packets as a frame can take, and leave the rest with the system, which slows the sender
// down.
#pragma once

#include "network/sockets/socket.h"

enum NetworkEventType {
    NETWORK_CONNECT = 1,
    NETWORK_DISCONNECT = 2,
    NETWORK_DATA = 3,
    NETWORK_CONNECT_RESULT = 4
};

void Network_PostConnectEvent(int serverId, const wzSocket& client, bool connected);
void Network_PostConnectResult(const wzSocket& socket, bool succeeded);
// The event brings a buffer with a copy of the payload.
void Network_PostDataEvent(const wzSocket& socket, ByteSpan payload, MessageType message);

// How many packets a socket may hand on now. A few are left for each, however many one that floods has taken.
int Network_EventAllowance();
