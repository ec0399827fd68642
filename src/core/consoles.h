// Where every line of log text goes. OutputConsole takes what the game itself says, DebugConsole what the
// engine has to tell its developers, StartupConsole the steps of starting up. Any thread may write, also
// before main and after it.
#pragma once

#include <atomic>
#include <cstdarg>
#include <cstddef>
#include <string>

class tagIConsole {
  public:
    virtual bool IsEnabled() const { return true; }
    // Null does nothing. Lines bring their own line end.
    void Output(const char* format, ...) __attribute__((format(printf, 2, 3)));
    virtual void OutputArguments(const char* format, va_list arguments) = 0;

  protected:
    ~tagIConsole() = default; // not virtual: the consoles must outlive every static object that might log
};

// Prints to standard output, and further as the command line asked.
class TConsole final : public tagIConsole {
  public:
    explicit constexpr TConsole(bool debugFile) : debugFile(debugFile) {}
    void OutputArguments(const char* format, va_list arguments) override;

  private:
    const bool debugFile; // which of the two log files it writes
};

// Discards what it is told, unless it has been given another console to hand it to.
class DummyConsole final : public tagIConsole {
  public:
    void OutputArguments(const char* format, va_list arguments) override;
    void HandTo(tagIConsole* console) { target = console; }

  private:
    std::atomic<tagIConsole*> target = nullptr;
};

// Collects text, for reports.
class TErrStreamConsole final : public tagIConsole {
  public:
    void OutputArguments(const char* format, va_list arguments) override; // at most 16383 characters at once
    const std::string& Text() const { return text; }

  private:
    std::string text;
};

extern TConsole OutputConsole;
extern TConsole DebugConsole;
extern DummyConsole StartupConsole;

// For extension packages: at most 1023 characters.
void Console_DebugPrintf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// --- settings; an empty path means no file ---
void Console_SetOutputFile(const std::string& path); // "-output": OutputConsole is appended to it
// "-debugoutput": DebugConsole is appended to it, and StartupConsole speaks through DebugConsole.
void Console_SetDebugOutputFile(const std::string& path);
void Console_SetDebuggerOutput(bool on); // lines also reach a debugger that this process runs in

// --- the remote debugger's copy of all lines ---
void Debug_SetConsoleForwarding(bool on);
// Keeps the text until the debugger asks for it. What does not fit is dropped whole.
void Debug_ForwardConsoleText(const char* text);
std::string Debug_TakeConsoleText();
