// Holds the place of the language's own library, whose random generator others draw from too.
#include <cstdint>

#include "value/upcalls.h"

uint32_t Random_Int(int32_t) {
    Error_Raise("Random numbers are not available yet");
    return 0;
}
