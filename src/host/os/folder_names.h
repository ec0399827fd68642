// Names without regard to letter case. To find one, or to know that there is none, all names of the folder
// must be read. A large folder is read once: from then on the system reports what anybody adds to it or takes
// away.
#pragma once

#include <string>

// The entry of a folder that differs from a name in nothing but letter case; of several always the same one.
// Empty when there is none. An empty folder is the current one, others end with "/". For any thread.
std::string Host_FindIgnoringCase(const std::string& folder, const std::string& name);
