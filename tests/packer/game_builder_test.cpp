// Reads packed games the way the engine does: by the offsets that lead from chunk to record to text.
#include "packer/game_builder.h"

#include <gmock/gmock.h>

#include "packer/data_writer.h"
#include "support/packed_game.h"

using packer::DrawPicture;
using packer::GameBuilder;
using testing::_;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class GameReader {
  public:
    explicit GameReader(const GameBuilder& game) : packed(game), file(packed.File()) {}

    ByteReader Chunk(const std::string& id) const { return packed.Chunk(id); }
    ByteReader At(uint32_t offset) const {
        ByteReader reader = file;
        reader.Seek(offset);
        return reader;
    }
    // The record that an offset leads to, or the n-th of a list of records.
    ByteReader Follow(ByteReader& reader) const { return At(reader.ReadUInt32()); }
    ByteReader Record(ByteReader list, int number) const {
        EXPECT_LT(number, list.ReadInt32());
        list.Skip(4 * number);
        return Follow(list);
    }
    std::string Text(ByteReader& reader) const { return file.TextAt(reader.ReadUInt32()); }

  private:
    PackedGame packed;
    ByteReader file;
};

std::vector<int32_t> Numbers(ByteReader& reader, int count) {
    std::vector<int32_t> numbers;
    for (int i = 0; i < count; ++i)
        numbers.push_back(reader.ReadInt32());
    return numbers;
}

std::string PackFault(const GameBuilder& game) {
    try {
        game.Pack();
    } catch (const packer::PackError& fault) {
        return fault.what();
    }
    return "";
}

TEST(GameBuilder, TellsTheEngineHowToStart) {
    GameBuilder game{.name = "Catch", .caption = "Catch the ball", .gameId = 7, .speed = 50};
    game.rooms = {{.name = "room_title", .width = 320, .height = 200}, {.name = "room_game"}};
    game.rooms[1].layers = {{.name = "Balls", .instances = {{"3", 0, 0}, {"3", 0, 0, 100200}, {"3", 0, 0}}}};
    const GameReader reader(game);

    ByteReader header = reader.Chunk("GEN8");
    const uint32_t start = static_cast<uint32_t>(header.Position());
    EXPECT_EQ(header.ReadUInt8(), 0);
    EXPECT_EQ(header.ReadUInt8(), 17);
    const auto at = [&](uint32_t offset) { return reader.At(start + offset); };
    ByteReader ids = at(12);
    EXPECT_THAT(Numbers(ids, 3), ElementsAre(100202, 9999999, 7));
    ByteReader name = at(40), caption = at(100), size = at(60), rooms = at(128), speed = at(172 + 4 * 2);
    EXPECT_EQ(reader.Text(name), "Catch");
    EXPECT_EQ(name.ReadInt32(), 2);
    EXPECT_EQ(reader.Text(caption), "Catch the ball");
    EXPECT_THAT(Numbers(size, 2), ElementsAre(320, 200));
    EXPECT_THAT(Numbers(rooms, 3), ElementsAre(2, 0, 1));
    EXPECT_EQ(speed.ReadFloat(), 50);
}

TEST(GameBuilder, OpensAWindowForAllViewsOfItsFirstRoom) {
    const packer::View left{.portWidth = 200, .portHeight = 300};
    const packer::View right{.portX = 210, .portY = 20, .portWidth = 200, .portHeight = 290};
    packer::View hidden{.visible = false};
    const auto window = [](const std::vector<packer::View>& views) {
        GameBuilder game;
        game.rooms = {{.name = "room_both", .width = 400, .height = 100, .views = views}, {.name = "room"}};
        const GameReader reader(game);
        ByteReader header = reader.Chunk("GEN8");
        header.Skip(60);
        return Numbers(header, 2);
    };
    EXPECT_THAT(window({left, right, hidden}), ElementsAre(410, 310));
    EXPECT_THAT(window({hidden}), ElementsAre(640, 480));
}

