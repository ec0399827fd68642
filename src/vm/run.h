// One run of the interpreter's loop: from the moment when engine code calls game code until it is back.
// Whatever ends the run, a return, a runtime error or an exception of some other kind, leaves everything as
// it was before.
#pragma once

#include <cstdint>

#include "value/argument_scratch.h"
#include "vm/frame.h"

// Thrown by VM_Error while errors are suppressed: the run ends without a result.
struct VMCodeEnded {};
// Thrown at the engine code that began a run, when an exception of that run has its handler further out. It
// is no WZZVLException, which engine code takes for one that nobody handles.
struct VMUnwinding {};

bool VM_HasExceptionHandler();

class VMRun {
  public:
    VMRun(RValue* result, int argumentCount, RValue* arguments);
    ~VMRun();
    VMRun(const VMRun&) = delete;
    VMRun& operator=(const VMRun&) = delete;

    VMWatchers Watchers() const { return frame.watchers; }
    void Run(const VMCallee& callee);

  private:
    RValue* PlaceArguments(const CCode* entry);
    const VMStep* RunUntilHandler(const VMStep* step);

    ArgScratchScope scratch; // the texts of the built-in that runs this code stay
    VMExecFrame frame;
    RValue* given;
    int givenCount;
    RValue* areaBefore;
    int countBefore;
    int64_t ownerBefore;
};
