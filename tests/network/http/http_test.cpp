#include <filesystem>
#include <fstream>
#include <semaphore>
#include <unistd.h>

#include "data/buffers/buffer_table.h"
#include "data/structures/ds_maps.h"
#include "files/sandbox.h"
#include "host/net/web.h"
#include "network/http/http_requests.h"
#include "network/network_test.h"
#include "network/web_server.h"
#include "support/fake_clock.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;
using Connection = WebServer::Connection;

WebServer::Handler Answering(const std::string& answer) {
    return [answer](Connection& connection) {
        connection.ReadRequest();
        connection.Write(answer);
    };
}

void EchoRequest(Connection& connection) { connection.Write(HttpAnswer(connection.ReadRequest())); }

std::string BodyOf(const std::string& request) { return request.substr(request.find("\r\n\r\n") + 4); }

// "/302/303/" leads on by the first, then by the second. The last answer tells what it was asked.
void LeadOn(Connection& connection) {
    const std::string request = connection.ReadRequest();
    const size_t slash = request.find('/');
    const std::string path = request.substr(slash, request.find(' ', slash) - slash);
    if (path != "/")
        return connection.Write(
            HttpAnswer("moved", path.substr(1, 3) + " Moved", "Location: " + path.substr(4) + "\r\n"));
    const std::string heard =
        request.substr(0, slash) + HeaderOf(request, "Content-Length") + " [" + BodyOf(request) + "]";
    connection.Write(HttpAnswer("", "200 OK", "X-Heard: " + heard + "\r\n"));
}

const std::string BROKEN_ANSWER = "HTTP/1.1 200 OK\r\nContent-Length: 99999999999\r\n\r\nhalf";

class Http : public NetworkTest {
  protected:
    NetworkEvent Fetch(const char* function, const std::vector<Value>& arguments) {
        const int id = Ask(function, arguments);
        const NetworkEvent event = AwaitOne();
        EXPECT_EQ(event.Number("id"), id);
        EXPECT_EQ(event["url"], RValue_GetText(arguments[0]));
        return event;
    }
    NetworkEvent Get(const std::string& url) { return Fetch("http_get", {url.c_str()}); }
    static std::string Outcome(const NetworkEvent& event) {
        return event.Show({"status", "http_status", "result"});
    }
    std::string ClosedUrl() { return "http://127.0.0.1:" + std::to_string(ClosedPort()); }
};

TEST_F(Http, AnswersBecomeEvents) {
    const std::string large = Pattern(1'000'000);
    const std::pair<std::string, std::string> cases[] = {
        {HttpAnswer("hello"), "0 200 hello"},
        {HttpAnswer("gone", "404 Not Found"), "0 404 gone"},
        {HttpAnswer(""), "0 200 "},
        {"HTTP/1.1 100 Continue\r\n\r\n" + HttpAnswer("late", "201 Created"), "0 201 late"},
        {HttpAnswer(large), "0 200 " + large},
        {"HTTP/1.1 200 OK\r\n\r\n" + large, "0 200 " + large},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nab\r\n1\r\nc\r\n0\r\n\r\n", "0 200 abc"},
        {BROKEN_ANSWER, "-1 200 half"},
        {"garbage\r\n\r\n", "-1 200 "},
        {HttpAnswer("", "302 Found", "Location: /again\r\n"), "-1 200 "},
        {HttpAnswer("", "302 Found", "Location: file:///etc/passwd\r\n"), "-1 200 "},
    };
    for (const auto& [answer, outcome] : cases) {
        const WebServer server(Answering(answer));
        EXPECT_TRUE(Outcome(Get(server.Url())) == outcome) << answer.substr(0, 60);
    }
    TakeLog();
    EXPECT_EQ(Outcome(Get(ClosedUrl())), "-1 200 ");
    EXPECT_THAT(TakeLog(), StartsWith("HttpError:HttpSendRequest: "));
    EXPECT_EQ(Outcome(Get("http://")), "-1 200 ");
    Check({{"http_get", {"ftp://127.0.0.1"}, "-1"},
           {"http_post_string", {"HTTP://127.0.0.1", ""}, "-1"},
           {"http_get_file", {"file:///etc/passwd", "x"}, "-1"},
           {"http_request", {"127.0.0.1", "GET", -1, ""}, "-1"},
           {"http_get_request_crossorigin", {}, "''"}});
}

