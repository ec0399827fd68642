#include "host/net/web.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <new>
#include <string_view>
#include <strings.h>

#include "host/net/curl_library.h"
#include "host/os/clock.h"

namespace {

constexpr long MOST_REDIRECTS = 20;
constexpr long CONNECT_SECONDS = 60;
constexpr int64_t LONGEST_SILENCE = 60'000'000; // microseconds in which not a byte comes or goes
constexpr size_t MOST_HEADER_BYTES = 1 << 20;

std::string& TrustedFile = *new std::string;

std::string UrlPart(CURLU* url, CURLUPart part) {
    char* text = nullptr;
    if (Curl().url_get(url, part, &text, 0) != CURLUE_OK) return "";
    const std::string copy = text;
    Curl().free(text);
    return copy;
}

HostMoved Moved(CURLcode code, size_t count) {
    return code == CURLE_OK ? HostMoved{{}, count} : HostMoved{{code == CURLE_AGAIN ? EAGAIN : ECONNRESET}};
}

// What the library reports of one request. No exception may leave these routines, which it calls.
class Answer {
  public:
    Answer(CURL* handle, HostHttpListener& listener) : handle(handle), listener(listener) {}

    static size_t OnHeader(char* text, size_t, size_t length, void* answer) try {
        return static_cast<Answer*>(answer)->TakeLine({text, length}) ? length : 0;
    } catch (...) {
        return 0;
    }
    static size_t OnBody(char* bytes, size_t, size_t length, void* data) try {
        auto& answer = *static_cast<Answer*>(data);
        answer.Announce();
        return answer.listener.OnBody({reinterpret_cast<uint8_t*>(bytes), length}) ? length : 0;
    } catch (...) {
        return 0;
    }

    void Announce() {
        if (!std::exchange(announced, true)) listener.OnHeaders(Status(), lines);
    }

  private:
    int Status() const {
        long status = 0;
        Curl().easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
        return static_cast<int>(status);
    }

    bool TakeLine(std::string_view line) {
        headerBytes += line.size();
        line = line.substr(0, line.find_first_of("\r\n"));
        if (line.starts_with("HTTP/")) {
            lines.clear();
            leadsOn = false;
        } else if (!line.empty()) {
            lines.emplace_back(line);
            leadsOn = leadsOn || strncasecmp(lines.back().c_str(), "Location:", 9) == 0;
        } else if (const int family = Status() / 100; family != 1 && !(family == 3 && leadsOn)) {
            Announce();
        } else if (Status() == 303) {
            // What was asked for is done, and its outcome is to be fetched. The library would repeat the
            // method.
            Curl().easy_setopt(handle, CURLOPT_CUSTOMREQUEST, nullptr);
        }
        return headerBytes <= MOST_HEADER_BYTES;
    }

    CURL* const handle;
    HostHttpListener& listener;
    std::vector<std::string> lines;
    size_t headerBytes = 0;
    bool leadsOn = false;
    bool announced = false;
};

} // namespace

bool Host_StartWeb(std::string& problem) {
    problem = Curl().problem;
    return problem.empty();
}

void Host_TrustCertificates(const std::string& file) { TrustedFile = file; }

std::optional<std::string> Host_CanonicalUrl(const std::string& text) {
    const std::unique_ptr<CURLU, decltype(Curl().url_cleanup)> url(Curl().url(), Curl().url_cleanup);
    if (!url || Curl().url_set(url.get(), CURLUPART_URL, text.c_str(), CURLU_ALLOW_SPACE | CURLU_URLENCODE))
        return std::nullopt;
    if (UrlPart(url.get(), CURLUPART_PORT) == "443") Curl().url_set(url.get(), CURLUPART_SCHEME, "https", 0);
    return UrlPart(url.get(), CURLUPART_URL);
}

// --- transfers --------------------------------------------------------------------------------------------

// The group holds this one transfer only. It is there because its wait can be broken off.
struct HostWebTransfer::State {
    ~State() {
        if (group && handle) Curl().multi_remove_handle(group, handle);
        Curl().easy_cleanup(handle);
        Curl().multi_cleanup(group);
        Curl().slist_free_all(headers);
    }

    template<class Value> void Set(CURLoption option, Value value) {
        Curl().easy_setopt(handle, option, value);
    }
    void AddHeader(const std::string& line) {
        if (curl_slist* longer = Curl().slist_append(headers, line.c_str())) headers = longer;
    }
    void SetMethod(const HostHttpRequest& request);
    void SetHeaders(const HostHttpRequest& request);
    HostWebResult Run(const std::string& url);
    int64_t CountMoved() const;

    CURL* const handle = Curl().easy_init();
    CURLM* const group = Curl().multi_init();
    curl_slist* headers = nullptr;
    const std::string trustedFile = TrustedFile;
    std::atomic<bool> cancelled = false;
    char problem[CURL_ERROR_SIZE] = "";
    std::array<uint8_t, 16384> piece; // of what is being sent; as much as a secure connection takes at once
    size_t pieceSize = 0;
};

// Methods that the library knows are given to it as such, so that a redirect turns a POST into a GET. Any
// other stays what it is after 301 and 302, and needs its body there, which the library counts as that of a
// POST.
void HostWebTransfer::State::SetMethod(const HostHttpRequest& request) {
    const std::string& method = request.method;
    const bool hasBody = !request.body.empty() || method == "POST" || method == "PUT";
    if (method == "HEAD") return Set(CURLOPT_NOBODY, 1L);
    if (hasBody) {
        Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
        Set(CURLOPT_POSTFIELDS, request.body.empty() ? static_cast<const void*>("") : request.body.data());
    }
    if (method == (hasBody ? "POST" : "GET")) return;
    Set(CURLOPT_CUSTOMREQUEST, method.c_str());
    if (method != "GET") Set(CURLOPT_POSTREDIR, static_cast<long>(CURL_REDIR_POST_301 | CURL_REDIR_POST_302));
}

