#include "network/buffer_requests.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <list>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "core/consoles.h"
#include "data/buffers/buffer_ranges.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_maps.h"
#include "files/load_save.h"
#include "network/async_events.h"
#include "script/errors.h"

namespace {

struct BufferAsyncFile {
    int buffer;
    std::string name;
    std::vector<uint8_t> data; // of a save; of a load once it was read
    int count = 0;             // of a load: how much of the file, and where to in the buffer
    int offset = 0;
};
using Files = std::list<BufferAsyncFile>; // newest first

// --- single files ---

bool IsRelative(const std::string& name) {
    auto isSeparator = [](char character) { return character == '/' || character == '\\'; };
    if (name.size() < 3) return true;
    const bool hasDrive =
        std::isalpha(static_cast<uint8_t>(name[0])) && name[1] == ':' && isSeparator(name[2]);
    return !hasDrive && !isSeparator(name[0]);
}

std::string PathInGroup(const std::string& group, const std::string& name) {
    return IsRelative(name) && !group.empty() && !name.empty() ? group + "/" + name : name;
}

std::optional<std::vector<uint8_t>> ReadFile(const std::string& group, const std::string& name) {
    auto bytes = LoadSave_ReadWholeFile(LoadSave_FindFile(PathInGroup(group, name).c_str()));
    return bytes ? bytes : LoadSave_ReadWholeFile(LoadSave_FindFile(name.c_str()));
}

// The engine may have freed a buffer meanwhile, and given its number to another.
void ReleaseBuffers(const Files& loads) {
    for (const BufferAsyncFile& file : loads) {
        IBuffer* buffer = Buffer_Get(file.buffer);
        if (!buffer) {
            DebugConsole.Output("Attempting to dec buffer ref count on buffer that doesn't exist index: %d\n",
                                file.buffer);
        } else if (buffer->inUseCount > 0) {
            --buffer->inUseCount;
        } else {
            DebugConsole.Output("Decrementing buffer ref count to less than zero\n");
        }
    }
}

// --- requests ---

class ASYNC_SAVE_LOAD_REQ_CONTEXT;
using Requests = std::map<int, ASYNC_SAVE_LOAD_REQ_CONTEXT*>; // by their ids, which grow
Requests WaitingSaves, WaitingLoads;                          // which have not been to the disk yet

class ASYNC_SAVE_LOAD_REQ_CONTEXT final : public HTTP_REQ_CONTEXT {
  public:
    ASYNC_SAVE_LOAD_REQ_CONTEXT(bool saves, Files files, std::string group)
        : HTTP_REQ_CONTEXT(nullptr, 0, BufferAsync_Complete, nullptr, nullptr), files(std::move(files)),
          group(std::move(group)), saves(saves) {
        eachFrame = BufferAsync_Process;
        (saves ? WaitingSaves : WaitingLoads).emplace(id, this);
    }
    ~ASYNC_SAVE_LOAD_REQ_CONTEXT() override { (saves ? WaitingSaves : WaitingLoads).erase(id); }

    // The newest request runs first. But a load must find what the game has saved before it, and nothing that
    // was saved after it.
    void GoToDisk() {
        if ((saves ? WaitingSaves : WaitingLoads).erase(id) == 0) return; // it was there
        const Requests& others = saves ? WaitingLoads : WaitingSaves;
        while (!others.empty() && others.begin()->first < id)
            others.begin()->second->GoToDisk();
        saves ? WriteFiles() : ReadFiles();
    }

  private:
    void WriteFiles() {
        while (!files.empty()) {
            const BufferAsyncFile file = std::move(files.front());
            files.pop_front();
            const std::string path = PathInGroup(group, file.name);
            if (LoadSave_WriteFile(path.c_str(), file.data.data(), file.data.size())) {
                DropOlderSaves(path);
            } else {
                succeeded = false;
            }
        }
    }

    // The newest comes first, and must not be overwritten by what the game saved before it. Files are
    // found whatever the case of their letters.
    void DropOlderSaves(const std::string& path) {
        const auto drop = [&](ASYNC_SAVE_LOAD_REQ_CONTEXT& request) {
            request.files.remove_if([&](const BufferAsyncFile& file) {
                return strcasecmp(PathInGroup(request.group, file.name).c_str(), path.c_str()) == 0;
            });
        };
        drop(*this);
        for (auto older = WaitingSaves.begin(); older != WaitingSaves.end() && older->first < id; ++older)
            drop(*older->second);
    }

    void ReadFiles() {
        for (BufferAsyncFile& file : files) {
            if (auto bytes = ReadFile(group, file.name))
                file.data = std::move(*bytes);
            else
                succeeded = false;
        }
    }