TEST_F(Http, StatusAndHeadersAreThoseOfTheLastAnswer) {
    const WebServer target([](Connection& connection) {
        connection.Write(
            HttpAnswer(connection.ReadRequest(), "200 OK", "X-Twice: first\r\nX-Twice: second\r\n"));
    });
    const WebServer start(
        Answering(HttpAnswer("moved", "303 See Other", "X-Old: 1\r\nLocation: " + target.Url() + "/b\r\n")));
    NetworkEvent event = Fetch("http_request", {start.Url().c_str(), "POST", -1, "form"});
    EXPECT_THAT(Outcome(event), StartsWith("0 200 GET /b "));
    EXPECT_EQ(event.headers["X-Twice"], "first");
    EXPECT_FALSE(event.headers.contains("X-Old"));
}

TEST_F(Http, RedirectsRepeatWhatIsToBeRepeated) {
    const WebServer server(LeadOn);
    struct Case {
        const char *method, *path, *body, *heard;
    };
    for (const auto& [method, path, body, heard] : std::initializer_list<Case>{
             {"PUT", "/301/", "score", "PUT 5 [score]"},
             {"PATCH", "/302/308/301/", "score", "PATCH 5 [score]"},
             {"PUT", "/303/302/", "score", "GET none []"},
             {"PUT", "/307/302/303/", "score", "GET none []"},
             {"DELETE", "/302/", "", "DELETE none []"},
             {"DELETE", "/303/", "", "GET none []"},
             {"POST", "/308/307/", "score", "POST 5 [score]"},
             {"POST", "/301/", "score", "GET none []"},
             {"POST", "/307/302/", "score", "GET none []"},
             {"GET", "/302/", "score", "GET none []"},
             {"HEAD", "/302/303/", "", "HEAD none []"},
         }) {
        NetworkEvent event = Fetch("http_request", {(server.Url() + path).c_str(), method, -1, body});
        EXPECT_EQ(event.headers["X-Heard"], heard) << method << path;
    }
}

TEST_F(Http, ALengthOfTheGamesOwnShortensBuffersOnly) {
    const WebServer server(LeadOn);
    const auto heard = [&](DsMapValue length, const Value& body, const char* path = "/") {
        const int headers = DsMap_CreateWithValues({length});
        const std::string url = server.Url() + path;
        return Fetch("http_request", {url.c_str(), "POST", headers, body}).headers["X-Heard"];
    };
    EXPECT_EQ(heard({"Content-Length", "5"}, "score", "/303/"), "GET none []");
    EXPECT_EQ(heard({"Content-Length", "3"}, "Zo\u00EB"), "POST 4 [Zo\u00EB]");
    EXPECT_EQ(heard({"Content-Length", 3}, BufferOf("score")), "POST 3 [sco]");
    EXPECT_EQ(heard({"content-length", "3"}, BufferOf("score")), "POST 3 [sco]");
    for (const char* length : {"9", "-1", "unknown"})
        EXPECT_EQ(heard({"Content-Length", length}, BufferOf("score")), "POST 5 [score]");
}

TEST_F(Http, RequestsSayWhatTheGameWants) {
    const WebServer server(EchoRequest);
    const std::string url = server.Url();
    std::string request = Get(url + "/a b?c=%20d")["result"];
    EXPECT_THAT(request, StartsWith("GET /a%20b?c=%20d HTTP/1.1\r\n"));
    EXPECT_EQ(HeaderOf(request, "User-Agent") + HeaderOf(request, "Accept"), "Zorvane HTTPnone");

    const std::string form = Pattern(2'000'000);
    request = Fetch("http_post_string", {url.c_str(), form.c_str()})["result"];
    EXPECT_EQ(HeaderOf(request, "Content-Type"), "application/x-www-form-urlencoded");
    EXPECT_TRUE(BodyOf(request) == form);

    const int headers =
        DsMap_CreateWithValues({{"Content-Length", "10"}, {"X-Score", 5}, {"X-Name", "a\r\nX-Admin: 1"}});
    request = Fetch("http_request", {url.c_str(), "PUT", headers, BufferOf(std::string(100, 'x'))})["result"];
    EXPECT_THAT(request, StartsWith("PUT / "));
    EXPECT_EQ(BodyOf(request), "xxxxxxxxxx");
    for (const auto& [name, value] : std::map<std::string, std::string>{
             {"X-Score", "5"}, {"X-Admin", "none"}, {"Content-Type", "none"}, {"Accept", "*/*"}})
        EXPECT_EQ(HeaderOf(request, name), value);

    EXPECT_THAT(Fetch("http_request", {url.c_str(), "DELETE", -1, 77})["result"], StartsWith("DELETE / "));
    EXPECT_EQ(Outcome(Fetch("http_request", {url.c_str(), "HEAD", -1, ""})), "0 200 ");
    EXPECT_EQ(Outcome(Fetch("http_request", {url.c_str(), "GET /other", -1, ""})), "-1 200 ");
    EXPECT_EQ(Host_CanonicalUrl("http://host:443/a"), "https://host:443/a");
}

