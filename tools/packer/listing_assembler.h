// Turns listings into code. A listing has one instruction a line, in the words of the engine's own listings
// of bytecode (src/vm/debugging/listing.h), with names where those show numbers:
//
//     arguments 1                 how many the function declares
//         push.v argument0
//         push.i.e 2
//         set.v.v <               compares; bt and bf look at the answer
//         bf again
//         push.v argument0
//         ret.v
//     again:
//         push.v argument0
//         push.i.e 1
//         sub.i.v                 types from the top of the stack down: variable - integer
//         call.i fib 1            name, number of arguments
//         ret.v
//
// listings.md tells of every form that games need.
#pragma once

#include "packer/assembled_code.h"
#include "packer/game_builder.h"

namespace packer {

// Throws a PackError that names the line.
AssembledCode AssembleListing(const std::string& name, const Listing& listing);

} // namespace packer
