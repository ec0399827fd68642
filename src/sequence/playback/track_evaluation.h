// The walk that brings a playing sequence's nodes to its head, and lets each track do what it is for: choose
// a sprite, sound, descend into a nested sequence, or steer an instance. No game code runs during it.
#pragma once

class CSequence;
class CSequenceInstance;
struct LayerSequenceElement;

// Voices that are to go on are marked as wanted; the caller stops the others.
void SequenceInstance_EvaluateTracks(CSequenceInstance& instance, CSequence& sequence,
                                     const LayerSequenceElement& element);
