// libcurl, loaded when a game first asks for the web. It brings thirty other libraries along, which would
// add some tens of milliseconds to the start of every game, and most games never need it.
#pragma once

#include <curl/curl.h>
#include <string>

// clang-format off
#define CURL_FUNCTIONS(F) \
    F(global_init) F(free) F(slist_append) F(slist_free_all) \
    F(easy_init) F(easy_cleanup) F(easy_setopt) F(easy_getinfo) F(easy_strerror) F(easy_send) F(easy_recv) \
    F(multi_init) F(multi_cleanup) F(multi_add_handle) F(multi_remove_handle) \
    F(multi_perform) F(multi_poll) F(multi_wakeup) F(multi_info_read) \
    F(url) F(url_cleanup) F(url_get) F(url_set)
// clang-format on

struct CurlLibrary {
#define CURL_MEMBER(name) decltype(&curl_##name) name = nullptr;
    CURL_FUNCTIONS(CURL_MEMBER)
#undef CURL_MEMBER
    std::string problem; // empty when all of them are there
};

const CurlLibrary& Curl(); // any thread
