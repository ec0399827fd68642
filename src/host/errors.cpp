#include "host/errors.h"

#include <cstring>

std::string Host_ErrorText(int error) {
    char buffer[256];
    return strerror_r(error, buffer, sizeof buffer);
}
