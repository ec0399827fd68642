#include "host/desktop/helpers.h"

#include <SDL.h>
#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <pthread.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include "host/desktop/child_programs.h"
#include "host/desktop/event_intake.h"
#include "host/desktop/x11_display.h"
#include "host/os/language.h"

namespace {

constexpr char SHOW_MESSAGE[] = "--show-message", KEEP_CLIPBOARD[] = "--keep-clipboard";
constexpr int CLOSED = 100, FAILED = 101; // exit codes; those below are the buttons

// --- in the other process ---------------------------------------------------------------------------------

pid_t Starter = 0;

void EndWithStarter() {
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    if (getppid() != Starter) _exit(CLOSED); // it ended before that
}

// What other users of the machine must not read in its list of processes.
std::string ReadInput() {
    std::string text;
    char block[4096];
    for (ssize_t length; (length = read(STDIN_FILENO, block, sizeof block)) > 0;)
        text.append(block, size_t(length));
    return text;
}

// The box stays in front of this window of the other process. Null where there is none: the box then lies in
// the middle of the first screen, which the library has to know for that.
SDL_Window* TakeOwner(const char* number) {
    const unsigned long owner = std::strtoul(number, nullptr, 10);
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "x11");
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1"); // SIGTERM closes the box
    if (SDL_Init(SDL_INIT_VIDEO) != 0 || !owner) return nullptr;
    return SDL_CreateWindowFrom(reinterpret_cast<void*>(owner));
}

// The words: who started this, the Escape key's button, the game's window. The input: caption, text, buttons.
void ShowMessage(char** words) {
    Starter = std::atoi(words[0]);
    EndWithStarter();
    SDL_Window* owner = TakeOwner(words[2]);
    Starter = getpid(); // the library shows the box in a further process
    pthread_atfork(nullptr, nullptr, EndWithStarter);
    std::string input = ReadInput();
    for (size_t tab; (tab = input.find('\t')) != input.npos;) // the library has a sign for it, but no room
        input.replace(tab, 1, "    ");
    std::vector<const char*> texts;
    for (size_t start = 0; start < input.size(); start += std::strlen(texts.back()) + 1)
        texts.push_back(input.c_str() + start);
    const size_t escape = size_t(std::atoi(words[1])), count = std::min<size_t>(texts.size(), 6) - 2;
    if (texts.size() < 3 || escape >= count) _exit(FAILED);
    SDL_MessageBoxButtonData buttons[4] = {};
    for (size_t i = 0; i < count; ++i)
        buttons[i] = {0, int(i), texts[i + 2]};
    buttons[0].flags |= SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT;
    buttons[escape].flags |= SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT;
    const SDL_MessageBoxData box = {
        SDL_MESSAGEBOX_BUTTONS_LEFT_TO_RIGHT, owner, texts[0], texts[1], int(count), buttons, nullptr};
    // Where it cannot draw one, the library would ask zenity, with the text in the list of processes.
    setenv("PATH", "/dev/null", 1);
    // In a locale of another encoding it leaves out every line that is not plain English.
    if (!Host_UserLocaleIsUtf8()) setenv("LC_ALL", "C.UTF-8", 1);
    int pressed = -1;
    if (SDL_ShowMessageBox(&box, &pressed) != 0) _exit(FAILED);
    _exit(pressed >= 0 ? pressed : CLOSED);
}

// Under X whoever has copied a text must be there to hand it out.
void KeepClipboard() {
    setsid(); // the terminal may close
    const std::string text = ReadInput();
    WindowLibrary_PreferX11(); // the game was there
    if (SDL_Init(SDL_INIT_VIDEO) != 0 || SDL_SetClipboardText(text.c_str()) != 0) _exit(1);
    for (char* now = nullptr; (now = SDL_GetClipboardText()) && text == now; SDL_free(now))
        for (int moment = 0; moment < 50; ++moment) {
            SDL_PumpEvents();
            SDL_FlushEvents(SDL_FIRSTEVENT, SDL_LASTEVENT);
            SDL_Delay(20);
        }
    _exit(0);
}

// Before main, so that every program with dialogs has it, also one that tests them. Objects of the program's
// own are not made yet.
[[gnu::constructor]] void ServeAsHelper(int count, char** words) {
    if (count == 5 && std::strcmp(words[1], SHOW_MESSAGE) == 0) ShowMessage(words + 2);
    if (count == 2 && std::strcmp(words[1], KEEP_CLIPBOARD) == 0) KeepClipboard();
}

// --- in this one ------------------------------------------------------------------------------------------

// Answers its process id, or -1.
pid_t StartHelper(std::vector<std::string> words, const std::string& input) {
    const int file = Child_MakeInput(input);
    if (file < 0) return -1;
    words.insert(words.begin(), "/proc/self/exe");
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, file, STDIN_FILENO);
    for (int stream : {STDOUT_FILENO, STDERR_FILENO})
        posix_spawn_file_actions_addopen(&files, stream, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    const pid_t process = Child_Start(std::move(words), files);
    posix_spawn_file_actions_destroy(&files);
    close(file);
    return process;
}

} // namespace

std::optional<int> Helper_ShowMessage(const HostMessage& message) {
    std::string texts;
    const auto add = [&texts](const std::string& text) { texts.append(text.c_str()) += '\0'; };
    add(message.caption);
    add(message.text);
    for (const std::string& button : message.buttons)
        add(button);
    const OpenDialogMark mark;
    const pid_t process = StartHelper({SHOW_MESSAGE, std::to_string(getpid()), std::to_string(message.escape),
                                       std::to_string(X11_GetMessageBoxOwner())},
                                      texts);
    if (process < 0) return {};
    int status = 0;
    while (waitpid(process, &status, WNOHANG) == 0) {
        if (Events_QuitIsUnderWay()) kill(process, SIGTERM);
        Events_Idle();
    }
    if (WIFEXITED(status) && WEXITSTATUS(status) == FAILED) return {};
    return WIFEXITED(status) && WEXITSTATUS(status) < CLOSED ? WEXITSTATUS(status) : -1;
}

void Helper_KeepClipboardText(const std::string& text) { Child_Forget(StartHelper({KEEP_CLIPBOARD}, text)); }
