// The frame of the data file: its header, its options, and the order of its chunks.
#include <algorithm>
#include <climits>
#include <tuple>

#include "packer/chunks/game_packer.h"

namespace packer {

namespace {

constexpr uint8_t BYTECODE_VERSION = 17;
constexpr int FIRST_INSTANCE_ID = 100000;
constexpr int FIRST_TILE_ID = 10000000;

// All of the engine's features, as games have it whose header knows none.
constexpr int64_t ALL_FEATURES = -1;

template<class Game, class Visit> void VisitInstances(Game& game, Visit visit) {
    for (auto& room : game.rooms) {
        std::ranges::for_each(room.instances, visit);
        for (auto& layer : room.layers)
            std::ranges::for_each(layer.instances, visit);
    }
}

int LastInstanceId(const GameBuilder& game) {
    int last = FIRST_INSTANCE_ID - 1;
    VisitInstances(game, [&](const Instance& instance) { last = std::max(last, instance.id); });
    return last;
}

// Layers list their instances by id, so every instance needs one before anything is written.
GameBuilder WithInstanceIds(GameBuilder game) {
    int last = LastInstanceId(game);
    VisitInstances(game, [&](Instance& instance) {
        if (instance.id == 0) instance.id = ++last;
    });
    return game;
}

// Of a room that is drawn pixel by pixel. The ports of all views that are shown fill the window together.
std::pair<int, int> SizeOfPicture(const Room& room) {
    if (room.views.empty()) return {room.width, room.height};
    const bool anyShown = std::ranges::any_of(room.views, &View::visible);
    int left = INT_MAX, top = INT_MAX, right = INT_MIN, bottom = INT_MIN;
    for (const View& view : room.views) {
        if (anyShown && !view.visible) continue;
        left = std::min(left, view.portX);
        top = std::min(top, view.portY);
        right = std::max(right, view.portX + view.portWidth);
        bottom = std::max(bottom, view.portY + view.portHeight);
    }
    return {right - left, bottom - top};
}

} // namespace

std::vector<uint8_t> GameBuilder::Pack() const { return GamePacker(*this).Pack(); }

std::vector<uint8_t> GameBuilder::PackDebugInformation() const {
    GamePacker packer(*this);
    packer.Pack(); // which gives the code its numbers
    return packer.PackDebugInformation();
}

GamePacker::GamePacker(const GameBuilder& description)
    : game(WithInstanceIds(description)), resources(game), code(game, writer, resources),
      pages(writer, game.largestPage, game.pageFormat), lastTileId(FIRST_TILE_ID - 1) {}

// The engine reads the chunks in this order, and some need what others brought: curves come before sprites
// and sequences, whose tracks add curves of their own; scripts before sequences; those and backgrounds before
// rooms, page entries before pages, scripts before the functions that code calls.
std::vector<uint8_t> GamePacker::Pack() {
    WriteHeader();
    WriteOptions();
    WriteLanguages();
    WriteExtensions();
    WriteSounds();
    WriteCurves();
    WriteSprites();
    WriteBackgrounds();
    WritePaths();
    WriteScripts();
    WriteShaders();
    WriteEffectDescriptions();
    WriteFonts();
    WriteTimelines();
    WriteObjects();
    WriteSequences();
    WriteRooms();
    WriteEmbeddedImages();
    WriteTags();
    code.WriteChunks();
    pages.WriteEntries();
    pages.WritePages();
    return writer.Finish();
}

std::vector<uint8_t> GamePacker::PackDebugInformation() const {
    DataWriter file;
    code.WriteDebugChunks(file);
    file.Chunk("INST",
               [&] { file.List(instanceCodeNames, [&](const std::string& name) { file.Text(name); }); });
    return file.Finish();
}

void GamePacker::WriteHeader() {
    constexpr float USUAL_SPEED = 60;
    int width = game.windowWidth, height = game.windowHeight;
    if (!game.rooms.empty() && (width == 0 || height == 0))
        std::tie(width, height) = SizeOfPicture(game.rooms[0]);
    size_t tiles = 0;
    for (const Room& room : game.rooms)
        tiles += room.tiles.size();
    writer.Chunk("GEN8", [&] {
        writer.Byte(game.debuggerOff);
        writer.Byte(BYTECODE_VERSION);
        writer.Int16(0);
        writer.Text(game.name);
        writer.Text(game.configuration);
        writer.Int32(LastInstanceId(game));
        writer.Int32(lastTileId + static_cast<int>(tiles));
        writer.Int32(game.gameId);
        writer.Zeros(16);
        writer.Text(game.name);
        writer.Int32(game.layers ? 2 : 1);
        writer.Zeros(12);
        writer.Int32(width);
        writer.Int32(height);
        writer.UInt32(InfoFlags());
        writer.Zeros(28);
        writer.Text(game.caption.empty() ? game.name : game.caption);
        writer.Zeros(8);
        writer.Int64(ALL_FEATURES);
        writer.Zeros(8);
        writer.UInt32(static_cast<uint32_t>(game.rooms.size()));
        for (size_t room = 0; room < game.rooms.size(); ++room)
            writer.UInt32(static_cast<uint32_t>(room));
        writer.Zeros(40);
        writer.Float(game.speed.value_or(USUAL_SPEED));
        writer.Zeros(20);
    });
}

namespace {

uint32_t JoinFlags(std::initializer_list<std::pair<int, bool>> flags) {
    uint32_t bits = 0;
    for (const auto& [bit, isSet] : flags)
        bits |= uint32_t(isSet) << bit;
    return bits;
}

} // namespace

uint32_t GamePacker::InfoFlags() const {
    const Options& options = game.options;
    return JoinFlags({
        {0, options.fullScreen},
        {1, options.verticalSync},
        {3, options.smooth},
        {4, options.keepAspect},
        {5, options.showCursor},
        {6, options.resizable},
        {13, game.roamingSaveArea},
        {14, options.borderless},
        {16, game.builtInSplash},
    });
}

uint32_t GamePacker::OptionFlags() const {
    const Options& options = game.options;
    return JoinFlags({
        {0, options.fullScreen},
        {2, options.audio},
        {4, options.showCursor},
        {9, options.altEnterSwitchesFullScreen},
        {15, options.freezeWhenInactive},
        {21, options.errorsEndGame},
        {27, options.inclusiveBoxes},
        {28, options.fileSandboxOff},
        {29, options.copyOnWriteArrays},
    });
}

void GamePacker::WriteOptions() {
    constexpr int32_t NEW_LAYOUT = INT32_MIN, LAYOUT_VERSION = 2;
    writer.Chunk("OPTN", [&] {
        writer.Int32(NEW_LAYOUT);
        writer.Int32(LAYOUT_VERSION);
        writer.Int64(OptionFlags());
        writer.Int32(100);
        writer.UInt32(game.options.windowColour);
        writer.Zeros(36);
        writer.UInt32(static_cast<uint32_t>(game.options.constants.size()));
        for (const auto& [name, value] : game.options.constants) {
            writer.Text(name);
            writer.Text(value);
        }
    });
}

void GamePacker::WriteTags() {
    if (game.tags.empty()) return;
    std::map<uint32_t, std::vector<std::string>> tagsByAsset;
    for (const Tag& tag : game.tags)
        for (const Name& asset : tag.assets)
            tagsByAsset[resources.FindAssetKey(asset, game.layers)].push_back(tag.name.text);
    writer.Chunk("TAGS", [&] {
        writer.UInt32(1);
        writer.UInt32(static_cast<uint32_t>(game.tags.size()));
        for (const Tag& tag : game.tags)
            writer.Text(tag.name.text);
        writer.List(tagsByAsset, [&](const auto& asset) {
            writer.UInt32(asset.first);
            writer.UInt32(static_cast<uint32_t>(asset.second.size()));
            for (const std::string& tag : asset.second)
                writer.Text(tag);
        });
    });
}

void GamePacker::WriteLanguages() {
    if (game.languages.empty()) return;
    writer.Chunk("LANG", [&] {
        writer.UInt32(1);
        writer.UInt32(static_cast<uint32_t>(game.languages.size()));
        writer.UInt32(static_cast<uint32_t>(game.languageTexts.size()));
        for (const std::string& id : game.languageTexts)
            writer.Text(id);
        for (const Language& language : game.languages) {
            if (language.texts.size() != game.languageTexts.size())
                throw PackError("The language " + language.name + " has " +
                                std::to_string(language.texts.size()) + " texts instead of " +
                                std::to_string(game.languageTexts.size()));
            writer.Text(language.name);
            writer.Text(language.region);
            for (const std::string& text : language.texts)
                writer.Text(text);
        }
    });
}

} // namespace packer
