// Work in many pieces that know nothing of each other, such as pictures to unpack, shared out among as many
// threads as can get on at once in this process, the calling one among them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

struct SharedWork {
    size_t pieces = 0;
    // Begun and not yet finished, which bounds the memory that they take. One needs no threads.
    size_t mostAtOnce = SIZE_MAX;
    // On any thread, beside other pieces. What it writes to the consoles appears in the order of the pieces.
    std::function<void(size_t piece)> work;
    // On the calling thread, in the order of the pieces.
    std::function<void(size_t piece)> finish = [](size_t) {};
};

// Returns when everything is done. A piece whose work throws is not finished; the others are, and then the
// first exception goes on to the caller.
void Work_Share(const SharedWork& shared);
