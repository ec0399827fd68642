// The addresses of hosts, by name. A name server may take ten seconds, so it is asked on a thread of its own,
// and its answer holds for a minute. After that, and while the servers fail, the old address serves until
// there is a new one. Used with SocketMutex held.
#pragma once

#include "host/net/sockets.h"

struct HostLookup {
    enum State { UNDER_WAY, FOUND, NOT_FOUND } state;
    HostAddress address;
};

// Also takes dotted addresses, which need no server. Waits no longer than asked to; a negative number waits
// for the end.
HostLookup HostName_LookUp(const std::string& host, int port, int waitMilliseconds = 0);