TEST(GameBuilder, RoomsWithoutLayersGoByTheSpeedOfTheGame) {
    const auto speeds = [](const GameBuilder& settings) {
        GameBuilder game = settings;
        game.rooms = {{.name = "room_slow", .speed = 20}, {.name = "room"}};
        const GameReader reader(game);
        std::vector<int> speeds;
        for (int room : {0, 1}) {
            ByteReader record = reader.Record(reader.Chunk("ROOM"), room);
            record.Skip(16);
            speeds.push_back(record.ReadInt32());
        }
        return speeds;
    };
    EXPECT_THAT(speeds({.speed = 59.94f, .layers = false}), ElementsAre(20, 60));
    EXPECT_THAT(speeds({.layers = false}), ElementsAre(20, 30)) << "as fast as ever where nobody says it";
}

TEST(GameBuilder, PutsPicturesOnPagesWhereTheirEntriesSay) {
    GameBuilder game{.pageFormat = packer::ImageFormat::raw, .largestPage = 64};
    const packer::Picture dot = DrawPicture({"....", ".rg.", "...."});
    game.sprites = {
        {.name = "spr_whole", .frames = {dot}},
        {.name = "spr_trimmed", .frames = {dot}, .trimmed = true},
        {.name = "spr_wide", .frames = {packer::Picture(100, 3, 0xFF112233)}},
    };
    for (int i = 0; i < 4; ++i)
        game.sprites.push_back({.name = "spr_large", .frames = {packer::Picture(30, 30, 0xFF000000 + i)}});
    const GameReader reader(game);

    const auto pixel = [&](int sprite, int x, int y) {
        ByteReader record = reader.Record(reader.Chunk("SPRT"), sprite);
        record.Skip(84 + 4);
        ByteReader entry = reader.Follow(record);
        std::vector<int> fields;
        for (int i = 0; i < 11; ++i)
            fields.push_back(entry.ReadInt16());
        ByteReader page = reader.Record(reader.Chunk("TXTR"), fields[10]);
        page.Skip(12);
        ByteReader block = reader.Follow(page);
        EXPECT_EQ(block.ReadText(4), "RAW ");
        const uint32_t width = block.ReadUInt32();
        block.Skip(8 + 4 * ((fields[1] + y - fields[5]) * width + fields[0] + x - fields[4]));
        return block.ReadUInt32();
    };
    for (int sprite : {0, 1}) {
        EXPECT_EQ(pixel(sprite, 1, 1), 0xFF0000FF) << sprite;
        EXPECT_EQ(pixel(sprite, 2, 1), 0xFF00FF00) << sprite;
    }
    EXPECT_EQ(pixel(0, 0, 0), 0u);
    EXPECT_EQ(pixel(1, 3, 1), 0xFF00FF00) << "the edge goes on beyond a trimmed picture";
    EXPECT_EQ(pixel(2, 99, 2), 0xFF112233);
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(pixel(3 + i, 29, 29), 0xFF000000 + i);
}

TEST(GameBuilder, GivesSpritesTheirBoxAndMasks) {
    GameBuilder game;
    game.sprites = {
        {.name = "spr_star",
         .frames = {DrawPicture({"..........", "..#......#"}), DrawPicture({"..........", "...#......"})},
         .originX = 5,
         .originY = 1,
         .collision = packer::CollisionShape::precise,
         .nineSlice = packer::NineSlice{1, 2, 3, 4}}};
    const GameReader reader(game);
    ByteReader sprite = reader.Record(reader.Chunk("SPRT"), 0);
    EXPECT_EQ(reader.Text(sprite), "spr_star");
    EXPECT_THAT(Numbers(sprite, 6), ElementsAre(10, 2, 2, 9, 1, 1))
        << "width, height, left, right, bottom, top";
    sprite.Skip(16);
    EXPECT_THAT(Numbers(sprite, 6), ElementsAre(1, 5, 1, -1, 3, 0));
    EXPECT_EQ(sprite.ReadFloat(), 30);
    sprite.Skip(8);
    ByteReader slices = reader.Follow(sprite);
    EXPECT_THAT(Numbers(slices, 5), ElementsAre(1, 2, 3, 4, 1));
    EXPECT_EQ(sprite.ReadInt32(), 2);
    sprite.Skip(8);
    EXPECT_EQ(sprite.ReadInt32(), 2);
    const uint8_t* masks = sprite.ReadBytes(8);
    EXPECT_THAT(std::vector<int>(masks, masks + 8), ElementsAre(0, 0, 0x20, 0x40, 0, 0, 0x10, 0));
}

