// Draws the characters of a font file, so that a game can bring its text along as pictures.
#pragma once

#include "packer/game_builder.h"

namespace packer {

// The same font with its glyphs and its face name taken from the file, and the ascender that suits them.
Font BakeFont(const Font& font);

} // namespace packer
