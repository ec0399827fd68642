// A mapping says for one make of pad which of its raw buttons, axes and hats plays which of the standard
// roles. Games bring mappings as lines of text: "GUID,name,a:b0,leftx:a0,dpup:h0.1, ...". The known ones
// stand in one list, in which the latest for a GUID counts.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "host/desktop/gamepads.h"

class GamepadMapping {
  public:
    // The numbers by which games know the systems.
    enum Platform { WINDOWS = 0, MAC = 1, ANDROID = 4, LINUX = 6 };

    std::string ToText() const;
    // 17 standard buttons and 4 standard axes, each followed by the raw ones that have no role. No hats.
    void Apply(const HostGamepadState& raw, HostGamepadState& standard) const;

    std::string guid, name;
    Platform platform = WINDOWS;

  private:
    friend std::shared_ptr<GamepadMapping> GamepadMapping_Parse(std::string_view line);

    struct Binding {
        char kind = 0; // the letter of the text: 'a' axis, 'b' button, 'h' hat; 0 for none
        int index = -1;
        int hatMask = -1;

        bool ExistsIn(const HostGamepadState& raw) const;
        float Read(const HostGamepadState& raw) const;
    };
    static constexpr int ROLES = 21;

    void ReadField(std::string_view key, std::string_view value);

    std::array<Binding, ROLES> bindings;
};

std::shared_ptr<GamepadMapping> GamepadMapping_Parse(std::string_view line); // null without two commas

// --- the list ---
void GamepadMapping_LoadAll(); // anew: our own, the game's file, then the player's environment
bool GamepadMapping_Add(std::string_view line);
int GamepadMapping_ParseList(std::string_view text); // answers how many were added
int GamepadMapping_LoadFile(const char* name);       // the same
std::string GamepadMapping_ListAsText();             // the latest first

// The GUID under which the mappings that games bring know a device.
std::string GamepadMapping_Guid(uint16_t vendor, uint16_t product);
std::shared_ptr<const GamepadMapping> GamepadMapping_Find(const std::string& guid); // null when there is none
