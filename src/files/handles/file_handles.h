// Files that game code has opened and knows by a number from 1 to 31. Text files and binary files are counted
// apart.
#pragma once

#include <memory>
#include <utility>

#include "data/handle_table.h"
#include "script/errors.h"

template<class OpenFile> class FileHandles {
  public:
    // False, after a runtime error, when no number is left.
    bool HasFree() const {
        constexpr int MOST_FILES = 31;
        if (table.CountLive() < MOST_FILES) return true;
        Error_Raise("Cannot open another file (maximum exceeded).");
        return false;
    }
    int Add(OpenFile file) { return table.Add(std::make_unique<OpenFile>(std::move(file))) + 1; }
    OpenFile* Get(int handle) const { return handle > 0 ? table.Get(handle - 1) : nullptr; }
    std::unique_ptr<OpenFile> Take(int handle) { return handle > 0 ? table.Take(handle - 1) : nullptr; }

    template<class Taker> void TakeAll(Taker taker) {
        for (int index = 0; index < table.SlotCount(); ++index)
            if (std::unique_ptr<OpenFile> open = table.Take(index)) taker(std::move(open));
    }

  private:
    HandleTable<OpenFile> table;
};
