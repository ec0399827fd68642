// Saved games are played on: in the same run, in another one, and from the saves of earlier versions.
#include <gmock/gmock.h>
#include <zlib.h>

#include "data/save_stream.h"
#include "runner/saves/eventful_game.h"
#include "runner/saves/journey.h"
#include "support/data_folder.h"
#include "support/function_cases.h"
#include "support/played_game.h"

using eventful::Bytes, eventful::Save;

namespace {

// One that was made before saves told of references, of the numbers of elements, and of the start of a room:
// the journey after five frames on the road.
Bytes FirstLayout() {
    std::ifstream file(Test_DataFolder() + "/journey.sav.zlib", std::ios::binary);
    const std::string packed(std::istreambuf_iterator<char>(file), {});
    Bytes bytes(1 << 16);
    uLongf length = bytes.size();
    EXPECT_EQ(uncompress(bytes.data(), &length, reinterpret_cast<const Bytef*>(packed.data()), packed.size()),
              Z_OK);
    bytes.resize(length);
    return bytes;
}

TEST(ContinuedGame, FromAnEarlierVersionIsStillThere) {
    PlayedGame played(journey::Game());
    ASSERT_TRUE(GameSave_Load(FirstLayout()));
    const Value hero = Call("instance_find", {0, 0});
    const auto map = int32_t(Call("layer_tilemap_get_id", {"Map"}).real);
    Check({{"variable_instance_get", {hero, "rung"}, "2"}, {"tilemap_get", {map, 1, 0}, "3"}});
}

} // namespace