TEST_F(Http, AnEmptyBufferReceivesTheAnswer) {
    const WebServer server(Answering(HttpAnswer("a\0b"s)));
    const int buffer = Buffer_Create(4, buffer_grow, 1);
    Buffer_Get(buffer)->Seek(BUFFER_SEEK_START, 2);
    Ask("http_request", {server.Url().c_str(), "GET", -1, buffer});
    Check({{"buffer_delete", {buffer}, "error: Cannot delete buffer, it's in use by 1 others"}});
    EXPECT_EQ(AwaitOne().Show({"status", "result", "contentLength", "sizeDownloaded"}), "0 5 3 3");
    EXPECT_EQ(TextOfBytes({Buffer_Get(buffer)->data, 5}), "\0\0a\0b"s);
    Call("buffer_delete", {buffer});

    Ask("http_request", {server.Url().c_str(), "GET", -1, Buffer_Create(4, buffer_grow, 1)});
    Buffer_FreeAll();
    const int stranger = Buffer_Create(4, buffer_grow, 1);
    EXPECT_EQ(AwaitOne()["status"], "-1");
    EXPECT_EQ(Buffer_Get(stranger)->usedSize, 0);
}

TEST_F(Http, OnlyACompleteDownloadReplacesTheFile) {
    std::string folder = std::filesystem::temp_directory_path() / "download-XXXXXX";
    PathList_Add(WriteGrants, mkdtemp(folder.data()), true);
    const std::string path = folder + "/new/file";
    const auto download = [&](const std::string& answer, const std::string& to) {
        const WebServer server(Answering(answer));
        const NetworkEvent event = Fetch("http_get_file", {server.Url().c_str(), to.c_str()});
        std::ifstream file(path);
        return event.Show({"status", "result"}) + " " + std::string(std::istreambuf_iterator<char>(file), {});
    };
    EXPECT_EQ(download(HttpAnswer("a\0b"s), path), "0 " + path + " a\0b"s);
    EXPECT_EQ(download(BROKEN_ANSWER, path), "-1 " + path + " a\0b"s);
    EXPECT_EQ(download(HttpAnswer("gone", "404 Not Found"), path), "-1 " + path + " a\0b"s);
    EXPECT_EQ(download(HttpAnswer(""), path), "0 " + path + " ");
    EXPECT_THAT(download(HttpAnswer("x"), path + "/below-a-file"), StartsWith("-1 "));
    EXPECT_THAT(download(HttpAnswer("x"), folder + "-outside"), StartsWith("-1 "));
    std::filesystem::remove_all(folder);
}

