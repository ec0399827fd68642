// The process as a whole: start-up of the host layer, command line, environment, and what a
// debugger wants to know. The program's entry calls Host_Start first and Host_Stop last; clock, threads and
// files work without it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// `windowClass` is what desktops call the program until a window names its game. Without a display the start
// succeeds all the same: there are no windows then, and dialogs answer as cancelled.
void Host_Start(int argumentCount, char** arguments, const char* windowClass);
void Host_Stop();
// Ctrl+C in the terminal asks the game to end, as closing its window does. To be called for each game: the
// first signal uses it up.
void Host_EndOnSignals();

// Ends the process at once. Destructors of static objects don't run: other threads may still be using them.
[[noreturn]] void Host_Exit(int code);

const std::vector<std::string>& Host_CommandLine(); // the words after the program's name
std::string Host_ProgramPath();
std::optional<std::string> Host_GetEnvironment(const char* name);

bool Host_IsMainThread();
bool Host_HasDisplay(); // windows and dialogs can be seen

// Headless runs switch dialogs off; they then answer as cancelled and leave their text in the log.
void Host_AllowDialogs(bool allowed);
bool Host_DialogsAllowed();

// So many threads can get on at once: on the processors that it may use, or in its share of their time.
int Host_ProcessorCount();

size_t Host_StackBytesLeft(); // on the calling thread; cheap enough to ask on every call of a script
size_t Host_HeapBytesInUse(); // by everybody in the process
// Addresses for good. Memory comes with their first use, all zero. Null when there are not so many.
void* Host_ReserveMemory(size_t size);
// The same for what will be used from its beginning on without gaps. It comes in pages of 2 MB where the
// system has them, and begins at a multiple of that.
void* Host_ReserveDenseMemory(size_t size);
bool Host_AddressesAreLimited(); // so that those which are reserved and never used are missed elsewhere

bool Host_DebuggerAttached();
void Host_BreakIntoDebugger();               // does nothing unless a debugger is attached
void Host_WriteToDebugger(const char* text); // what a debugger's console shows of a program

int Host_ProcessId();
int Host_GetOSVersion();         // of the kernel: the major number times 65536, plus the minor one
std::string Host_NewUuid();      // "xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx"
std::string Host_GetMachineId(); // stays the same on one installation; "NOT SUPPORTED" where there is none
