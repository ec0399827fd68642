// Reliable UDP: a packet carries a checksum and an id, its receiver acknowledges it within about a second,
// and its sender sends it again every three seconds until then. Packets are delivered as they arrive, in no
// promised order; a duplicate is known among the last thousands of its sender. Used with SocketMutex held.
#pragma once

#include <optional>

#include "network/byte_queue.h"

// Answers the payload's size, or a negative number. The packet is sent again later in either case.
int Rely_Send(int socket, const char* host, int port, ByteSpan payload);
// What a datagram holds for game code: nothing when it is damaged, a duplicate or an acknowledgement.
std::optional<ByteSpan> Rely_Unwrap(int socket, ByteSpan datagram, HostAddress sender);

void Rely_RunTimers(); // every frame
void Rely_ForgetSocket(int socket);