    void FillBuffers() {
        for (BufferAsyncFile& file : files) {
            const std::vector<uint8_t> bytes = std::move(file.data);
            Buffer_CopyFromMemory(Buffer_Get(file.buffer), bytes.data(), static_cast<int>(bytes.size()), 0,
                                  file.count, file.offset, true, false, false);
        }
    }

    static void BufferAsync_Process(HTTP_REQ_CONTEXT* entry) {
        auto* request = static_cast<ASYNC_SAVE_LOAD_REQ_CONTEXT*>(entry);
        if (request->status == REQUEST_FINISHED) return;
        request->GoToDisk();
        if (!request->saves) request->FillBuffers();
        request->status = REQUEST_FINISHED;
    }

    static int BufferAsync_Complete(HTTP_REQ_CONTEXT* entry, void*, int32_t& map) {
        const auto* request = static_cast<ASYNC_SAVE_LOAD_REQ_CONTEXT*>(entry);
        if (!request->saves) ReleaseBuffers(request->files);
        map = DsMap_CreateWithValues({{"id", request->id}, {"status", request->succeeded}, {"error", 0}});
        return ASYNC_SAVE_LOAD;
    }

    Files files;
    const std::string group;
    const bool saves;
    bool succeeded = true;
};

// A group of several loads is for saved data: none of them may be a file that came with the game.
bool MixesWithGameFiles(const Files& loads) {
    const bool mixes = loads.size() > 1 && std::ranges::any_of(loads, [](const BufferAsyncFile& file) {
                           DebugConsole.Output("LOAD: checking file %s\n", file.name.c_str());
                           return LoadSave_FileExists(file.name.c_str());
                       });
    DebugConsole.Output("LOAD: numFiles %d, numBundleFiles %d\n", static_cast<int>(loads.size()), mixes);
    return mixes;
}

// --- what game code has queued since the last request ---

struct PendingFiles {
    std::optional<std::string> group;
    Files files;
    bool saves = false;
} Pending;

int BufferAsync_Submit() {
    PendingFiles taken = std::exchange(Pending, {});
    if (!taken.saves && MixesWithGameFiles(taken.files)) {
        ReleaseBuffers(taken.files);
        Error_Raise("Do not mix buffer loads from bundle and savedata in one group.");
        return -1;
    }
    return (new ASYNC_SAVE_LOAD_REQ_CONTEXT(taken.saves, std::move(taken.files),
                                            taken.group.value_or("default")))
        ->id;
}

// Null after a runtime error.
IBuffer* BufferToQueue(int index, bool saves) {
    if (Pending.files.empty() || Pending.saves == saves) return Buffer_Require(index);
    Error_Raise("mixing async save and loads in the same group");
    return nullptr;
}

int Queue(BufferAsyncFile file, bool saves) {
    Pending.files.push_front(std::move(file));
    Pending.saves = saves;
    return Pending.group ? -1 : BufferAsync_Submit();
}

} // namespace

int BufferAsync_Save(int index, const std::string& name, int offset, int count) {
    const IBuffer* buffer = BufferToQueue(index, true);
    if (!buffer) return -1;
    const int64_t begin = std::clamp(offset, 0, buffer->size);
    const int64_t wanted = count < 0 ? buffer->usedSize : int64_t(offset) + count; // -1: all, as elsewhere
    const int64_t end = std::clamp<int64_t>(wanted, begin, buffer->size);
    return Queue({index, name, {buffer->data + begin, buffer->data + end}}, true);
}

int BufferAsync_Load(int index, const std::string& name, int offset, int count) {
    IBuffer* buffer = BufferToQueue(index, false);
    if (!buffer) return -1;
    ++buffer->inUseCount;
    return Queue({index, name, {}, count, offset}, false);
}

void BufferAsync_BeginGroup(const std::string& name) {
    if (Pending.group) {
        Error_Raise("only one buffer group at a time");
    } else if (name.find_first_of(" \t\r\n\\/") != name.npos || name == "..") {
        Error_Raise("Group name should not contain whitespace or slash characters.");
    } else {
        Pending.group = name;
    }
}

int BufferAsync_EndGroup() {
    if (Pending.group && !Pending.files.empty()) return BufferAsync_Submit();
    Error_Raise(Pending.group ? "no content in group to save" : "no matching buffer_group_begin");
    return -1;
}

void BufferAsync_WriteSaves() {
    while (!WaitingSaves.empty())
        WaitingSaves.rbegin()->second->GoToDisk();
}

void BufferAsync_Shutdown() {
    Pending = {};
    BufferAsync_WriteSaves();
}
