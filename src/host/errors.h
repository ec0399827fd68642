// The outcome of a call to the system. Every host function that can fail answers one, so that no failure gets
// lost on the way up.
#pragma once

#include <string>

std::string Host_ErrorText(int error); // the system's own words for an error number

struct [[nodiscard]] HostResult {
    int error = 0; // the system's number; 0 is success

    explicit operator bool() const { return error == 0; }
    std::string Text() const { return Host_ErrorText(error); }
};
