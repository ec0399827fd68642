// What the readers of atlas and skeleton texts have to say. A text that makes no sense ends the reading; what
// is merely not played is collected, each kind once, for the caller's log.
#pragma once

#include <set>
#include <stdexcept>
#include <string>

namespace rig {

class DamagedText : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
};

using Unplayed = std::set<std::string>;

} // namespace rig
