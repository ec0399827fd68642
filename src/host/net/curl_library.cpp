#include "host/net/curl_library.h"

#include "host/os/libraries.h"

namespace {

CurlLibrary Load() {
    CurlLibrary curl;
    static HostLibrary& library =
        *new HostLibrary; // never closed, as threads may go on while the process ends
    if (!library.Open("libcurl.so.4", curl.problem)) return curl;
#define CURL_FIND(name)                                                                                      \
    curl.name = reinterpret_cast<decltype(curl.name)>(library.Find("curl_" #name));                          \
    if (!curl.name) curl.problem = "libcurl has no curl_" #name;
    CURL_FUNCTIONS(CURL_FIND)
#undef CURL_FIND
    if (curl.problem.empty() && curl.global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK)
        curl.problem = "libcurl does not start";
    return curl;
}

} // namespace

const CurlLibrary& Curl() {
    static const CurlLibrary& curl = *new CurlLibrary(Load());
    return curl;
}
