// Sprites whose frames come from a sequence: its head moves along with every step, and the frame follows. An
// instance goes by the sequence's speed and counts its frames in fractions; a sprite on a layer goes by the
// sprite's own speed and shows the frame of the key.
#pragma once

class CInstance;
class CSprite;
struct LayerSpriteElement;

// One step. True when the head has gone over an end of the sequence.
bool SpriteSequence_Play(CInstance& instance, const CSprite& sprite);
void SpriteSequence_Play(LayerSpriteElement& element, const CSprite& sprite);
