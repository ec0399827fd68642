// The web: HTTP requests, and plain or TLS streams to web servers, through the proxy that the environment
// names. Certificates are checked against the system's store. Fetching and connecting wait for the network,
// so they belong on a thread of their own; any other thread can cancel them. They fail after a minute in
// which nothing has come or gone.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "host/net/sockets.h"

// Comes before everything else here. False, with the reason, on a system that has no web library.
bool Host_StartWeb(std::string& problem);

// For tests: the certificates of this file take the place of the system's store. Empty: the store again.
void Host_TrustCertificates(const std::string& file);

// The URL as it is asked for: blanks and foreign letters escaped, secure when its port is 443. Nothing for a
// text that is no URL.
std::optional<std::string> Host_CanonicalUrl(const std::string& url);

struct HostHttpRequest {
    std::string url;
    std::string agent;
    std::string method;
    std::vector<std::string> headers; // "Name: value"
    bool acceptsAnyType = false;      // says so, unless the headers name the types
    std::vector<uint8_t> body;
};

// Hears of the last answer only, when redirects lead to it.
class HostHttpListener {
  public:
    virtual void OnHeaders(int status, const std::vector<std::string>& lines) = 0;
    virtual bool OnBody(std::span<const uint8_t> bytes) = 0; // false ends the request as failed

  protected:
    ~HostHttpListener() = default;
};

struct [[nodiscard]] HostWebResult {
    int error = 0; // the library's number; 0 is success
    std::string text;

    explicit operator bool() const { return error == 0; }
};

// One request, or one stream.
class HostWebTransfer {
  public:
    HostWebTransfer();
    ~HostWebTransfer();

    HostWebResult Fetch(const HostHttpRequest& request, HostHttpListener& listener);
    HostWebResult Connect(const std::string& host, int port, bool secure);
    void Cancel(); // the two above then fail at once, also when they are yet to be called

    // After Connect has returned, on any one thread. They never wait, and answer as sockets do. What Send
    // could not take must come first in the next one.
    HostMoved Send(std::span<const uint8_t> bytes);
    HostMoved Receive(std::span<uint8_t> room);

  private:
    struct State;
    std::unique_ptr<State> state;
};