// To the library "Name:" means "leave out your own", and "Name;" is a header without a value.
void HostWebTransfer::State::SetHeaders(const HostHttpRequest& request) {
    for (const std::string& line : request.headers) {
        const size_t colon = line.find(':');
        const bool hasValue = colon == line.npos || line.find_first_not_of(' ', colon + 1) != line.npos;
        AddHeader(hasValue ? line : line.substr(0, colon) + ";");
    }
    AddHeader("Content-Type:");
    AddHeader("Expect:");
    if (!request.acceptsAnyType) AddHeader("Accept:");
    Set(CURLOPT_HTTPHEADER, headers);
    Set(CURLOPT_USERAGENT, request.agent.c_str());
}

HostWebResult HostWebTransfer::State::Run(const std::string& url) {
    Set(CURLOPT_URL, url.c_str());
    Set(CURLOPT_PROTOCOLS_STR, "http,https");
    // Later versions write header names in lower case, where games look for "Content-Type", and know no
    // upgrade to WebSocket.
    Set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
    Set(CURLOPT_CONNECTTIMEOUT, CONNECT_SECONDS);
    Set(CURLOPT_TCP_KEEPALIVE, 1L);
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_QUICK_EXIT, 1L); // cancelling does not wait for a name lookup that hangs
    Set(CURLOPT_ERRORBUFFER, problem);
    if (!trustedFile.empty()) {
        Set(CURLOPT_CAINFO, trustedFile.c_str());
        Set(CURLOPT_CAPATH, nullptr);
    }

    int running = 1;
    bool works = group && Curl().multi_add_handle(group, handle) == CURLM_OK, silent = false;
    int64_t moved = 0, lastMove = Host_Microseconds();
    while (works && running && !cancelled && !silent) {
        works = Curl().multi_perform(group, &running) == CURLM_OK;
        if (const int64_t before = std::exchange(moved, CountMoved()); moved != before)
            lastMove = Host_Microseconds();
        silent = Host_Microseconds() - lastMove > LONGEST_SILENCE;
        if (works && running && !silent)
            works = Curl().multi_poll(group, nullptr, 0, 1000, nullptr) == CURLM_OK;
    }
    int waiting;
    const CURLMsg* end = Curl().multi_info_read(group, &waiting);
    const CURLcode code = end      ? end->data.result
                          : silent ? CURLE_OPERATION_TIMEDOUT
                          : works  ? CURLE_ABORTED_BY_CALLBACK
                                   : CURLE_FAILED_INIT;
    if (code == CURLE_OK) return {};
    return {code, *problem ? problem : Curl().easy_strerror(code)};
}

// Bytes of the request and of the answer, with their headers.
int64_t HostWebTransfer::State::CountMoved() const {
    long requestHead = 0, answerHead = 0;
    curl_off_t sent = 0, received = 0;
    Curl().easy_getinfo(handle, CURLINFO_REQUEST_SIZE, &requestHead);
    Curl().easy_getinfo(handle, CURLINFO_HEADER_SIZE, &answerHead);
    Curl().easy_getinfo(handle, CURLINFO_SIZE_UPLOAD_T, &sent);
    Curl().easy_getinfo(handle, CURLINFO_SIZE_DOWNLOAD_T, &received);
    return requestHead + answerHead + sent + received;
}

HostWebTransfer::HostWebTransfer() : state(std::make_unique<State>()) {}
HostWebTransfer::~HostWebTransfer() = default;

HostWebResult HostWebTransfer::Fetch(const HostHttpRequest& request, HostHttpListener& listener) {
    Answer answer(state->handle, listener);
    state->SetMethod(request);
    state->SetHeaders(request);
    state->Set(CURLOPT_FOLLOWLOCATION, 1L);
    state->Set(CURLOPT_MAXREDIRS, MOST_REDIRECTS);
    state->Set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L); // a proxy's
    state->Set(CURLOPT_HEADERFUNCTION, Answer::OnHeader);
    state->Set(CURLOPT_HEADERDATA, &answer);
    state->Set(CURLOPT_WRITEFUNCTION, Answer::OnBody);
    state->Set(CURLOPT_WRITEDATA, &answer);
    const HostWebResult result = state->Run(request.url);
    Curl().multi_remove_handle(state->group, state->handle); // while `answer` is still there
    if (result) answer.Announce();
    return result;
}

HostWebResult HostWebTransfer::Connect(const std::string& host, int port, bool secure) {
    state->Set(CURLOPT_CONNECT_ONLY, 1L);
    state->Set(CURLOPT_HTTPPROXYTUNNEL, 1L);
    return state->Run((secure ? "https://" : "http://") + host + ":" + std::to_string(port));
}

void HostWebTransfer::Cancel() {
    state->cancelled = true;
    Curl().multi_wakeup(state->group);
}

// A secure connection that could not take some bytes wants the very same ones again, from the same place.
HostMoved HostWebTransfer::Send(std::span<const uint8_t> bytes) {
    if (state->pieceSize == 0) {
        state->pieceSize = std::min(bytes.size(), state->piece.size());
        std::copy_n(bytes.data(), state->pieceSize, state->piece.data());
    }
    size_t count = 0;
    const CURLcode code = Curl().easy_send(state->handle, state->piece.data(), state->pieceSize, &count);
    if (code != CURLE_AGAIN) state->pieceSize = 0;
    return Moved(code, count);
}

HostMoved HostWebTransfer::Receive(std::span<uint8_t> room) {
    size_t count = 0;
    const CURLcode code = Curl().easy_recv(state->handle, room.data(), room.size(), &count);
    return Moved(code, count);
}