TEST(GameBuilder, LeadsFromEventsToTheirCode) {
    GameBuilder game;
    game.compiledFunctions = {"zvl_Object_obj_bat_Step_0", "zvl_Object_obj_ball_Collision_obj_bat",
                              "zvl_Object_obj_ball_Keyboard_38", "zvl_Object_obj_ball_Step_2"};
    game.objects = {
        {.name = "obj_bat", .events = {{"Step"}}},
        {.name = "obj_ball",
         .parent = "obj_bat",
         .events = {{"Collision obj_bat"}, {"Keyboard Up"}, {"EndStep"}}},
    };
    const GameReader reader(game);
    ByteReader ball = reader.Record(reader.Chunk("OBJT"), 1);
    EXPECT_EQ(reader.Text(ball), "obj_ball");
    EXPECT_THAT(Numbers(ball, 8), ElementsAre(-1, 1, 0, 0, 0, 0, 0, -1));
    ball.Skip(48);
    std::vector<std::vector<int>> events; // type, number, code entry
    const int types = ball.ReadInt32();
    for (int type = 0; type < types; ++type) {
        ByteReader list = reader.Follow(ball);
        for (int left = list.ReadInt32(); left > 0; --left) {
            ByteReader event = reader.Follow(list);
            const int number = event.ReadInt32();
            EXPECT_EQ(event.ReadInt32(), 1);
            ByteReader action = reader.Follow(event);
            action.Skip(32);
            events.push_back({type, number, action.ReadInt32()});
        }
    }
    EXPECT_THAT(events, ElementsAre(ElementsAre(3, 2, 3), ElementsAre(4, 0, 1), ElementsAre(5, 38, 2)));
}

TEST(GameBuilder, FillsRoomsLayerByLayer) {
    GameBuilder game;
    game.compiledFunctions = {"zvl_Room_room_start_Create"};
    game.objects = {{.name = "obj_ball"}};
    game.sprites = {{.name = "spr_sky", .frames = {packer::Picture(8, 8, 0xFFFF0000)}}};
    game.backgrounds = {{.name = "ts_ground",
                         .picture = packer::Picture(32, 16, 0xFF00FF00),
                         .tiles = packer::TileGrid{.width = 8, .height = 16, .animations = {{2, {2, 3}}}}}};
    game.rooms = {
        {.name = "room_start",
         .layers = {{.name = "Balls", .instances = {{"obj_ball", 3, 4}, {"obj_ball", 5, 6}}},
                    {.name = "Ground", .depth = 50, .tilemap = packer::Tilemap{"ts_ground", 2, {1, 2, 3, 0}}},
                    {.name = "Sky", .background = packer::BackgroundElement{"spr_sky"}}}}};
    const GameReader reader(game);

    ByteReader room = reader.Record(reader.Chunk("ROOM"), 0);
    room.Skip(32);
    EXPECT_EQ(room.ReadInt32(), 0) << "its creation code";
    room.Skip(12);
    ByteReader instances = reader.Follow(room);
    ByteReader second = reader.Record(instances, 1);
    EXPECT_THAT(Numbers(second, 5), ElementsAre(5, 6, 0, 100001, -1));
    room.Skip(36);
    const ByteReader layers = reader.Follow(room);
    const auto layer = [&](int number) {
        ByteReader record = reader.Record(layers, number);
        std::string name = reader.Text(record);
        record.Skip(4);
        const std::vector<int32_t> kindAndDepth = Numbers(record, 2);
        record.Skip(32);
        return std::tuple(name, kindAndDepth, Numbers(record, 4));
    };
    EXPECT_THAT(layer(0), testing::FieldsAre("Balls", ElementsAre(2, 0), ElementsAre(2, 100000, 100001, _)));
    EXPECT_THAT(layer(1), testing::FieldsAre("Ground", ElementsAre(4, 50), ElementsAre(0, 2, 2, 1)));
    EXPECT_THAT(layer(2), testing::FieldsAre("Sky", ElementsAre(1, 150), ElementsAre(1, 0, 0, 0)));

    ByteReader ground = reader.Record(reader.Chunk("BGND"), 0);
    ground.Skip(24);
    EXPECT_THAT(Numbers(ground, 7), ElementsAre(8, 16, 2, 2, 4, 2, 4));
    ground.Skip(12);
    EXPECT_THAT(Numbers(ground, 8), ElementsAre(0, 0, 1, 1, 2, 3, 3, 3));
}

