// What the files of this folder share: the list of running gestures, each a small state machine that takes
// one step a frame, and the queue of the events that they post.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/event_numbers.h"
#include "host/desktop/window.h"

class CGesture {
  public:
    explicit CGesture(int64_t now);
    virtual ~CGesture() = default;

    virtual void Update(int64_t now) = 0;
    virtual bool IsOnDevice(int device) const = 0;

    const int32_t id;
    int64_t startTime, lastUpdateTime;
    bool finished = false;
};

// One that joins during the frame's walk takes its first step in the same walk.
extern std::vector<std::unique_ptr<CGesture>> Gestures;

bool Gesture_IsHeld(int device);
float Gesture_DistanceInches(double dx, double dy); // of whole pixels

// --- one finger ---
void Gesture_BeginTouch(int device, int64_t now);

// --- two fingers ---
void TouchHistory_Update(int64_t now);
void TouchHistory_Clear();
void Gesture_DetectPinch(int64_t now);
void Gesture_DetectRotate(int64_t now);

// --- events ---

using InstanceIds = std::vector<int32_t>;

// Adds the instances at a point of the window that answer one of the events, each once.
void Gesture_CollectInstances(std::initializer_list<GestureEventType> types, HostPoint point,
                              InstanceIds& ids);

// A point of the window, in the three ways in which events tell it.
struct GesturePlace {
    GesturePlace(float x, float y, int view); // the view is -1 where none is known
    GesturePlace(HostPoint point, int view) : GesturePlace(float(point.x), float(point.y), view) {}

    struct Pair {
        double x, y;
    } room, raw, gui;
};

// What game code reads as event_data.
class GestureEventMap {
  public:
    explicit GestureEventMap(const CGesture& gesture);

    GestureEventMap& Add(const char* key, double number);
    // The keys are the name, "X" or "Y", and the ending; of a place also those with "raw" and "gui" in front.
    void Add(const std::string& name, GesturePlace::Pair pair, const char* ending = "");
    void Add(const std::string& name, const GesturePlace& place, const char* ending = "");

    void Post(GestureEventType type, const InstanceIds& instances);

  private:
    int32_t map;
};

void Gesture_DispatchEvents();
void GestureEventQueue_Clear(); // game code may keep the maps until then
