// Where each frame's time goes: a tree of the functions, scripts and engine sections that
// core/profiler_marks.h marks, with one node for each of them under each caller. It is read as a text file or
// by the debugger. What measuring costs is taken out of every figure. Times are microseconds; main thread
// only.
#pragma once

#include <cstdint>
#include <string>

class DebugReply;

namespace Profiler {

// With a file it measures from now on, and writes the file every so many seconds, or only at the end for 0.
void Init(const std::string& dumpFile, int dumpSeconds);
void DumpIfRequested();
void Free();

// Both take effect with the next frame, or at once when they end the measuring.
void SetEnabled(bool enabled);
void SetPaused(bool paused);

void BeginFrame();
void EndFrame();
void BeginStep();
void EndStep();
int64_t LastFrameOverhead(); // 0 while nothing is measured

void WriteToDebugger(DebugReply& reply); // all since the last time

} // namespace Profiler
