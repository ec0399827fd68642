// Sprites whose frames come from a sequence: its head moves along with every step, and the frame follows. The
// sprites on layers and those of instances play them alike.
#pragma once

#include "room/upcalls.h"

class CSprite;

// One step. `element` is the layer element that the sequence's messages name. True when the head has gone
// over an end of the sequence.
bool SpriteSequence_Play(const CSprite& sprite, float imageSpeed, int element, SequenceHead& head,
                         float& imageIndex);
// Puts the head where the frame is shown, in case game code has chosen another one since the last step.
void SpriteSequence_Follow(const CSprite& sprite, float imageIndex, SequenceHead& head);
