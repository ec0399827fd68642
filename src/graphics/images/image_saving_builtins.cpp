// Pictures of the screen, and animations made of surfaces.
#include <algorithm>

#include "data/buffers/buffer_table.h"
#include "files/load_save.h"
#include "graphics/builtin_tables.h"
#include "graphics/images/gif_writing.h"
#include "graphics/images/neuquant.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"
#include "graphics/window/window_services.h"
#include "script/errors.h"
#include "script/structs_as_numbers.h"
#include "value/arguments.h"

namespace {

// --- the screen -------------------------------------------------------------------------------------------

// The player sees the screen opaque, whatever alpha drawing has left in it.
void SaveScreen(const char* name, int x, int y, int width, int height) {
    const std::unique_ptr<uint32_t[]> pixels = GR_ReadScreenPixels(x, y, width, height);
    if (pixels)
        for (uint32_t& pixel : std::span(pixels.get(), size_t(width) * size_t(height)))
            pixel |= 0xFF000000;
    write_png_file(name, pixels.get(), width, height); // which says so when there are none
}

void screen_save(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const WindowRectangle area = AppSurface_GetPosition();
    SaveScreen(Arg_GetString(args, 0), area.left, area.top, area.right - area.left, area.bottom - area.top);
}

void screen_save_part(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int x = Arg_GetInt32(args, 1), y = Arg_GetInt32(args, 2);
    const int left = std::max(x, 0), top = std::max(y, 0);
    const int64_t right = std::min<int64_t>(int64_t(x) + Arg_GetInt32(args, 3), Window_GetWidth());
    const int64_t bottom = std::min<int64_t>(int64_t(y) + Arg_GetInt32(args, 4), Window_GetHeight());
    if (right > left && bottom > top)
        SaveScreen(Arg_GetString(args, 0), left, top, int(right - left), int(bottom - top));
}

// --- animations -------------------------------------------------------------------------------------------

void gif_open(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(-1);
    if (argc < 2) return Error_Raise("gif_open: must specify dimensions for gif");
    const uint32_t background = argc > 2 ? uint32_t(Arg_GetInt32(args, 2)) : 0;
    if (auto gif = GifWriter::Open(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1), background))
        result = RValue::Real(Gif_Add(std::move(gif)));
}

int SamplingFactor(int quality) {
    return quality == 0 ? GifWriter::FIXED_PALETTE : quality == 1 ? 30 : quality == 3 ? 1 : 10;
}

void gif_add_surface(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    constexpr int USUAL_QUALITY = 2;
    result = RValue::Real(-1);
    GifWriter* gif = Gif_Get(Arg_GetInt32(args, 0));
    const SurfaceEntry* surface = GR_Surface_Get(Arg_GetInt32(args, 1));
    const int delay = Arg_GetInt32(args, 2);
    const int x = argc >= 5 ? Arg_GetInt32(args, 3) : 0, y = argc >= 5 ? Arg_GetInt32(args, 4) : 0;
    const int samplingFactor = SamplingFactor(argc >= 6 ? Arg_GetInt32(args, 5) : USUAL_QUALITY);
    if (!gif || !surface) return;
    if (samplingFactor != GifWriter::FIXED_PALETTE && gif->PixelCount() < NeuQuant::FEWEST_PIXELS)
        return Error_Raise("Gif too small");
    const ImagePixels picture{
        GR_Texture_ReadPixels(GR_Texture_GetTexture(surface->texture), 0, 0, surface->width, surface->height),
        surface->width, surface->height};
    if (picture && gif->AddFrame(picture, x, y, delay, samplingFactor)) result = RValue::Real(0);
}

// Empty for a bad id.
std::vector<uint8_t> FinishGif(const RValue* args) {
    const std::unique_ptr<GifWriter> gif = Gif_Take(Arg_GetInt32(args, 0));
    return gif ? gif->Finish() : std::vector<uint8_t>();
}

void gif_save(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const char* name = Arg_GetString(args, 1);
    const std::vector<uint8_t> file = FinishGif(args);
    result = RValue::Real(!file.empty() && LoadSave_WriteQuickly(name, file.data(), file.size()) ? 0 : -1);
}

void gif_save_buffer(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const std::vector<uint8_t> file = FinishGif(args);
    if (file.empty() || file.size() > INT32_MAX) return;
    const int buffer = Buffer_Create(int(file.size()), buffer_grow, 1);
    if (buffer >= 0) Buffer_WriteBytes(buffer, file.data(), int(file.size()));
    result = RValue::Real(buffer);
}

constexpr BuiltinRow TABLE[] = {
    {"screen_save", screen_save, 1}, {"screen_save_part", screen_save_part, 5},
    {"gif_open", gif_open, -1},      {"gif_add_surface", StructsAsNumbers<gif_add_surface>, 3},
    {"gif_save", gif_save, 2},       {"gif_save_buffer", gif_save_buffer, 1},
};

} // namespace

BuiltinTable ImageSaving_Builtins() { return TABLE; }
