// The game as a whole, as the debugger reads it: how it is doing, where it stands, and its pictures and
// buffers. Each routine answers one command, and reads that command's fields.
#pragma once

class ByteReader;
class DebugReply;

void Debug_WriteStatus(ByteReader& request, DebugReply& reply); // what it tells of the past is then forgotten
void Debug_WriteGameState(ByteReader& request, DebugReply& reply);

// One of each.
void Debug_WriteBufferChunk(ByteReader& request, DebugReply& reply);
void Debug_WriteImage(ByteReader& request, DebugReply& reply);
