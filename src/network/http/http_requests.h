// HTTP requests, for game code, sprites from the web and extensions. Each runs on a thread of its own, eight
// at a time, and is an entry of the list of asynchronous events: its completion gets it on the main thread,
// with the body in its data and the headers in its map. Everything here is called on the main thread.
#pragma once

#include "network/async_events.h"

// Further values of a request's status.
enum HttpRequestStatus : int32_t {
    REQUEST_OPENED = 5,
    REQUEST_OPENED_POST = 6, // by Http_Request
    REQUEST_POST_WAITS = 8,  // for a thread
    REQUEST_GET_WAITS = 9,
    REQUEST_OTHER_WAITS = 10,
};

// `receive` does what would hold up the game, on the request's thread: it comes before the completion, and
// only when the whole answer has arrived.
//
// The three answer the request's id. They answer -1 when it cannot be started: then neither routine is ever
// called, and the user data stays the caller's.
int Http_Get(const char* url, HTTP_REQ_CONTEXT::CompleteRoutine complete, HTTP_REQ_CONTEXT::Routine cleanUp,
             void* userData, HTTP_REQ_CONTEXT::Routine receive = nullptr);
int Http_Post(const char* url, const char* form, HTTP_REQ_CONTEXT::CompleteRoutine complete,
              HTTP_REQ_CONTEXT::Routine cleanUp, void* userData);
// Headers are lines of "Name: value"; they and the body may be null. A negative length: the body is a text.
int Http_Request(const char* url, const char* method, const char* headers, const char* body,
                 HTTP_REQ_CONTEXT::CompleteRoutine complete, HTTP_REQ_CONTEXT::Routine cleanUp,
                 void* userData, int bodyLength);

bool Http_IsUrl(const char* text); // begins with "http://" or "https://", in small letters

// For completions: no answer came, or only a part of it. An answer such as 404 is no failure.
bool Http_Failed(const HTTP_REQ_CONTEXT& request);

// Every frame: finishes the requests whose threads have ended, and starts those that wait.
void Http_ReapThreads();
// When the game ends, first the one, and before AsyncEvent_FreeAll the other: what the game wanted to tell a
// server gets some time to arrive there.
void Http_StopDownloads();
void Http_StopAll(int64_t longest = 2'000'000); // microseconds
