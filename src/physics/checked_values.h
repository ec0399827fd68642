// The physics library ends the program when it meets a value that it cannot stand, so whatever comes from
// game code or a data file is tested here first. A refused value changes nothing. The limits lie far beyond
// what can be simulated with sense, and keep the library's products of them within the range of a float.
#pragma once

#include <initializer_list>

constexpr float PHYSICS_MOST_METRES = 1e6f;
constexpr float PHYSICS_MOST_AMOUNT = 1e12f; // forces, masses, speeds and all else

// Each answers whether all is well.
bool Physics_Require(bool condition, const char* expression);
bool Physics_AcceptLengths(std::initializer_list<float> metres);
bool Physics_AcceptAmounts(std::initializer_list<float> amounts);
bool Physics_AcceptNotNegative(std::initializer_list<float> amounts);

// Games turn pixels into metres, degrees into radians and back again, which changes the last digits.
bool Physics_IsSame(float one, float other);

// A refusal is silent unless the game is being debugged: then it is a runtime error.
void PhysicsAssert_Install();
void PhysicsAssert_Remove();
