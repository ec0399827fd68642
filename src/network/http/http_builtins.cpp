// The http_* functions, and the "HTTP" events in which their requests end.
#include <algorithm>
#include <cstdlib>
#include <string>

#include "core/consoles.h"
#include "core/text/text_encodings.h"
#include "data/buffers/buffer_ranges.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_maps.h"
#include "files/disk_paths.h"
#include "files/load_save.h"
#include "files/sandbox.h"
#include "network/builtin_tables.h"
#include "network/http/http_requests.h"
#include "script/builtin_parameters.h"

namespace {

using Text = std::string_view; // of an argument, which ends in a zero byte

// --- results ---

int ResultMap(const HTTP_REQ_CONTEXT& request, DsMapValue result, bool succeeded) {
    return DsMap_CreateWithValues({{"id", request.id},
                                   {"url", request.url.get()},
                                   result,
                                   {"http_status", request.httpStatus.load()},
                                   {"response_headers", request.headerMap},
                                   {"status", succeeded ? 0 : -1}});
}

bool HasErrorStatus(const HTTP_REQ_CONTEXT& request) { return request.httpStatus >= 400; }

// Games rely on it: an error page counts as an answer. A server that has nothing to say has done what it was
// asked for, unless it says otherwise.
bool HasAnswer(const HTTP_REQ_CONTEXT& request) {
    return !Http_Failed(request) && (request.received > 0 || !HasErrorStatus(request));
}

int Http_CompleteText(HTTP_REQ_CONTEXT* request, void*, int32_t& map) {
    const std::string text(request->data.get(), request->data.get() + request->received);
    map = ResultMap(*request, {"result", text.c_str()}, HasAnswer(*request));
    return ASYNC_HTTP;
}

struct Download {
    std::string path;
    bool written = false;
};

// A download that has failed never comes here, and leaves the old file alone. So does an error page.
void WriteDownload(HTTP_REQ_CONTEXT* request) {
    if (HasErrorStatus(*request)) return;
    auto& download = *static_cast<Download*>(request->userData);
    download.written = LoadSave_WriteFile(download.path.c_str(), request->data.get(), request->received);
}

int Http_CompleteFile(HTTP_REQ_CONTEXT* request, void* userData, int32_t& map) {
    const auto& download = *static_cast<Download*>(userData);
    map = ResultMap(*request, {"result", download.path.c_str()}, download.written);
    return ASYNC_HTTP;
}

void FreeDownload(HTTP_REQ_CONTEXT* request) { delete static_cast<Download*>(request->userData); }

// The user data is the buffer's number. Game code cannot delete a buffer that is in use, but the engine frees
// those of its events; one that has got the number since then is not in use, and is left alone.
int Http_CompleteBuffer(HTTP_REQ_CONTEXT* request, void* userData, int32_t& map) {
    IBuffer* buffer = Buffer_Get(static_cast<int>(reinterpret_cast<intptr_t>(userData)));
    const bool waits = buffer && buffer->inUseCount > 0;
    const int32_t received = request->received;
    bool copied = false;
    if (waits) {
        const int end = Buffer_CopyFromMemory(buffer, request->data.get(), received, 0, received,
                                              buffer->position, true, false, false);
        if (end >= 0) buffer->position = end;
        copied = end >= 0 || received == 0;
        --buffer->inUseCount;
    } else if (buffer) {
        DebugConsole.Output("Decrementing buffer ref count to less than zero\n");
    }
    map = ResultMap(*request, {"result", waits ? buffer->position : -1}, copied && HasAnswer(*request));
    DsMap_AddReal(map, "contentLength", received);
    DsMap_AddReal(map, "sizeDownloaded", received);
    return ASYNC_HTTP;
}

// --- requests ---

int Get(Text url) {
    return Http_IsUrl(url.data()) ? Http_Get(url.data(), Http_CompleteText, nullptr, nullptr) : -1;
}

int GetFile(Text url, Text name) {
    if (!Http_IsUrl(url.data())) return -1;
    auto download = std::make_unique<Download>(Download{LoadSave_ResolveSavePath(name.data())});
    if (!download->path.empty()) File_CreateParentDirectory(download->path);
    const int id = Http_Get(url.data(), Http_CompleteFile, FreeDownload, download.get(), WriteDownload);
    if (id >= 0) download.release(); // to FreeDownload
    return id;
}

int PostString(Text url, Text form) {
    return Http_IsUrl(url.data()) ? Http_Post(url.data(), form.data(), Http_CompleteText, nullptr, nullptr)
                                  : -1;
}

// A "Content-Length" of the map may shorten a buffer's bytes, but is not sent: letters are no bytes, and a
// redirect may lead to a request without a body. The true length is added where the request is written.
std::string Http_BuildHeaderBlock(int mapIndex, int& contentLength) {
    ScopedLock lock(DsMutex);
    std::string block;
    const CDS_Map* map = DsMap_Get(mapIndex);
    if (!map) return block;
    for (const CDS_MapEntry& entry : *map) {
        const std::string name = Arg_GetString(&entry.key, 0);
        const std::string value = Arg_GetString(&entry.value, 0);
        if (UTF8_CompareNoCase(name.c_str(), "Content-Length") == 0) {
            const char* const text = value.c_str();
            char* end;
            const long long given = std::strtoll(text, &end, 10);
            if (end != text && given >= 0 && given < contentLength) contentLength = static_cast<int>(given);
            continue;
        }
        // A line end in a player's text must not begin a header of the player's choice.
        std::string line = name + ": " + value;
        std::ranges::replace_if(
            line, [](char letter) { return letter == '\r' || letter == '\n'; }, ' ');
        block += line + "\r\n";
    }
    return block;
}

void F_Request(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const std::string url = Arg_GetString(args, 0), method = Arg_GetString(args, 1);
    result = RValue::Real(-1);
    if (!Http_IsUrl(url.c_str())) return;
    const int headerMap = Arg_GetInt32(args, 2);
    const bool isText = RValue_GetKind(args[3]) == VALUE_STRING;
    const int bufferIndex = isText ? -1 : Arg_GetInt32(args, 3);
    IBuffer* buffer = Buffer_Get(bufferIndex);
    const bool receives = buffer && buffer->usedSize == 0;
    int length = buffer && !receives ? buffer->usedSize : -1;
    const std::string headers = Http_BuildHeaderBlock(headerMap, length);

    const auto start = [&](const void* body, int size, HTTP_REQ_CONTEXT::CompleteRoutine complete) {
        return Http_Request(url.c_str(), method.c_str(), headers.c_str(), static_cast<const char*>(body),
                            complete, nullptr, reinterpret_cast<void*>(intptr_t(bufferIndex)), size);
    };
    int id;
    if (isText) {
        id = start(Arg_GetString(args, 3), -1, Http_CompleteText);
    } else if (receives) {
        id = start(nullptr, 0, Http_CompleteBuffer);
        if (id >= 0) ++buffer->inUseCount;
    } else {
        id = start(buffer ? buffer->data : nullptr, length, Http_CompleteText);
    }
    result = RValue::Real(id);
}

// Only games in a browser have an origin.
Text GetCrossOrigin() { return ""; }
void SetCrossOrigin() {}

constexpr BuiltinRow TABLE[] = {
    {"http_get", PlainRoutine<Get>, 1},
    {"http_get_file", PlainRoutine<GetFile>, 2},
    {"http_post_string", PlainRoutine<PostString>, 2},
    {"http_request", F_Request, 4},
    {"http_get_request_crossorigin", PlainRoutine<GetCrossOrigin>, 0},
    {"http_set_request_crossorigin", PlainRoutine<SetCrossOrigin>, 1},
};

} // namespace

BuiltinTable Http_Builtins() { return TABLE; }
