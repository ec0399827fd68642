#include "support/fake_dialogs.h"

namespace {

template<typename Answer> Answer TakeNext(std::deque<Answer>& answers, Answer cancelled) {
    if (answers.empty()) return cancelled;
    Answer answer = std::move(answers.front());
    answers.pop_front();
    return answer;
}

} // namespace

HostFakeDialogs::HostFakeDialogs() { Host_ReplaceDialogs(this); }
HostFakeDialogs::~HostFakeDialogs() { Host_ReplaceDialogs(nullptr); }

int HostFakeDialogs::ShowMessage(const HostMessage& message) {
    asked.push_back(message.caption + ": " + message.text);
    return TakeNext(buttons, -1);
}

HostAnswer HostFakeDialogs::Ask(const HostQuestion& question) {
    asked.push_back(question.caption + ": " + question.text);
    return TakeNext(answers, HostAnswer());
}
