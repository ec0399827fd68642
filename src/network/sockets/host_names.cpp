#include "network/sockets/host_names.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <memory>

#include "core/time/timing.h"
#include "host/os/threads.h"

namespace {

constexpr int64_t ANSWER_HOLDS = 60'000'000, FAILURE_HOLDS = 1'000'000; // microseconds
constexpr size_t MOST_NAMES = 1000;
constexpr int MOST_QUESTIONS = 16;

// Shared with its thread, for which nobody waits: the game may end long before the name server answers.
struct Question {
    explicit Question(const std::string& name) : name(name) {}

    const std::string name;
    std::optional<uint32_t> address;
    std::atomic<bool> answered = false;
    HostSignal signal;
};
using SharedQuestion = std::shared_ptr<Question>;

struct KnownHost {
    std::optional<uint32_t> address;
    int64_t holdsUntil = INT64_MIN;
    SharedQuestion question;
};
auto& KnownHosts = *new std::map<std::string, KnownHost>;

SharedQuestion Ask(const std::string& name) {
    auto question = std::make_shared<Question>(name);
    auto share = std::make_unique<SharedQuestion>(question);
    const auto lookUp = [](void* data) -> int64_t {
        const std::unique_ptr<SharedQuestion> own(static_cast<SharedQuestion*>(data));
        Question& question = **own;
        question.address = Host_LookUpName(question.name.c_str());
        question.answered = true;
        question.signal.Set();
        return 0;
    };
    if (HostThread().Start("Name lookup", HostPriority::normal, lookUp, share.get())) {
        share.release();
    } else {
        question->answered = true; // as a name server does that fails
        question->signal.Set();
    }
    return question;
}

// An answer stays with its question until somebody looks the name up again.
bool IsUnderWay(const std::pair<const std::string, KnownHost>& host) {
    return host.second.question && !host.second.question->answered;
}
bool MayAsk() { return std::ranges::count_if(KnownHosts, IsUnderWay) < MOST_QUESTIONS; }

KnownHost& Find(const std::string& name) {
    if (KnownHosts.size() >= MOST_NAMES && !KnownHosts.contains(name))
        std::erase_if(KnownHosts, std::not_fn(IsUnderWay));
    return KnownHosts[name];
}

} // namespace

HostLookup HostName_LookUp(const std::string& name, int port, int waitMilliseconds) {
    if (const std::optional<uint32_t> address = Host_ReadAddress(name.c_str()))
        return {HostLookup::FOUND, {*address, uint16_t(port)}};
    KnownHost& host = Find(name);
    if (!host.question && Timing_Time() > host.holdsUntil && (waitMilliseconds != 0 || MayAsk()))
        host.question = Ask(name);
    if (host.question && !host.address && waitMilliseconds != 0)
        host.question->signal.Wait(waitMilliseconds * int64_t(1000));
    if (host.question && host.question->answered) {
        const SharedQuestion question = std::exchange(host.question, nullptr);
        if (question->address) host.address = question->address;
        host.holdsUntil = Timing_Time() + (question->address ? ANSWER_HOLDS : FAILURE_HOLDS);
    }
    if (host.address) return {HostLookup::FOUND, {*host.address, uint16_t(port)}};
    return {Timing_Time() > host.holdsUntil ? HostLookup::UNDER_WAY : HostLookup::NOT_FOUND};
}
