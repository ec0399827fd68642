// Taps, drags, flicks, pinches and rotations, recognised from where the ten devices hold their first button
// and delivered as events in the same frame. On a desktop the mouse is the only live finger; the others come
// from recorded input. A game without gesture events pays nothing for all this.
#pragma once

#include <cstdint>

// Times are microseconds, distances inches, angles degrees.
struct GestureThresholds {
    int64_t dragTime = 160'000;
    float dragDistance = 0.1f; // within one frame
    float flickSpeed = 2;      // a second
    int64_t doubleTapTime = 100'000;
    float doubleTapDistance = 0.1f;
    float pinchDistance = 0.1f;
    float pinchAngleTowards = 45;
    float pinchAngleAway = 45;
    int64_t rotateTime = 160'000;
    float rotateAngle = 5;
    bool tapCount = true; // every tap is told at once, with its number; else a tap waits for a second one
};
extern GestureThresholds GestureSettings;

void Gesture_Update(); // at the start of the mouse stage
void Gesture_Shutdown();
