// What kind of file something is, in the bits that games know from the system they were written on.
#pragma once

#include "host/os/files.h"

enum FileAttributes {
    ATTRIBUTE_READ_ONLY = 0x01,
    ATTRIBUTE_HIDDEN = 0x02,
    ATTRIBUTE_FOLDER = 0x10,
    ATTRIBUTE_FILE = 0x20, // every ordinary one
};

inline int File_GetAttributes(const HostFileInfo& info) {
    if (!info.exists) return 0;
    return (info.readOnly ? ATTRIBUTE_READ_ONLY : 0) | (info.hidden ? ATTRIBUTE_HIDDEN : 0) |
           (info.folder ? ATTRIBUTE_FOLDER : ATTRIBUTE_FILE);
}
