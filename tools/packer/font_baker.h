// Draws the characters of a font file, so that a game can bring its text along as pictures.
#pragma once

#include "packer/game_builder.h"

namespace packer {

// The same font with its glyphs, its face name and its ascender taken from the file.
Font BakeFont(const Font& font);

} // namespace packer
