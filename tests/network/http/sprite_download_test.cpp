#include "network/network_test.h"
#include "network/web_server.h"
#include "packer/picture.h"
#include "sprite/sprites.h"

namespace {

class SpritesFromTheWeb : public NetworkTest {
  protected:
    ~SpritesFromTheWeb() override { Sprite_FreeAll(); }
    std::string Outcome() { return AwaitOne().Show({"id", "status", "http_status"}); }
};

TEST_F(SpritesFromTheWeb, AreThereAtOnceAndGetTheirFramesWithTheEvent) {
    const WebServer server([](WebServer::Connection& connection) {
        const std::string request = connection.ReadRequest();
        connection.Write(request.starts_with("GET /strip") ? HttpAnswer(Text(packer::EncodePng({6, 2})))
                         : request.starts_with("GET /bad") ? HttpAnswer("\xFF\xD8\xFF no picture")
                                                           : HttpAnswer("gone", "404 Not Found"));
    });
    const auto url = [&](const char* path) { return Value((server.Url() + path).c_str()); };

    EXPECT_EQ(Ask("sprite_add", {url("/strip"), 3, 0, 0, 1, 0}), 0);
    EXPECT_EQ(Ask("sprite_get_number", {0}), 0);
    EXPECT_EQ(Outcome(), "0 0 200");
    EXPECT_EQ(Ask("sprite_get_number", {0}), 3);
    EXPECT_EQ(Ask("sprite_get_xoffset", {0}), 1);

    EXPECT_EQ(Ask("sprite_replace", {0, url("/missing"), 2, 0, 0, 0, 0}), 0);
    EXPECT_EQ(Outcome(), "0 0 404");
    Ask("sprite_replace", {0, url("/bad"), 2, 0, 0, 0, 0});
    EXPECT_EQ(Outcome(), "0 0 200");
    EXPECT_THAT(TakeLog(), testing::HasSubstr("Failed to decode data in Sprite_Add http://127.0.0.1:"));
    EXPECT_EQ(Ask("sprite_get_number", {0}), 3);

    Ask("sprite_replace", {0, url("/strip"), 2, 0, 0, 0, 0});
    Ask("sprite_delete", {0});
    EXPECT_EQ(Outcome(), "0 0 200");
    EXPECT_FALSE(Sprite_Exists(0));
}

} // namespace
