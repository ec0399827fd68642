// Draws the pictures that the program brings along and writes them as a source file. The engine declares what
// is in it in src/graphics/images/builtin_image_data.h.
#include <exception>
#include <fstream>
#include <iostream>

#include "letters.h"
#include "packer/data_writer.h"
#include "packer/image_blocks.h"
#include "particle_shapes.h"
#include "splash.h"

namespace {

using packer::EncodeImageBlock;
using packer::ImageFormat;

class SourceFile {
  public:
    explicit SourceFile(const char* path) : out(path) {
        out << "// Written by tools/builtin_images.\n#include \"graphics/images/builtin_image_data.h\"\n";
    }

    void Bytes(const std::string& name, const std::vector<uint8_t>& bytes) {
        constexpr size_t BYTES_A_LINE = 64;
        out << "\nalignas(4) static const uint8_t " << name << "[] =";
        for (size_t i = 0; i < bytes.size(); ++i) {
            if (i % BYTES_A_LINE == 0) out << (i ? "\"\n\"" : "\n\"");
            const uint8_t byte = bytes[i];
            out << '\\' << char('0' + (byte >> 6)) << char('0' + (byte >> 3 & 7)) << char('0' + (byte & 7));
        }
        out << "\";\n";
    }

    template<class Rows> void Table(const char* declaration, const Rows& rows) {
        out << "\n" << declaration << " = {\n";
        for (const auto& row : rows) {
            out << "{";
            for (int number : row)
                out << number << ",";
            out << "},\n";
        }
        out << "};\n";
    }

    // Without the zero that ends a text.
    static std::string Span(const std::string& name) { return "{" + name + ", sizeof " + name + " - 1}"; }

    void Line(const std::string& text) { out << text << "\n"; }
    bool Close() {
        out.close();
        return !out.fail();
    }

  private:
    std::ofstream out;
};

bool Write(const char* path, const std::string& monospaced, const std::string& monospacedBold,
           const std::string& title) {
    const DebugLetters letters = DrawDebugLetters(monospaced);
    const FontPage font = DrawFontPage(monospacedBold);

    std::vector<std::vector<uint8_t>> blocks;
    auto add = [&blocks](const packer::Picture& picture, ImageFormat format) {
        blocks.push_back(EncodeImageBlock(picture, format));
    };
    add(packer::Picture(64, 64, 0xFFFFFFFF), ImageFormat::raw); // number 0, which nobody shows
    for (const packer::Picture& shape : DrawParticleShapes())
        add(shape, ImageFormat::raw);
    add(letters.picture, ImageFormat::raw);
    add(DrawGlow(), ImageFormat::png);
    add(DrawSplash(title), ImageFormat::png);

    SourceFile file(path);
    std::string table = "\nconst std::span<const uint8_t> BuiltinImageBlocks[] = {";
    for (size_t i = 0; i < blocks.size(); ++i) {
        const std::string name = "Image" + std::to_string(i);
        file.Bytes(name, blocks[i]);
        table += "\n" + SourceFile::Span(name) + ",";
    }
    file.Line(table + "\n};");
    file.Table("const DebugGlyph BuiltinDebugGlyphs[]", letters.cells);
    file.Bytes("FontPage", EncodeImageBlock(font.picture, ImageFormat::png));
    file.Line("const std::span<const uint8_t> BuiltinFontBlock = " + SourceFile::Span("FontPage") + ";");
    file.Table("const BuiltinFontGlyph BuiltinFontGlyphs[]", font.letters);
    return file.Close();
}

} // namespace

int main(int count, char** arguments) {
    if (count != 5) {
        std::cerr << "usage: " << arguments[0] << " OUTPUT MONOSPACED-FONT ITS-BOLD-FACE TITLE-FONT\n";
        return 2;
    }
    try {
        if (Write(arguments[1], arguments[2], arguments[3], arguments[4])) return 0;
        std::cerr << "Cannot write " << arguments[1] << "\n";
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
    }
    return 1;
}
