// The entry point of both programs.
#include "host/os/process.h"
#include "runner/program.h"

int main(int argumentCount, char** arguments) {
    Host_Start(argumentCount, arguments, "Zorvane");
    const int exitCode = Runner_Main();
    Host_Stop();
    return exitCode;
}
