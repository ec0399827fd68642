// Turns a described game into the chunks of its data file. Each theme has a source file of its own; they
// share the writer, the texture pages and the numbers of resources and code.
#pragma once

#include <vector>

#include "packer/chunks/code_table.h"
#include "packer/chunks/resource_numbers.h"
#include "packer/chunks/texture_pages.h"
#include "packer/data_writer.h"
#include "packer/game_builder.h"

namespace packer {

class GamePacker {
  public:
    explicit GamePacker(const GameBuilder& game);
    std::vector<uint8_t> Pack();
    // After Pack:
    std::vector<uint8_t> PackDebugInformation() const;
    const CodeTable& Code() const { return code; }

  private:
    // pack_game.cpp
    void WriteHeader();
    void WriteOptions();
    void WriteLanguages();
    void WriteTags();
    uint32_t InfoFlags() const;
    uint32_t OptionFlags() const;

    // pack_pictures.cpp
    void WriteSprites();
    void WriteSprite(const Sprite& sprite);
    void WriteFrames(const Sprite& sprite);
    void WriteSkeleton(const Skeleton& skeleton);
    void WriteMasks(const Sprite& sprite);
    void WriteBackgrounds();
    void WriteTileGrid(const TileGrid& grid, const Picture& picture);
    void WriteFonts();
    void WriteFont(const Font& font);
    void WriteEmbeddedImages();

    // pack_shaders.cpp
    void WriteShaders();
    void WriteShader(const Shader& shader);
    void WriteEffectDescriptions();

    // pack_sequences.cpp
    void WriteCurves();
    void WriteSequences();
    void WriteSequenceOf(const Sprite& sprite);

    // pack_objects.cpp
    void WritePaths();
    void WriteTimelines();
    void WriteObjects();
    void WriteEvents(const Object& object);
    void WriteActionList(int codeEntry);
    void WritePhysics(const Object& object);
    void WriteScripts();
    void WriteCodeList(std::string_view chunk, const char* prefix, const std::vector<Script>& scripts);

    // pack_sounds.cpp
    void WriteSounds();

    // pack_extensions.cpp
    void WriteExtensions();

    // pack_rooms.cpp
    void WriteRooms();
    void WriteRoom(const Room& room);
    void WriteRoomLists(const Room& room);
    void WriteInstance(const Room& room, const Instance& instance);
    void WriteTile(const FreeTile& tile);
    void WriteLayer(const Layer& layer, int depth);
    void WriteEffect(const Layer& layer);
    void WriteBackgroundElement(const BackgroundElement& background);
    void WriteElements(const Layer& layer);
    void WriteTilemap(const Layer& layer);

    const GameBuilder game; // a copy, in which every instance has its id
    DataWriter writer;
    ResourceNumbers resources;
    CodeTable code;
    TexturePages pages;
    std::vector<std::string> instanceCodeNames; // of the creation code of the rooms' instances
    int lastTileId = 0;
    int lastLayerId = 0;
};

} // namespace packer
