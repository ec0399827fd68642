// Gamepads, wheels and sticks. Those that the host knows can be read in one standard layout and can rumble;
// all can be read raw, in the order that their maker chose. The window's events tell when one comes or goes.
// Main thread only; every HostGamepad must be gone before the host stops.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

bool Host_StartGamepads();            // false when the machine cannot have any
std::vector<int> Host_ListGamepads(); // a number names one device until it is unplugged
void Host_PollGamepads();             // what is read afterwards is of this moment

// Buttons from 0 to 1, axes from -1 to 1, hats as bits: 1 up, 2 right, 4 down, 8 left.
struct HostGamepadState {
    std::vector<float> buttons, axes;
    std::vector<int32_t> hats;
};

enum class HostGamepadKind {
    pad,
    wheel,
    arcadeStick,
    flightStick,
    dancePad,
    guitar,
    drums,
    arcadePad,
    other
};

class HostGamepad {
  public:
    static std::unique_ptr<HostGamepad> Open(int number); // null when it does not open
    ~HostGamepad();
    HostGamepad(const HostGamepad&) = delete;
    HostGamepad& operator=(const HostGamepad&) = delete;

    int Number() const;
    std::string Name() const;
    HostGamepadKind Kind() const;
    uint16_t Vendor() const;
    uint16_t Product() const;
    bool IsAttached() const;
    void ReadRaw(HostGamepadState& state) const;

    // --- for those that the host knows ---
    bool IsKnown() const;
    std::string Mapping() const; // which raw input plays which role, as a line of a mapping file
    // 16 buttons: up, down, left, right, start, back, the two sticks, the two shoulders, the two triggers, A,
    // B, X, Y. 4 axes: across and up of the left stick, then of the right one.
    void ReadStandard(HostGamepadState& state) const;
    void Rumble(float left, float right); // from 0 to 1; it dies away unless it is renewed

  private:
    struct Handles;
    explicit HostGamepad(std::unique_ptr<Handles> handles);
    std::unique_ptr<Handles> handles;
};
