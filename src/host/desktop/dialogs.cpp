#include "host/desktop/dialogs.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

#include "host/desktop/child_programs.h"
#include "host/desktop/event_intake.h"
#include "host/desktop/helpers.h"
#include "host/desktop/x11_display.h"
#include "host/os/clock.h"
#include "host/os/files.h"
#include "host/os/language.h"
#include "host/os/process.h"
#include "host/upcalls.h"

namespace {

HostDialogs* replacement = nullptr;

bool PlayerAnswers() { return Host_CanShowDialogs() && !Events_QuitIsUnderWay(); }

void LogUnseen(const std::string& caption, const std::string& text) {
    Host_Log(("Dialog cancelled, nobody can see it: " + caption + ": " + text + "\n").c_str());
}

// A dialog is as wide as its longest line and as high as all of them, also beyond the edge of the screen.
std::string FitToScreen(const std::string& text) {
    constexpr int LETTER = 8, MARGINS = 40, LINE = 24, ROOM_FOR_BUTTONS = 200; // pixels
    const HostSize screen = Host_ScreenSize();
    const size_t widest = size_t(std::clamp((screen.width - MARGINS) / LETTER, 40, 110));
    int linesLeft = std::max((screen.height - ROOM_FOR_BUTTONS) / LINE, 10);
    std::istringstream lines(text);
    std::string fitting;
    const auto add = [&](const std::string& line) {
        if (--linesLeft > 0) fitting += line + "\n";
    };
    for (std::string line; std::getline(lines, line);) {
        while (line.size() > widest && linesLeft > 0) { // a text can have megabytes
            size_t end = line.rfind(' ', widest);
            const bool atBlank = end != line.npos && end > 0;
            if (!atBlank) // some languages have none
                for (end = widest; end > 1 && (line[end] & 0xC0) == 0x80;)
                    --end;
            add(line.substr(0, end));
            line.erase(0, end + atBlank);
        }
        add(line);
    }
    if (linesLeft <= 0) {
        Host_Log((text + "\n").c_str());
        fitting += "... (the log has the whole text)\n";
    }
    return fitting.substr(0, fitting.rfind('\n'));
}

// --- the desktop's dialog program -------------------------------------------------------------------------

// Where the program reads "_" as a mark for the letter behind it, and "\n" as a line end.
std::string Escape(const std::string& text) {
    std::string escaped;
    for (char character : text) {
        if (character == '_' || character == '\\') escaped += character;
        escaped += character;
    }
    return escaped;
}

// Without a folder the program would offer files of other days, from everywhere.
std::string StartingPlace(const HostQuestion& question) {
    if (question.initial.starts_with('/')) return question.initial;
    return Host_FullPath(question.folder.empty() ? "." : question.folder) + "/" + question.initial;
}

// Each argument is one word to the program, whatever the game has put into its texts: no shell reads them.
std::vector<std::string> Arguments(const HostQuestion& question) {
    std::vector<std::string> arguments = {"zenity", "--title=" + question.caption};
    const auto add = [&arguments](std::initializer_list<std::string> more) {
        arguments.insert(arguments.end(), more);
    };
    switch (question.kind) {
    case HostQuestionKind::message:
        add({"--info", "--no-markup", "--no-wrap", "--text=" + FitToScreen(question.text)});
        break;
    case HostQuestionKind::yesNo:
        add({"--question", "--no-markup", "--no-wrap", "--text=" + FitToScreen(question.text),
             "--ok-label=Yes", "--cancel-label=No"});
        break;
    case HostQuestionKind::password:
        add({"--hide-text"});
        [[fallthrough]];
    case HostQuestionKind::text:
        add({"--entry", "--text=" + Escape(FitToScreen(question.text)), "--entry-text=" + question.initial});
        break;
    case HostQuestionKind::saveFile:
        add({"--save", "--confirm-overwrite"});
        [[fallthrough]];
    case HostQuestionKind::openFile:
        add({"--file-selection", "--filename=" + StartingPlace(question)});
        for (const HostFileFilter& filter : question.filters) {
            std::string patterns = filter.patterns;
            std::replace(patterns.begin(), patterns.end(), ';', ' ');
            add({"--file-filter=" + filter.description + " | " + patterns});
        }
        break;
    }
    return arguments;
}

// How the program ends for the Escape key and for further buttons. By itself it would as after a failure.
constexpr int LEFT = 3;

// Starts the program with a pipe at its standard output, and the text at its input. Answers its process id,
// or -1.
pid_t Start(std::vector<std::string> arguments, int& output, const std::string& input = "") {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return -1;

    std::vector<char*> environment; // the first of a name counts
    // In a locale of another encoding the program refuses texts that are not plain English.
    std::string utf8 = "LC_ALL=C.UTF-8";
    if (!Host_UserLocaleIsUtf8()) environment.push_back(utf8.data());
    // The window in front of which the dialog stays; until here it may be that of a terminal.
    const unsigned long game = X11_GetGameWindow();
    std::string owner = "WINDOWID=" + std::to_string(game);
    if (game) environment.push_back(owner.data());
    // A desktop may have another display beside the game's, from where a dialog cannot stay in front of it.
    std::string display = "GDK_BACKEND=x11,*";
    if (game && !std::getenv("GDK_BACKEND")) environment.push_back(display.data());
    std::string escape = "ZENITY_ESC=" + std::to_string(LEFT);
    std::string button = "ZENITY_EXTRA=" + std::to_string(LEFT);
    environment.insert(environment.end(), {escape.data(), button.data()});
    for (char** variable = environ; *variable; ++variable)
        environment.push_back(*variable);
    environment.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    const int file = input.empty() ? -1 : Child_MakeInput(input);
    if (file >= 0) posix_spawn_file_actions_adddup2(&actions, file, STDIN_FILENO);
    const pid_t process = Child_Start(std::move(arguments), actions, environment.data());
    posix_spawn_file_actions_destroy(&actions);
    if (file >= 0) close(file);
    close(ends[1]);
    if (process < 0) {
        close(ends[0]);
        return -1;
    }
    fcntl(ends[0], F_SETFL, O_NONBLOCK);
    output = ends[0];
    return process;
}

void LogOnce(const char* text) { // games ask again and again
    static std::set<std::string> told;
    if (told.insert(text).second) Host_Log(text);
}

class ProgramDialog : public HostDialog {
  public:
    ProgramDialog(pid_t process, int output, bool modal) : modal(modal), process(process), output(output) {}

