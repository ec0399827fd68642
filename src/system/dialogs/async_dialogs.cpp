#include "system/dialogs/dialogs.h"

#include <cstdlib>
#include <deque>

#include "data/structures/ds_maps.h"
#include "graphics/window/window_services.h"
#include "host/desktop/dialogs.h"
#include "network/async_events.h"

namespace {

class DIALOG_REQ_CONTEXT;
std::deque<DIALOG_REQ_CONTEXT*> Waiting; // the first one is on the screen

class DIALOG_REQ_CONTEXT final : public HTTP_REQ_CONTEXT {
  public:
    DIALOG_REQ_CONTEXT(DialogKind kind, const std::string& text, const std::string& initial)
        : HTTP_REQ_CONTEXT(nullptr, 0, Complete, nullptr, nullptr), kind(kind), text(text),
          initial(Dialog_FitEntry(initial)) {
        Waiting.push_back(this);
    }
    ~DIALOG_REQ_CONTEXT() override { std::erase(Waiting, this); }

    void Show();
    void Update();

  private:
    static int Complete(HTTP_REQ_CONTEXT* request, void*, int32_t& map);
    int MakeMap() const;
    int MakeLoginMap() const;
    void AskForPassword();

    const DialogKind kind;
    const std::string caption = Window_GetCaption(), text, initial;
    std::unique_ptr<HostDialog> window;
    HostAnswer answer;
    std::optional<std::string> userName; // once the first half of a login is answered
};

void DIALOG_REQ_CONTEXT::Show() {
    switch (kind) {
    case DialogKind::input:
        window = Host_OpenDialog({HostQuestionKind::text, caption, text, initial});
        break;
    case DialogKind::question:
        window = Host_OpenDialog({HostQuestionKind::yesNo, caption, text});
        break;
    case DialogKind::message:
        window = Host_OpenDialog({HostQuestionKind::message, caption, text});
        break;
    case DialogKind::login:
        window = Host_OpenDialog({HostQuestionKind::text, "Login", "Username", Dialog_FitEntry(text)});
        break;
    }
}

// The dialog is a program of its own, whose arguments every user of the machine can read. So the password
// that the game suggests stays here, and counts when the player types none.
void DIALOG_REQ_CONTEXT::AskForPassword() {
    userName = answer.text;
    window = Host_OpenDialog({HostQuestionKind::password, "Login",
                              initial.empty() ? "Password" : "Password (leave it empty to keep it)"});
}

void DIALOG_REQ_CONTEXT::Update() {
    if (!window || !window->Finished(answer)) return;
    window.reset();
    answer.text = answer.accepted ? Dialog_FitEntry(answer.text) : "";
    if (kind == DialogKind::login && answer.accepted && !userName) return AskForPassword();
    status = REQUEST_FINISHED;
}

int DIALOG_REQ_CONTEXT::MakeLoginMap() const {
    const std::string name = answer.accepted ? *userName : "";
    const std::string password = name.empty() ? "" : answer.text.empty() ? initial : answer.text;
    return DsMap_CreateWithValues({{"id", id},
                                   {"username", name.c_str()},
                                   {"password", password.c_str()},
                                   {"status", name.empty() ? 0 : name.size() + 1}});
}

int DIALOG_REQ_CONTEXT::MakeMap() const {
    if (kind == DialogKind::login) return MakeLoginMap();
    if (kind == DialogKind::message) return DsMap_CreateWithValues({{"id", id}, {"status", 1}});
    const char* result = kind == DialogKind::question && answer.accepted ? "1" : answer.text.c_str();
    return DsMap_CreateWithValues(
        {{"id", id}, {"result", result}, {"value", std::atof(result)}, {"status", answer.accepted}});
}

int DIALOG_REQ_CONTEXT::Complete(HTTP_REQ_CONTEXT* request, void*, int32_t& map) {
    auto* dialog = static_cast<DIALOG_REQ_CONTEXT*>(request);
    map = dialog->MakeMap();
    std::erase(Waiting, dialog);
    if (!Waiting.empty()) Waiting.front()->Show();
    return ASYNC_DIALOG;
}

} // namespace

int DialogAsync_Start(DialogKind kind, const std::string& text, const std::string& initial) {
    auto* request = new DIALOG_REQ_CONTEXT(kind, text, initial); // the list of requests owns it
    if (Waiting.size() == 1) request->Show();
    return request->id;
}

// Not from the list's own walk: a game that asks again after every cancelled dialog would never leave that.
void DialogAsync_Update() {
    if (!Waiting.empty()) Waiting.front()->Update();
}
