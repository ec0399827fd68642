#include "network/web_server.h"

#include <arpa/inet.h>
#include <csignal>
#include <filesystem>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <stdexcept>
#include <unistd.h>

#include "host/net/web.h"

std::string HttpAnswer(const std::string& body, const std::string& status, const std::string& headers) {
    return "HTTP/1.1 " + status + "\r\n" + headers + "Content-Length: " + std::to_string(body.size()) +
           "\r\nConnection: close\r\n\r\n" + body;
}

std::string HeaderOf(const std::string& request, const std::string& name) {
    const size_t line = request.find("\r\n" + name + ": ");
    if (line >= request.find("\r\n\r\n")) return "none";
    const size_t value = line + name.size() + 4;
    return request.substr(value, request.find("\r\n", value) - value);
}

// --- connections ---

std::string WebServer::Connection::Read(size_t count) {
    std::string bytes;
    char block[16384];
    while (bytes.size() < count) {
        const int wanted = int(std::min(sizeof block, count - bytes.size()));
        const long got = secure ? SSL_read(secure, block, wanted) : read(handle, block, wanted);
        if (got <= 0) break;
        bytes.append(block, got);
    }
    return bytes;
}

std::string WebServer::Connection::ReadRequest() {
    std::string request;
    for (std::string next; !request.ends_with("\r\n\r\n") && !(next = Read(1)).empty();)
        request += next;
    return request + Read(std::atoi(HeaderOf(request, "Content-Length").c_str()));
}

void WebServer::Connection::Write(const std::string& bytes) {
    for (long done = 0, sent = 1; done < long(bytes.size()) && sent > 0; done += sent)
        sent = secure ? SSL_write(secure, &bytes[done], int(bytes.size() - done))
                      : write(handle, &bytes[done], bytes.size() - done);
}

// --- the server ---

WebServer::WebServer(Handler handler, const char* certifiedName) : handler(std::move(handler)) {
    if (certifiedName) Certify(certifiedName);
    listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    auto* record = reinterpret_cast<sockaddr*>(&address);
    if (bind(listener, record, length) || listen(listener, 64) || getsockname(listener, record, &length))
        throw std::runtime_error("the web server does not start");
    port = ntohs(address.sin_port);
    acceptor = std::thread([this] {
        for (int handle; (handle = accept(listener, nullptr, nullptr)) >= 0;) {
            handles.push_back(handle);
            threads.emplace_back(&WebServer::Serve, this, handle);
        }
    });
}

WebServer::~WebServer() {
    shutdown(listener, SHUT_RDWR);
    acceptor.join();
    close(listener);
    for (size_t index = 0; index < threads.size(); ++index) {
        shutdown(handles[index], SHUT_RDWR);
        threads[index].join();
        close(handles[index]);
    }
    if (!context) return;
    SSL_CTX_free(context);
    Host_TrustCertificates("");
    std::filesystem::remove(certificateFile);
}

void WebServer::Serve(int handle) {
    sigset_t brokenPipe; // for this thread only: the game's own must do without
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);
    Connection connection{handle, context ? SSL_new(context) : nullptr};
    if (!context || (SSL_set_fd(connection.secure, handle) && SSL_accept(connection.secure) == 1))
        handler(connection);
    if (context) SSL_shutdown(connection.secure);
    SSL_free(connection.secure);
    shutdown(handle, SHUT_WR);
}

void WebServer::Certify(const char* name) {
    EVP_PKEY* key = EVP_EC_gen("P-256");
    X509* certificate = X509_new();
    X509_set_version(certificate, X509_VERSION_3);
    X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
    X509_NAME* subject = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC, reinterpret_cast<const uint8_t*>("test"), -1, -1,
                               0);
    X509_set_issuer_name(certificate, subject);
    X509_EXTENSION* names = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, name);
    X509_add_ext(certificate, names, -1);
    X509_EXTENSION_free(names);
    X509_set_pubkey(certificate, key);
    X509_sign(certificate, key, EVP_sha256());

    context = SSL_CTX_new(TLS_server_method());
    SSL_CTX_use_certificate(context, certificate);
    SSL_CTX_use_PrivateKey(context, key);
    certificateFile = std::filesystem::temp_directory_path() / "certificate-XXXXXX";
    FILE* file = fdopen(mkstemp(certificateFile.data()), "w");
    PEM_write_X509(file, certificate);
    std::fclose(file);
    X509_free(certificate);
    EVP_PKEY_free(key);
}

void WebServer::Trust() const { Host_TrustCertificates(certificateFile); }
