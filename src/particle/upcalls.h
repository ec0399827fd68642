// What particles expect of the floors above them.
#pragma once

// --- runner

extern int Run_FramesLastSecond;
