#include "network/http/http_requests.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <string_view>

#include "core/consoles.h"
#include "core/text/text_encodings.h"
#include "core/time/timing.h"
#include "data/structures/ds_maps.h"
#include "host/net/web.h"

namespace {

constexpr size_t MOST_THREADS = 8;
constexpr int FIRST_CAPACITY = 0x20000;
constexpr int64_t MOST_RESERVED = 64 << 20; // on a server's word; beyond it only what really comes
constexpr int64_t MOST_RECEIVED = 1 << 30;

void Http_LogError(const char* call, const std::string& problem) {
    DebugConsole.Output("%s: %s\n", call, problem.c_str());
}

// Anything else would let a method write further lines into the request.
bool IsWord(std::string_view text) {
    return std::ranges::all_of(text, [](unsigned char letter) { return letter > ' ' && letter < 0x7F; });
}

std::vector<std::string> LinesOf(std::string_view text) {
    std::vector<std::string> lines;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of("\r\n"), text.size());
        if (end > 0) lines.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

struct Owner {
    HTTP_REQ_CONTEXT::CompleteRoutine complete;
    HTTP_REQ_CONTEXT::Routine cleanUp;
    void* userData;
    HTTP_REQ_CONTEXT::Routine receive = nullptr;
};

// The thread has the request to itself from Start to Finish, except for the figures of its progress.
class HTTP_REQ_CONTEXT_FULL final : public HTTP_REQ_CONTEXT, HostHttpListener {
  public:
    HTTP_REQ_CONTEXT_FULL(HostHttpRequest wanted, int32_t openedStatus, const Owner& owner)
        : HTTP_REQ_CONTEXT(wanted.url.c_str(), FIRST_CAPACITY, owner.complete, owner.cleanUp, owner.userData),
          request(std::move(wanted)), openedStatus(openedStatus), receive(owner.receive) {}
    ~HTTP_REQ_CONTEXT_FULL() override;

    bool Start();
    bool ThreadHasEnded() const { return thread.Finished(); }
    void Finish();
    void Stop();
    bool Failed() const { return !errorText.empty(); }
    bool Downloads() const { return request.method == "GET"; }
    bool HasArrived() const { return status == REQUEST_RECEIVING || ThreadHasEnded(); }

  private:
    void Fetch();
    void Fail(const char* call, const std::string& problem) { errorText = call + (": " + problem) + "\n"; }
    void OnHeaders(int answerStatus, const std::vector<std::string>& lines) override;
    bool OnBody(std::span<const uint8_t> bytes) override;
    bool Reserve(int64_t bytes);

    HostHttpRequest request;
    const int32_t openedStatus;
    const Routine receive; // may be null
    std::unique_ptr<HostWebTransfer> transfer;
    HostThread thread;
    std::vector<std::pair<std::string, std::string>> answerHeaders;
    std::string errorText;
};

// Never destroyed, as threads may go on while the process ends.
auto& Running = *new std::vector<HTTP_REQ_CONTEXT_FULL*>;
auto& Waiting = *new std::deque<HTTP_REQ_CONTEXT_FULL*>; // the oldest first

// --- on the request's thread ---

void HTTP_REQ_CONTEXT_FULL::Fetch() {
    const std::optional<std::string> canonical = Host_CanonicalUrl(request.url);
    if (!canonical) return Fail("InternetCanonicalizeUrl", "The URL is invalid");
    if (!IsWord(request.method)) return Fail("HttpOpenRequest", "The method is invalid");
    request.url = *canonical;
    status = openedStatus;
    if (const HostWebResult result = transfer->Fetch(request, *this); !result) {
        Fail(status == REQUEST_RECEIVING ? "InternetReadFile" : "HttpSendRequest", result.text);
    } else if (receive) {
        receive(this);
    }
}

void HTTP_REQ_CONTEXT_FULL::OnHeaders(int answerStatus, const std::vector<std::string>& lines) {
    httpStatus = answerStatus;
    for (const std::string& line : lines) {
        const size_t colon = line.find(": ");
        if (colon == line.npos) continue;
        const auto& [name, value] = answerHeaders.emplace_back(line.substr(0, colon), line.substr(colon + 2));
        if (contentLength < 0 && UTF8_CompareNoCase(name.c_str(), "Content-Length") == 0)
            contentLength =
                int32_t(std::clamp<int64_t>(std::strtoll(value.c_str(), nullptr, 10), 0, INT32_MAX));
    }
    if (contentLength > capacity) Reserve(std::min<int64_t>(contentLength, MOST_RESERVED) + 1);
    status = REQUEST_RECEIVING;
}

bool HTTP_REQ_CONTEXT_FULL::OnBody(std::span<const uint8_t> bytes) {
    const int64_t total = received + static_cast<int64_t>(bytes.size());
    int64_t room = std::max(capacity, FIRST_CAPACITY);
    while (room < total)
        room += room / 2;
    if (total > MOST_RECEIVED || !Reserve(room)) return false;
    std::ranges::copy(bytes, data.get() + received);
    received = static_cast<int32_t>(total);
    return true;
}

bool HTTP_REQ_CONTEXT_FULL::Reserve(int64_t bytes) {
    if (bytes <= capacity) return true;
    auto* larger = static_cast<uint8_t*>(MemoryManager_AllocRaw(bytes, false));
    if (!larger) return false;
    std::copy_n(data.get(), received.load(), larger);
    data.reset(larger);
    capacity = static_cast<int32_t>(bytes);
    return true;
}

// --- on the main thread ---

bool HTTP_REQ_CONTEXT_FULL::Start() {
    status = REQUEST_STARTED;
    transfer = std::make_unique<HostWebTransfer>();
    const auto routine = [](void* request) -> int64_t {
        static_cast<HTTP_REQ_CONTEXT_FULL*>(request)->Fetch();
        return 0;
    };
    const HostResult result = thread.Start("HTTP", HostPriority::normal, routine, this);
    if (result) {
        Running.push_back(this);
    } else {
        Http_LogError("Create Http Thread", result.Text());
        Fail("Create Http Thread", result.Text());
    }
    return bool(result);
}

void HTTP_REQ_CONTEXT_FULL::Finish() {
    Stop();
    if (Failed()) DebugConsole.Output("HttpError:%s\n", errorText.c_str());
    for (const auto& [name, value] : answerHeaders)
        DsMap_AddString(headerMap, name.c_str(), value.c_str());
    status = REQUEST_FINISHED;
}

void HTTP_REQ_CONTEXT_FULL::Stop() {
    if (transfer) transfer->Cancel();
    thread.Join();
    transfer.reset();
    std::erase(Running, this);
}

HTTP_REQ_CONTEXT_FULL::~HTTP_REQ_CONTEXT_FULL() {
    Stop();
    if (status != REQUEST_FINISHED) std::erase(Waiting, this);
}

int StartRequest(HostHttpRequest wanted, Owner owner, int32_t openedStatus, int32_t waitingStatus) {
    if (std::string problem; !Host_StartWeb(problem)) {
        Http_LogError("InternetOpen", problem);
        return -1;
    }
    wanted.agent = "Zorvane HTTP";
    auto request = std::make_unique<HTTP_REQ_CONTEXT_FULL>(std::move(wanted), openedStatus, owner);
    if (Running.size() == MOST_THREADS) {
        request->status = waitingStatus;
        Waiting.push_back(request.get());
    } else if (!request->Start()) {
        return -1;
    }
    return request.release()->id; // the list owns it
}

std::vector<uint8_t> BodyOf(const char* body, int length) {
    if (!body) return {};
    return {body, body + (length < 0 ? std::strlen(body) : static_cast<size_t>(length))};
}

} // namespace

