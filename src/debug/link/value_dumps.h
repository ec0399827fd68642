// Values, variables, structs, arrays and instances as the debugger reads them. It knows structs and arrays by
// their addresses; one that it sends back counts only if it was told of it and the object still lives.
// Looking changes nothing in the game.
#pragma once

#include <cstdint>

class CInstance;
class DebugReply;
class WZObjectBase;
struct RValue;

void Debug_WriteValue(DebugReply& reply, const RValue& value);
void Debug_WriteOwner(DebugReply& reply, WZObjectBase* owner); // the self or other of a call

// By id. Null writes none.
void Debug_WriteVariables(DebugReply& reply, const WZObjectBase* object);
void Debug_WriteGlobals(DebugReply& reply, bool wanted);
void Debug_WriteInstance(DebugReply& reply, CInstance& instance);

void Debug_WriteStruct(DebugReply& reply, uint64_t reference); // by name, with what it inherits
void Debug_WriteArray(DebugReply& reply, uint64_t reference);
