// Holds the place of games with other players: there is no session yet.
#include "object/upcalls.h"

int ManagedDrawCounter = 0;