int Http_Get(const char* url, HTTP_REQ_CONTEXT::CompleteRoutine complete, HTTP_REQ_CONTEXT::Routine cleanUp,
             void* userData, HTTP_REQ_CONTEXT::Routine receive) {
    return StartRequest({.url = url, .method = "GET"}, {complete, cleanUp, userData, receive}, REQUEST_OPENED,
                        REQUEST_GET_WAITS);
}

int Http_Post(const char* url, const char* form, HTTP_REQ_CONTEXT::CompleteRoutine complete,
              HTTP_REQ_CONTEXT::Routine cleanUp, void* userData) {
    return StartRequest({.url = url,
                         .method = "POST",
                         .headers = {"Content-Type: application/x-www-form-urlencoded"},
                         .acceptsAnyType = true,
                         .body = BodyOf(form, -1)},
                        {complete, cleanUp, userData}, REQUEST_OPENED, REQUEST_POST_WAITS);
}

int Http_Request(const char* url, const char* method, const char* headers, const char* body,
                 HTTP_REQ_CONTEXT::CompleteRoutine complete, HTTP_REQ_CONTEXT::Routine cleanUp,
                 void* userData, int bodyLength) {
    const std::string verb = method && *method ? method : "GET";
    const int32_t opened = verb == "POST"  ? int32_t(REQUEST_OPENED_POST)
                           : verb == "GET" ? int32_t(REQUEST_OPENED)
                                           : int32_t(REQUEST_STARTED);
    return StartRequest({.url = url,
                         .method = verb,
                         .headers = LinesOf(headers ? headers : ""),
                         .acceptsAnyType = verb != "GET",
                         .body = BodyOf(body, bodyLength)},
                        {complete, cleanUp, userData}, opened, REQUEST_OTHER_WAITS);
}

bool Http_IsUrl(const char* text) {
    const std::string_view url = text;
    return url.starts_with("http://") || url.starts_with("https://");
}

bool Http_Failed(const HTTP_REQ_CONTEXT& request) {
    const auto* full = dynamic_cast<const HTTP_REQ_CONTEXT_FULL*>(&request);
    return full && full->Failed();
}

namespace {

// Removes them from Running, too.
template<class Condition> void ForEachRunning(Condition condition, void (HTTP_REQ_CONTEXT_FULL::*end)()) {
    for (size_t index = Running.size(); index-- > 0;)
        if ((Running[index]->*condition)()) (Running[index]->*end)();
}

void StartWaiting() {
    while (Running.size() < MOST_THREADS && !Waiting.empty()) {
        HTTP_REQ_CONTEXT_FULL* request = Waiting.front();
        Waiting.pop_front();
        if (!request->Start()) request->Finish(); // its owner has been given an id, and waits for the event
    }
}

} // namespace

void Http_ReapThreads() {
    ForEachRunning(&HTTP_REQ_CONTEXT_FULL::ThreadHasEnded, &HTTP_REQ_CONTEXT_FULL::Finish);
    StartWaiting();
}

void Http_StopDownloads() {
    std::erase_if(Waiting, [](const auto* request) { return request->Downloads(); });
    ForEachRunning(&HTTP_REQ_CONTEXT_FULL::Downloads, &HTTP_REQ_CONTEXT_FULL::Stop);
}

void Http_StopAll(int64_t longest) {
    const int64_t deadline = Timing_Time() + longest;
    for (StartWaiting(); !Running.empty() && Timing_Time() < deadline; StartWaiting()) {
        ForEachRunning(&HTTP_REQ_CONTEXT_FULL::HasArrived, &HTTP_REQ_CONTEXT_FULL::Stop);
        Thread_Sleep(1);
    }
    Waiting.clear();
    while (!Running.empty())
        Running.back()->Stop();
}
