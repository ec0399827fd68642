// Pictures on texture pages, packed as a game's data file has them and loaded the way the engine does.
#pragma once

#include <string>
#include <vector>

#include "graphics/textures/texture_groups.h"
#include "graphics/textures/texture_pages.h"
#include "packer/chunks/texture_pages.h"
#include "support/packed_game.h"

struct NamedPicture {
    std::string name;
    packer::Picture picture;
    bool trimmed = true;
};

class LoadedPictures {
  public:
    explicit LoadedPictures(const std::vector<NamedPicture>& pictures,
                            packer::ImageFormat format = packer::ImageFormat::png)
        : data(Pack(pictures, format)) {
        TexturePages_Init();
        TextureGroup_Init();
        // In the order of the chunks in the file.
        EXPECT_TRUE(EmbeddedImage_Load(data.Chunk("EMBI"), data.File()));
        EXPECT_TRUE(TexturePages_LoadEntries(data.Chunk("TPAG"), data.File()));
        EXPECT_TRUE(Texture_Load(data.Chunk("TXTR"), data.File()));
    }
    const TPageEntry* operator[](const char* name) const { return EmbeddedImage_Find(name); }

    const PackedGame data;

  private:
    static std::vector<uint8_t> Pack(const std::vector<NamedPicture>& pictures, packer::ImageFormat format) {
        packer::DataWriter writer;
        packer::TexturePages pages(writer, 256, format);
        writer.Chunk("EMBI", [&] {
            writer.UInt32(1);
            writer.UInt32(uint32_t(pictures.size()));
            for (const NamedPicture& picture : pictures) {
                writer.Text(picture.name);
                writer.Offset(pages.Add(picture.picture, picture.trimmed));
            }
        });
        pages.WriteEntries();
        pages.WritePages();
        return writer.Finish();
    }
};
