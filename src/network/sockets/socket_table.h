// Sockets, servers and the clients of servers by number, as game code knows them, and the stage of the frame
// that serves them all. A game without sockets pays nothing for it.
#pragma once

#include <memory>

#include "core/threads.h"
#include "network/sockets/server.h"
#include "network/sockets/socket.h"

constexpr int SOCKET_SLOTS = 1024;

// Guards the table and all sockets: held for as long as one of them is used. Taken before HttpMutex, except
// by game code in an asynchronous event. Never destroyed, as threads may go on while the process ends.
extern Mutex& SocketMutex;

// As AsyncEventsOver counts them: those that game code has run and then had a whole step to answer.
extern uint64_t EventsAnswered;

// They answer the lowest free number, or -1 when there is none.
int Socket_Add(std::unique_ptr<wzSocket> socket);
int Socket_AddServer(std::unique_ptr<wzServer> server); // one that has been started
bool Socket_HasFreeSlot();
// For servers, which own their clients.
bool Socket_AddAccepted(wzSocket& client);
void Socket_RemoveAccepted(int index);

// Null when there is none.
wzSocket* Socket_Get(int index);
wzServer* Socket_GetServer(int index);
wzSocket* Socket_GetSender(int index); // the socket, or the listening socket of the server

void FreeSocket(int index); // a server goes with its clients
// When the game ends. The next one finds no socket, and the settings as they were at first.
void FreeAllSockets();

void Network_Update();
void Network_ProcessServers(); // while a connect waits
