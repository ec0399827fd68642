// Script values as bytes, for saved games: a kind word, then what the kind needs, arrays element by element.
// Structs, instances and methods are not stored; their owners do that by other means.
#pragma once

#include <vector>

#include "data/buffers/byte_buffer.h"

// False when the buffer had no room left. `objects` gets what the value held and the bytes do not, in order.
bool RValue_Serialise(const RValue& value, IBuffer& buffer, std::vector<WZObjectBase*>* objects = nullptr);
// The old value is released; if it is part of an object, that object must be the current owner. False for
// damaged data, which leaves the value undefined. A pointer of an earlier run reads as null.
bool RValue_Deserialise(RValue& value, IBuffer& buffer);
