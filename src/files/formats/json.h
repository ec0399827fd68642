// Script values, maps and lists as JSON text, and back. The text that is written is part of games' saves and
// packets and must not change by a blank, so it is made here; json-c only parses. For the main thread.
#pragma once

#include <string>

#include "value/rvalue.h"

// So many arrays and objects may stand within each other. A deeper text does not parse, and a deeper value is
// a runtime error.
constexpr int JSON_MAX_DEPTH = 1000;

// --- writing ---

// What stands within itself, and what JSON cannot tell, is written as null.
std::string Json_FromValue(const RValue& value);
void Json_MapToText(int map, std::string& text); // leaves the text alone when there is no such map

// --- reading ---

// Structs and arrays; `result` holds nothing yet. False when the text does not parse, or is "null".
bool Json_TextToValue(const char* text, RValue& result);

// The members of an object, in a new map whose number is answered, or in the map `into`, which answers -1. So
// does a text that is no object. The map owns the maps and lists within it.
int Json_TextToMap(const char* text, int into = -1);

// A new map of whatever the text is: an array, or something that is no JSON, stands under the key "default".
// Still -1 for most damaged texts, which games recognise by that.
int Json_Decode(const char* text);
