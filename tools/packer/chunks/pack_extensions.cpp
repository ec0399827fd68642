// Extension packages: their files and the functions in them. The libraries themselves lie beside the data
// file.
#include "packer/chunks/game_packer.h"

namespace packer {

namespace {

void WriteFunction(DataWriter& writer, const ExtensionFunction& function, int id) {
    constexpr int32_t C_CALL = 12;
    writer.Text(function.name);
    writer.Int32(id);
    writer.Int32(C_CALL);
    writer.Int32(static_cast<int32_t>(function.result));
    writer.Text(function.symbol);
    writer.Int32(static_cast<int32_t>(function.arguments.size()));
    for (ExtensionType type : function.arguments)
        writer.Int32(static_cast<int32_t>(type));
}

} // namespace

void GamePacker::WriteExtensions() {
    if (game.extensions.empty()) return;
    constexpr int32_t LIBRARY = 1;
    int nextId = 0;
    writer.Chunk("EXTN", [&] {
        writer.List(game.extensions, [&](const Extension& extension) {
            writer.Text(extension.name.text);
            writer.NoOffset();
            writer.NoOffset();
            writer.List(extension.files, [&](const ExtensionFile& file) {
                for (const std::string* text : {&file.name, &file.finaliser, &file.initialiser})
                    writer.Text(*text);
                writer.Int32(LIBRARY);
                writer.List(file.functions, [&](const ExtensionFunction& function) {
                    WriteFunction(writer, function, nextId++);
                });
            });
        });
    });
}

} // namespace packer