TEST(GameBuilder, BakesFontsFromTheirFile) {
    GameBuilder game{.pageFormat = packer::ImageFormat::raw};
    game.fonts = {
        {.name = "fnt_text", .file = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", .size = 18}};
    const GameReader reader(game);
    ByteReader font = reader.Record(reader.Chunk("FONT"), 0);
    EXPECT_EQ(reader.Text(font), "fnt_text");
    EXPECT_EQ(reader.Text(font), "DejaVu Sans");
    font.Skip(40);
    const ByteReader glyphs = font;
    EXPECT_EQ(font.ReadInt32(), 96) << "the characters from blank to tilde, and the sign for missing ones";
    const auto glyph = [&](char character) {
        ByteReader record = reader.Record(glyphs, character - ' ');
        std::vector<int> fields;
        for (int i = 0; i < 8; ++i)
            fields.push_back(record.ReadInt16());
        EXPECT_EQ(fields[0], character);
        return fields;
    };
    EXPECT_GT(glyph('W')[5], glyph('i')[5]) << "advance";
    EXPECT_GT(glyph('g')[4], glyph('a')[4]) << "height, with what hangs below the line";
    EXPECT_EQ(glyph(' ')[3], 0);
    EXPECT_GT(glyph('V')[7], 0) << "V moves towards the A before it";
}

// The pixel that text needs around its letters is a part of the room between pictures.
TEST(GameBuilder, GivesFontsNoLargerPageThanTheirLettersFill) {
    GameBuilder game{.pageFormat = packer::ImageFormat::raw, .largestPage = 64};
    game.fonts = {{.name = "fnt", .glyphs = {{U'a', packer::Picture(60, 40, packer::OPAQUE_WHITE)}}}};
    const GameReader reader(game);
    ByteReader page = reader.Record(reader.Chunk("TXTR"), 0);
    page.Skip(12);
    ByteReader block = reader.Follow(page);
    EXPECT_EQ(block.ReadText(4), "RAW ");
    EXPECT_THAT(Numbers(block, 2), ElementsAre(64, 64));
}

TEST(GameBuilder, NamesWhatIsMissing) {
    GameBuilder game;
    game.objects = {{.name = "obj_ball", .sprite = {"spr_bal", "game.txt", 12}}};
    EXPECT_EQ(PackFault(game), "game.txt:12: There is no sprite named 'spr_bal'");
    game.objects = {{.name = "obj_ball", .events = {{"Stepp"}}}};
    EXPECT_EQ(PackFault(game), "There is no event 'Stepp'");
    game.objects = {{.name = "obj_ball", .events = {{"Step"}}}};
    EXPECT_EQ(PackFault(game), "There is no code for zvl_Object_obj_ball_Step_0");
    game.objects.clear();
    game.rooms = {
        {.name = "room",
         .layers = {{.name = "Mix", .instances = {{"0", 1, 2}}, .background = packer::BackgroundElement{}}}}};
    EXPECT_THAT(PackFault(game), HasSubstr("Mix holds things of different kinds"));
}

} // namespace
