#include "runner/loading/game_options.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "core/byte_reader.h"
#include "core/consoles.h"
#include "core/game_format.h"
#include "core/start_value.h"
#include "core/text/bytes_as_text.h"
#include "core/time/timing.h"
#include "debug/overlay.h"
#include "files/formats/ini_file.h"
#include "files/sandbox.h"
#include "graphics/drawing/primitives.h"
#include "graphics/window/window_services.h"
#include "physics/checked_values.h"
#include "runner/command_line.h"
#include "runner/loading/game_files.h"
#include "script/reports/error_report.h"
#include "sprite/sprite_masks.h"
#include "system/extensions/extension_packages.h"
#include "system/extensions/library_calls.h"
#include "value/ref_array.h"
#include "vm/interpreter.h"

bool GameOptions_AltEnterSwitches = true;
bool GameOptions_FreezeWhenInactive = false;
bool GameOptions_Audio = false;
int GameVersionMajor = 0, GameVersionMinor = 0;
const StartValue OptionsAtStart(GameOptions_AltEnterSwitches, GameOptions_FreezeWhenInactive,
                                GameOptions_Audio, GameVersionMajor, GameVersionMinor);

namespace {

// Choices that the game gives as texts.
void ApplyConstant(std::string_view name, const char* value) {
    const int number = std::atoi(value);
    if (name == "@@SleepMargin") {
        SleepMargin = std::max(number, 0);
    } else if (name == "@@DrawColour") { // decimal, hexadecimal or octal
        const auto colour = static_cast<uint32_t>(std::strtoul(value, nullptr, 0));
        DefaultDrawColour = 0xFF000000 | colour;
        GR_Draw_SetColour(colour);
    } else if (name == "VersionMajor") {
        GameVersionMajor = number;
    } else if (name == "VersionMinor") {
        GameVersionMinor = number;
    }
}

void ReadConstants(ByteReader& chunk, const ByteReader& file) {
    for (int32_t left = chunk.ReadCount(2 * sizeof(uint32_t)); left > 0; --left) {
        const uint32_t name = chunk.ReadUInt32(), value = chunk.ReadUInt32();
        if (name != 0) ApplyConstant(file.TextAt(name), value ? file.TextAt(value) : "");
    }
}

void ReadNewLayout(ByteReader& chunk, const ByteReader& file) {
    constexpr int KNOWN_VERSION = 2, UNUSED_BYTES = 36;
    if (chunk.ReadInt32() != KNOWN_VERSION) return;
    const uint64_t flags = chunk.ReadUInt64();
    const auto isSet = [flags](int bit) { return (flags >> bit & 1) != 0; };
    GameOptions_Audio = isSet(2);
    GameOptions_ShowCursor = isSet(4);
    GameOptions_AltEnterSwitches = isSet(9);
    GameOptions_FreezeWhenInactive = isSet(15);
    GameOptions_AbortOnError = isSet(21);
    InclusiveBBoxCollision = isSet(27);
    SandboxSwitchedOff = isSet(28);
    ArrayCopyOnWrite = isSet(29);
    chunk.Skip(sizeof(int32_t));
    Window_SetColour(chunk.ReadUInt32());
    chunk.Skip(UNUSED_BYTES);
    ReadConstants(chunk, file);
}

// A word for each choice.
void ReadOldLayout(ByteReader& chunk, const ByteReader& file) {
    const size_t begin = chunk.Begin();
    const auto wordAt = [&chunk, begin](size_t position) { return chunk.At(begin + position).ReadUInt32(); };
    GameOptions_Audio = wordAt(8) != 0;
    GameOptions_ShowCursor = wordAt(16) != 0;
    Window_SetColour(wordAt(32));
    GameOptions_AltEnterSwitches = wordAt(60) != 0;
    GameOptions_FreezeWhenInactive = wordAt(88) != 0;
    GameOptions_AbortOnError = wordAt(128) != 0;
    chunk.Seek(begin + 140);
    ReadConstants(chunk, file);
}

} // namespace

bool Option_Load(ByteReader chunk, const ByteReader& file) {
    if (chunk.ReadInt32() < 0)
        ReadNewLayout(chunk, file);
    else
        ReadOldLayout(chunk, file);
    return true;
}

// --- options.ini ------------------------------------------------------------------------------------------

void Options_ReadIni(const std::string& path) {
    StartupConsole.Output("Checking if INIFile exists at %s\n", path.c_str());
    const std::vector<uint8_t> file = File_ReadWhole(path);
    if (file.empty()) return;
    StartupConsole.Output("INIFile %s Exists, loading....\n", path.c_str());
    ExtensionOptions = IniFile::FromText(TextOfBytes(file));
    const IniFile& ini = ExtensionOptions;
    const auto number = [](const char* section, const char* key, int fallback) {
        const char* text = ExtensionOptions.ReadString(section, key, nullptr);
        return text ? std::atoi(text) : fallback;
    };
    VM_TraceCalls = number("DEFAULT", "Trace", VM_TraceCalls) != 0;
    if (!CommandLine.sleepMargin) SleepMargin = std::max(number("Windows", "SleepMargin", SleepMargin), 0);
    if (number("DEFAULT", "Debug", 0) != 0) {
        PhysicsAssert_Install();
        DebugOverlayFlags = OVERLAY_BARS;
    }
    for (const IniSection& section : ini.Sections())
        if (const IniKey* libraries = IniFile::FindKey(section, "PreGraphicsInitFile"))
            Extension_PreGraphicsInit(libraries->value, "PreGraphicsInitialisation",
                                      ini.ReadString(section.name, "PreGraphicsInitArg", ""));
}