    ~ProgramDialog() override {
        if (process > 0) {
            kill(process, SIGTERM);
            waitpid(process, nullptr, 0);
        }
        close(output);
    }

    bool HasEnded() {
        char block[1024];
        ssize_t length;
        while ((length = read(output, block, sizeof block)) > 0)
            text.append(block, size_t(length));
        if (length < 0 && (errno == EAGAIN || errno == EINTR)) {
            LookForWindow();
            return false;
        }
        if (process > 0) {
            int status = 0;
            if (waitpid(process, &status, 0) == process && WIFEXITED(status)) exitCode = WEXITSTATUS(status);
            process = -1;
            if (!text.empty() && text.back() == '\n') text.pop_back();
        }
        return true;
    }
    int ExitCode() const { return exitCode; } // once it has ended; -1: not by itself
    const std::string& Text() const { return text; }

    bool Finished(HostAnswer& answer) override {
        if (!HasEnded()) return false;
        const bool accepted = exitCode == 0;
        answer = {accepted, accepted ? text : ""};
        return true;
    }

  private:
    // The game would hide it with the next click: from version 4 on, the program no longer reads WINDOWID.
    // Now and then, and not for ever, as each look takes time from a game that goes on.
    void LookForWindow() {
        constexpr int64_t PAUSE = 100'000, LONGEST_START = 10'000'000; // microseconds
        const int64_t now = Host_Microseconds();
        if (isInFront || now < nextLook || now > opened + LONGEST_START) return;
        nextLook = now + PAUSE;
        const std::optional<bool> found = X11_KeepDialogInFront(process, modal);
        isInFront = found.value_or(false);
        if (!found) opened = now; // the search begins when the game is back
    }

    OpenDialogMark mark;
    const bool modal;
    int64_t opened = Host_Microseconds();
    int64_t nextLook = 0;
    bool isInFront = false;
    pid_t process;
    int output;
    std::string text;
    int exitCode = -1;
};

// One that was answered before anybody could see it.
class AnsweredDialog : public HostDialog {
  public:
    explicit AnsweredDialog(HostAnswer answer) : answer(std::move(answer)) {}
    bool Finished(HostAnswer& result) override {
        result = answer;
        return true;
    }

