// `zorvane` has no game of its own: what it plays comes whole from the data file.
#include "runner/upcalls.h"

int Game_FillLinkRecord(GameLinkRecord&) { return 0; }
