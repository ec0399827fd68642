// Switches of the interpreter that the command line sets. The interpreter itself is entered through
// script/upcalls.h.
#pragma once

// "-trace": every run and every call of a script leaves a line in the log.
extern bool VM_TraceCalls;
