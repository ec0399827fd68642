// Tracks of fingers, and the events that come of them. A frame takes 20 ms, an inch is 96 pixels.
#include "data/structures/ds_maps.h"
#include "input/gestures/gestures.h"
#include "input/input_state.h"
#include "input/io_state.h"
#include "motion/motion_world.h"
#include "support/fake_clock.h"

namespace {

using Finger = std::optional<HostPoint>;
using Track = std::vector<Finger>;
constexpr std::nullopt_t UP = std::nullopt;
constexpr HostPoint HERE = {100, 100};

Track Join(std::initializer_list<Track> parts) {
    Track whole;
    for (const Track& part : parts)
        whole.insert(whole.end(), part.begin(), part.end());
    return whole;
}

class GestureEvents : public ObjectWorld {
  protected:
    GestureEvents() {
        constexpr const char* NAMES[] = {"tap",    "double",   "drag",     "dragging", "dragend",
                                         "flick",  "pinch",    "pinchin",  "pinchout", "pinchend",
                                         "rotate", "rotating", "rotateend"};
        LayersEnabled = true;
        IO_Init();
        Gesture_Shutdown();
        const int object = NewObject();
        for (int type = 0; type < 13; ++type)
            On(object, EVENT_GESTURE, 64 + type, [this, type, name = NAMES[type]](CInstance*) {
                if (type >= firstHeard) Hear(name);
            });
        Create(object);
    }
    ~GestureEvents() override {
        Gesture_Shutdown();
        FrameInput = {};
        LayersEnabled = false;
    }

    // As "frame:event", with the values of `keys` that the event has.
    std::string Play(const Track& first, const Track& second = {}) {
        heard.clear();
        for (frame = 0; frame < first.size() + 12; ++frame) {
            Put(0, frame < first.size() ? first[frame] : UP);
            Put(3, frame < second.size() ? second[frame] : UP);
            clock.Advance(20'000);
            Gesture_Update();
        }
        return heard;
    }

    std::vector<const char*> keys = {"tapcount", "isflick"};
    int firstHeard = 0; // events of lower numbers are left out

  private:
    static void Put(int device, Finger finger) {
        FrameInput.devices[device].buttons.down[0] = finger.has_value();
        if (finger) FrameInput.positions[device] = *finger;
    }
    void Hear(const char* name) {
        heard += (heard.empty() ? "" : " ") + std::to_string(frame) + ":" + name;
        for (const char* key : keys)
            if (const CDS_MapEntry* entry = DsMap_Get(EventDataMap)->Find(ScopedValue(key)))
                heard += "=" + std::to_string(std::lround(entry->value.real));
    }

    HostFakeClock clock;
    std::string heard;
    size_t frame = 0;
};

TEST_F(GestureEvents, OneFinger) {
    const struct {
        Track track;
        const char *counting, *waiting;
    } cases[] = {
        {{HERE, HERE}, "2:tap=1", "8:tap=1"},
        {{HERE, UP, HERE, UP, HERE}, "1:tap=1 3:tap=2 3:double 5:tap=3", "3:double 11:tap=1"},
        {{HERE, UP, HostPoint{200, 100}}, "1:tap=1 3:tap=1", "2:tap=1 9:tap=1"},
        {Track(12, HERE), "9:drag 12:dragend=0", "9:drag 12:dragend=0"},
        {{HERE, HostPoint{120, 100}, HostPoint{140, 100}},
         "1:drag 2:dragging 3:dragend=1 3:flick",
         "1:drag 2:dragging 3:dragend=1 3:flick"},
        {Join({{HERE, UP}, Track(11, HERE)}), "1:tap=1 11:drag 13:dragend=0",
         "11:tap=1 11:drag 13:dragend=0"},
    };
    for (const auto& [track, counting, waiting] : cases) {
        GestureSettings.tapCount = true;
        EXPECT_EQ(Play(track), counting);
        GestureSettings.tapCount = false;
        EXPECT_EQ(Play(track), waiting);
    }
    int slots = 0;
    EXPECT_EQ(DsMap_CountLive(slots), 0);
}

TEST_F(GestureEvents, TheMapTellsWhereAndHowFar) {
    keys = {"touch", "rawposX", "rawdiffX", "rawstartposY"};
    EXPECT_EQ(Play({UP}, {HostPoint{30, 40}}), "1:tap=3=30=30=40");
    EXPECT_EQ(Play({HERE, HostPoint{120, 90}, HostPoint{121, 90}}),
              "1:drag=0=100=0=100 2:dragging=0=121=1=100 3:dragend=0=121=1=100");
}

TEST_F(GestureEvents, TwoFingers) {
    firstHeard = 6;
    keys = {"absolutescale", "rawmidpointX", "relativeangle", "absoluteangle"};
    const auto right = [](int distance) { return Finger(HostPoint{100 + distance, 100}); };
    EXPECT_EQ(Play(Track(6, HERE), {right(20), right(40), right(40), right(120), right(120), right(80)}),
              "2:pinch=1=120 3:pinchout=3=120 5:pinchin=2=120 6:pinchend=1=120");

    // Three degrees a frame, through the angle 0, which is straight down.
    Track turning;
    for (int degrees = -30; degrees <= 3; degrees += 3)
        turning.push_back(HostPoint{100 + int(2000 * std::sin(degrees * M_PI / 180)),
                                    100 + int(2000 * std::cos(degrees * M_PI / 180))});
    EXPECT_EQ(Play(Track(12, HERE), turning),
              "9:rotate=0=0 10:rotating=3=3 11:rotating=3=6 12:rotateend=0=6");
    turning.resize(7);
    EXPECT_EQ(Play(Track(7, HERE), turning), "") << "too young";
}

} // namespace
