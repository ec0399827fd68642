// What the network folder expects of the floors above it.
#pragma once

#include <cstdint>
#include <span>

class wzSocket;

// --- runner

// Runs an asynchronous event, 60 to 75, for every instance that has it. Does nothing for other numbers.
void Run_DispatchAsyncEvent(int kind);

// --- debug: what happens on the connections of a server that was started for the debugger

// The handshake is done: the pings can end, and the debugger counts as connected.
void Debug_OnConnected();
// A whole packet with its head. The reply is built in the connection's packet buffer, which stands at 0.
void ProcessDebugPacket(wzSocket& connection, std::span<const uint8_t> packet);
// A debugger that was connected has gone: its breakpoints go too, and the game runs on.
void Debug_OnDisconnected();
