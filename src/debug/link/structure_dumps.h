// The data structures of game code as the debugger reads them, a page at a time, and changes them, an element
// at a time.
#pragma once

class ByteReader;
class DebugReply;

void Debug_WriteDsCounts(DebugReply& reply);                        // the size of each kind's table
void Debug_WriteDsContents(ByteReader& request, DebugReply& reply); // of one structure
void Debug_SetDsElement(ByteReader& request, DebugReply& reply);
