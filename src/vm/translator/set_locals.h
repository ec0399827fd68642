// Which locals surely have a value where the ways through a function join, so that no step need look. The
// translator comes to such a place before it knows all ways there, and goes on with what holds so far. Should
// a later way bring less, the function is translated again with what has been learnt.
#pragma once

#include <map>
#include <utility>
#include <vector>

class VMSetLocals {
  public:
    using Locals = std::vector<bool>; // those beyond its end are not set

    void Arrive(int position, const Locals& set) {
        Join& join = joins.try_emplace(position, Join{set}).first->second;
        for (size_t local = 0; local < join.set.size(); ++local) {
            if (!join.set[local] || (local < set.size() && set[local])) continue;
            join.set[local] = false;
            wasWrong |= join.isReliedOn;
        }
    }
    Locals RelyOn(int position) {
        if (!isTrusted) return {};
        Join& join = joins[position];
        join.isReliedOn = true;
        return join.set;
    }
    // From now on, nothing is known at any join.
    void Distrust() { wasWrong |= std::exchange(isTrusted, false); }

    // Whether the translation that has just ended must be done again.
    bool EndPass() {
        for (auto& [position, join] : joins)
            join.isReliedOn = false;
        if (wasWrong && ++passes == MOST_PASSES) isTrusted = false;
        return std::exchange(wasWrong, false);
    }

  private:
    static constexpr int MOST_PASSES = 4; // two are enough for what compilers write

    struct Join {
        Locals set;
        bool isReliedOn = false;
    };
    std::map<int, Join> joins;
    bool isTrusted = true;
    bool wasWrong = false;
    int passes = 0;
};
