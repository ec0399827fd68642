// The walk that brings a playing sequence's nodes to its head, and lets each track do what it is for: choose
// a sprite, sound, descend into a nested sequence, or steer an instance. No game code runs during it.
#pragma once

#include "graphics/view/matrices.h"

class CSequence;
class CSequenceInstance;
struct HeadTravel;
struct LayerSequenceElement;

// Voices and instances that are to go on are marked as wanted; the caller ends the others.
void SequenceInstance_EvaluateTracks(CSequenceInstance& instance, CSequence& sequence,
                                     const LayerSequenceElement& element, const HeadTravel& travel);
// Where the element stands in the room, with what its layer has scrolled by.
Matrix SequenceElement_BuildMatrix(const LayerSequenceElement& element, const CSequence& sequence);
