// Saves and loads of buffers that game code queues, one by one or as a group whose name becomes their folder.
// The frame's stage of asynchronous events carries them out, on the main thread, and runs one "Save-Load"
// event for each request, the newest first. On the disk they follow each other as game code has asked for
// them. Misuse is a runtime error that leaves everything as it was.
#pragma once

#include <string>

// Both answer the request's id; -1 within a group, and after an error.
// The bytes are taken at once. What of the range lies outside the buffer is left out.
int BufferAsync_Save(int buffer, const std::string& name, int offset, int count);
// The buffer cannot be deleted until the event.
int BufferAsync_Load(int buffer, const std::string& name, int offset, int count);

void BufferAsync_BeginGroup(const std::string& name);
int BufferAsync_EndGroup(); // the request's id, or -1

// The saves that wait, before something that the process may not survive. Their events come in their time.
void BufferAsync_WriteSaves();
// When the game ends: the saves that still wait are written, without an event. A group that was never ended
// is dropped.
void BufferAsync_Shutdown();
