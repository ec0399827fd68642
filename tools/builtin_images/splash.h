// What the player sees while a game without a splash picture of its own starts.
#pragma once

#include <string>

#include "packer/picture.h"

packer::Picture DrawSplash(const std::string& fontFile);