  private:
    HostAnswer answer;
};

// --- a message box of that program -------------------------------------------------------------------------

// What the program has left behind. The engine waits, but its window stays alive.
struct Ended {
    int exitCode;
    std::string output;
};
std::optional<Ended> Run(std::vector<std::string> arguments, const std::string& input = "") {
    int output = -1;
    const pid_t process = Start(std::move(arguments), output, input);
    if (process < 0) return {};
    ProgramDialog dialog(process, output, true);
    while (!dialog.HasEnded() && !Events_QuitIsUnderWay())
        Events_Idle();
    return Ended{dialog.ExitCode(), dialog.Text()};
}

bool ReadsMarkup() {
    int major = 0, minor = 0;
    const auto version = Run({"zenity", "--version"});
    return version && std::sscanf(version->output.c_str(), "%d.%d", &major, &minor) == 2 &&
           (major > 3 || minor >= 90);
}

// As the news of a progress, with every byte that could mean something to the program written as a number.
std::string ProgressNews(const std::string& text) {
    const bool isMarkup = text.find_first_of("<&") != text.npos && ReadsMarkup();
    std::string news = "#";
    for (unsigned char byte : text) {
        char piece[8];
        const bool isPlain = byte >= ' ' && byte <= '~' && byte != '\\';
        const bool isMark = isMarkup && (byte == '<' || byte == '&');
        std::snprintf(piece, sizeof piece, isMark ? "&#%d;" : isPlain ? "%c" : "\\%03o", byte);
        news += piece;
    }
    return news + "\n";
}

// The text comes when the box has its place. It would grow beyond the screen, unless it has the room already.
HostSize SizeFor(const std::string& text) {
    constexpr int NARROWEST = 300, LETTER = 8, LINE = 20, MARGINS = 40, ROOM_FOR_BUTTONS = 100; // pixels
    std::istringstream lines(text);
    HostSize size{NARROWEST, ROOM_FOR_BUTTONS};
    for (std::string line; std::getline(lines, line); size.height += LINE)
        size.width = std::max(size.width, int(line.size()) * LETTER + MARGINS);
    return size;
}

// Answers as Helper_ShowMessage does. The program takes the text of a message from nowhere but its arguments,
// which every user of the machine can read. It does read how a progress is going: this one is complete.
std::optional<int> ShowWithProgram(const HostMessage& message) {
    const HostSize size = SizeFor(message.text);
    std::vector<std::string> arguments = {"zenity",
                                          "--progress",
                                          "--percentage=100",
                                          "--no-cancel",
                                          "--modal",
                                          "--title=" + message.caption,
                                          "--text=",
                                          "--width=" + std::to_string(size.width),
                                          "--height=" + std::to_string(size.height),
                                          "--ok-label=" + message.buttons[0]};
    for (size_t i = 1; i < message.buttons.size(); ++i)
        arguments.push_back("--extra-button=" + message.buttons[i]);
    const auto ended = Run(std::move(arguments), ProgressNews(message.text));
    if (!ended) return {};
    const auto pressed = std::ranges::find(message.buttons, ended->output);
    if (pressed != message.buttons.end()) return int(pressed - message.buttons.begin());
    if (ended->exitCode == 0) return 0;
    if (ended->exitCode == LEFT) return message.escape;
    return Events_QuitIsUnderWay() ? std::optional(-1) : std::nullopt;
}

// --- either -----------------------------------------------------------------------------------------------

// A modal one has the keys even after a click on the game, which stands still.
std::unique_ptr<HostDialog> Open(const HostQuestion& question, bool modal) {
    if (replacement) return std::make_unique<AnsweredDialog>(replacement->Ask(question));
    if (PlayerAnswers()) {
        int output = -1;
        std::vector<std::string> arguments = Arguments(question);
        if (modal) arguments.push_back("--modal");
        const pid_t process = Start(std::move(arguments), output);
        if (process > 0) return std::make_unique<ProgramDialog>(process, output, modal);
        LogOnce(
            "Prompts, file dialogs and asynchronous dialogs need the program zenity, which does not start\n");
    }
    LogUnseen(question.caption, question.text);
    return std::make_unique<AnsweredDialog>(HostAnswer());
}

} // namespace

bool Host_CanShowDialogs() { return replacement || (Host_HasDisplay() && Host_DialogsAllowed()); }

void Host_ReplaceDialogs(HostDialogs* dialogs) { replacement = dialogs; }

int Host_ShowMessage(const HostMessage& message) {
    if (replacement) return replacement->ShowMessage(message);
    if (PlayerAnswers()) {
        HostMessage fitting = message;
        fitting.text = FitToScreen(message.text);
        if (message.escape < 0) fitting.escape = int(message.buttons.size()) - 1;
        if (const auto pressed = Helper_ShowMessage(fitting)) return *pressed;
        if (const auto pressed = ShowWithProgram(fitting)) return *pressed;
        LogOnce("Message boxes need fonts on the X server, or the program zenity; there is neither\n");
    }
    LogUnseen(message.caption, message.text);
    return -1;
}

std::unique_ptr<HostDialog> Host_OpenDialog(const HostQuestion& question) { return Open(question, false); }

HostAnswer Host_Ask(const HostQuestion& question) {
    const std::unique_ptr<HostDialog> dialog = Open(question, true);
    HostAnswer answer;
    while (!dialog->Finished(answer) && !Events_QuitIsUnderWay()) {
        Events_Idle();
    }
    return answer;
}