// No frame runs until the file is there.
TEST_F(Http, DownloadsAreWrittenBesideTheGame) {
    std::string folder = std::filesystem::temp_directory_path() / "download-XXXXXX";
    PathList_Add(WriteGrants, mkdtemp(folder.data()), true);
    const WebServer server(Answering(HttpAnswer("content")));
    Ask("http_get_file", {server.Url().c_str(), (folder + "/file").c_str()});
    for (int tries = 0; tries < 60'000 && !std::filesystem::exists(folder + "/file"); ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_TRUE(std::filesystem::exists(folder + "/file"));
    EXPECT_EQ(AwaitOne()["status"], "0");
    std::filesystem::remove_all(folder);
}

TEST_F(Http, EightRunAtOnceAndTheOthersWaitInTheirOrder) {
    std::counting_semaphore mayAnswer(0);
    std::atomic<int> arrived = 0, last = -1;
    const WebServer server([&](Connection& connection) {
        last = std::stoi(connection.ReadRequest().substr(5));
        ++arrived;
        mayAnswer.acquire();
        connection.Write(HttpAnswer("ok"));
    });
    for (int number = 0; number < 11; ++number)
        Ask("http_get", {(server.Url() + "/" + std::to_string(number)).c_str()});
    RunUntil([&] { return arrived == 8; });
    for (int next = 8; next < 11; ++next) {
        Settle();
        EXPECT_EQ(arrived, next);
        mayAnswer.release();
        RunUntil([&] { return arrived > next; });
        EXPECT_EQ(last, next);
    }
    mayAnswer.release(8);
    for (const NetworkEvent& event : Await(11))
        EXPECT_EQ(Outcome(event), "0 200 ok");
}

TEST_F(Http, ARequestThatHangsTellsOfItsProgressAndEndsWithTheGame) {
    const WebServer server([](Connection& connection) {
        connection.ReadRequest();
        connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf");
        connection.WaitForEnd();
    });
    for (int count = 0; count < 10; ++count)
        Ask("http_get", {server.Url().c_str()});
    RunUntil([&] { return !progress.empty() && progress.back()["sizeDownloaded"] == "4"; });
    EXPECT_EQ(progress.back()["contentLength"], "10");
    Http_StopDownloads();
    Http_StopAll(0);
    AsyncEvent_FreeAll();
    const WebServer next(Answering(HttpAnswer("next game")));
    EXPECT_EQ(Outcome(Get(next.Url())), "0 200 next game");
}

// Also those that wait for a thread.
TEST_F(Http, WhatTheGameTellsAServerAtItsEndArrives) {
    std::atomic<int> told = 0;
    const WebServer server([&](Connection& connection) {
        const std::string request = connection.ReadRequest();
        if (!request.starts_with("POST")) return connection.WaitForEnd();
        ++told;
        connection.Write(HttpAnswer("ok"));
    });
    for (int count = 0; count < 10; ++count) {
        Ask("http_get", {server.Url().c_str()});
        Ask("http_post_string", {server.Url().c_str(), "score=120"});
    }
    Http_StopDownloads();
    Http_StopAll(60'000'000);
    EXPECT_EQ(told, 10);
}

TEST_F(Http, AServerThatFallsSilentIsGivenUpAfterAMinute) {
    HostFakeClock clock;
    std::atomic<int> asked = 0;
    const WebServer silent([&](Connection& connection) {
        connection.ReadRequest();
        ++asked;
        connection.WaitForEnd();
    });
    std::binary_semaphore mayGoOn(0);
    const WebServer slow([&](Connection& connection) {
        connection.ReadRequest();
        connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\n");
        for (const char* piece : {"a", "b", "c"}) {
            mayGoOn.acquire();
            connection.Write(piece);
        }
    });
    Ask("http_get", {slow.Url().c_str()});
    for (const char* received : {"0", "1", "2"}) {
        RunUntil([&] { return !progress.empty() && progress.back()["sizeDownloaded"] == received; });
        clock.Advance(40'000'000);
        mayGoOn.release();
    }
    EXPECT_EQ(Outcome(AwaitOne()), "0 200 abc");

    for (int count = 0; count < 8; ++count)
        Ask("http_get", {silent.Url().c_str()});
    RunUntil([&] { return asked == 8; });
    RunUntil([&] { return clock.Advance(1'000'000), events.size() == 8; });
    for (const NetworkEvent& event : events)
        EXPECT_EQ(Outcome(event), "-1 200 ");
}

TEST_F(Http, SecureServersMustProveWhoTheyAre) {
    const WebServer server(Answering(HttpAnswer("secret")), "IP:127.0.0.1");
    const WebServer impostor(Answering(HttpAnswer("secret")), "DNS:another.example");
    EXPECT_EQ(Outcome(Get(server.Url("https"))), "-1 200 ");
    server.Trust();
    EXPECT_EQ(Outcome(Get(server.Url("https"))), "0 200 secret");
    impostor.Trust();
    EXPECT_EQ(Outcome(Get(impostor.Url("https"))), "-1 200 ");
}

} // namespace
