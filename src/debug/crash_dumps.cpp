// A crash may come from inside the heap, so all that takes memory is done beforehand, or last of all.
#include "debug/crash_dumps.h"

#include "core/consoles.h"
#include "host/os/crashes.h"
#include "host/os/files.h"
#include "host/os/process.h"
#include "script/code.h"
#include "script/errors.h"
#include "vm/debugging/debugging.h"
#include "vm/debugging/source_lines.h"

namespace {

constexpr int EXIT_CODE = 1;
constexpr int MOST_CALLS = 100;

struct DumpSettings {
    bool full = false;
    bool folderGiven = false;
    std::string name;
    std::string path;
};
DumpSettings& Settings = *new DumpSettings; // the process may crash while it ends

void SetFolder(const std::string& folder) {
    Settings.path = Host_FullPath(folder.empty() ? "." : folder);
    if (!Settings.path.ends_with('/')) Settings.path += '/';
    Settings.path += Settings.name + ".dmp";
}

// Built-in and compiled functions, then interpreted ones; each innermost first. Finding lines takes memory.
void WriteScriptStack(HostCrashFile& out, bool withLines) {
    if (!Host_IsMainThread()) return; // which goes on meanwhile, and had no part in it
    int count = 0;
    for (const CompiledFrame* frame = Frame_Chain(); frame && count++ < MOST_CALLS; frame = frame->next) {
        if (frame->line >= 0)
            out.Print("%s:%d\n", frame->name, frame->line + 1);
        else
            out.Print("%s\n", frame->name);
    }
    VMCallView calls[MOST_CALLS];
    for (const VMCallView& call : std::span(calls, VM_Calls(calls))) {
        const CCode* code = call.entry;
        out.Print("%s", code ? code->Name() : "watch");
        if (withLines && code && code->lineTable)
            out.Print(":%d", Debug_GetSourceLine(Debug_FindLineEntry(code->lineTable.get(), call.position),
                                                 code->source));
        out.Print("\n");
    }
}

void CreateMiniDump(const HostCrash& crash, HostCrashFile& console) {
    DebugConsole.Output("CreateMiniDump called...\n");
    DebugConsole.Output("minidump - %s\n", Settings.name.c_str());
    const char* path = Settings.path.c_str();
    HostCrashFile dump(path);
    if (dump.Error()) return console.Print("CreateFile %s failed. Error: %u \n", path, dump.Error());
    Host_DescribeCrash(crash, Settings.full, dump);
    dump.Print("\nScript stack:\n");
    WriteScriptStack(dump, true);
    if (dump.Error())
        console.Print("MiniDumpWriteDump failed. Error: %u \n", dump.Error());
    else
        console.Print("Minidump created.\n");
    console.Print("Minidump filepath is %s.\n", path);
}

void Runner_UnhandledExceptionFilter(const HostCrash& crash) {
    Host_EndIfCrashReportFails(EXIT_CODE);
    HostCrashFile console;
    console.Print("\nException detected during headless!\nZVL stack frame is!\n");
    WriteScriptStack(console, false);
    VMCallView running;
    if (Host_IsMainThread() && VM_Calls({&running, 1}) > 0 && running.entry)
        console.Print("Failing function is\n%s\n", running.entry->Name());
    CreateMiniDump(crash, console);
    OutputConsole.Output("Exception happened code=%08x address=%p\n", crash.signal, crash.address);
    Host_Exit(EXIT_CODE);
}

} // namespace

void CrashDump_Install(bool full, const std::string& folder) {
    Settings = {full, !folder.empty(), Host_NewUuid()};
    SetFolder(folder);
    Host_InstallCrashHandler(Runner_UnhandledExceptionFilter);
}

void CrashDump_SetSaveArea(const std::string& folder) {
    if (!Settings.folderGiven) SetFolder(folder);
}
