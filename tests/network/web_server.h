// A little web server on this machine, plain or secure. Each connection gets a thread, on which the test's
// function reads and writes whatever it likes.
#pragma once

#include <functional>
#include <openssl/ssl.h>
#include <string>
#include <thread>
#include <vector>

class WebServer {
  public:
    class Connection {
      public:
        std::string Read(size_t count); // fewer when the connection ends
        std::string ReadRequest();      // with its body
        void Write(const std::string& bytes);
        void WaitForEnd() { Read(SIZE_MAX); }

        int handle;
        SSL* secure;
    };
    using Handler = std::function<void(Connection&)>;

    // With a certified name ("DNS:host" or "IP:address") it is secure, by a certificate that it signs itself.
    explicit WebServer(Handler handler, const char* certifiedName = nullptr);
    ~WebServer();

    int Port() const { return port; }
    std::string Url(const std::string& scheme = "http") const {
        return scheme + "://127.0.0.1:" + std::to_string(port);
    }
    void Trust() const; // its certificate, and no other

  private:
    void Certify(const char* name);
    void Serve(int handle);

    const Handler handler;
    SSL_CTX* context = nullptr;
    std::string certificateFile;
    int listener, port;
    std::thread acceptor;
    std::vector<int> handles;
    std::vector<std::thread> threads;
};

std::string HttpAnswer(const std::string& body, const std::string& status = "200 OK",
                       const std::string& headers = "");
std::string HeaderOf(const std::string& request, const std::string& name); // "none" when it is not there
