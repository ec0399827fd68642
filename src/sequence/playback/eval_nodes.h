// What the tracks of a playing sequence come to at its head: a tree with one node for each enabled track that
// is no parameter, nested sequences included. Siblings stand in the order of their tracks. Drawing reads
// them; game code may overrule them in between.
#pragma once

#include <cmath>

#include "graphics/view/matrices.h"
#include "sequence/sequences.h"

using NodeColour = std::array<float, 4>; // red, green, blue, alpha

// Values that were given, and so take the place of what a sprite or nested sequence brings along.
enum NodeSetFlags : uint8_t {
    NODE_XORIGIN_SET = 1,
    NODE_YORIGIN_SET = 2,
    NODE_IMAGE_SPEED_SET = 4,
    NODE_IMAGE_INDEX_SET = 8,
};

constexpr int32_t NO_INSTANCE = -4;

class TrackEvalNode final : public CSequenceBaseClass {
  public:
    static constexpr ObjectKind KIND = OBJECT_TRACK_EVAL_NODE;
    TrackEvalNode();

    bool Carries(TrackParameter parameter) const { return evaluatedMask & Parameter_Bit(parameter); }
    // Of the parameter tracks right below its track. `length` is that of the sequence.
    void EvaluateParameters(float head, float length);
    void AddOrigin(float x, float y); // unless one was given
    void BuildMatrix();
    void Inherit(); // from its parent, after its own parameters and matrix

    CSequenceBaseTrack* track = nullptr;
    TrackEvalNode *parent = nullptr, *firstChild = nullptr, *nextSibling = nullptr;
    float evaluatedAt = NAN; // the head, which is nowhere at first
    uint8_t setFlags = 0;
    uint32_t evaluatedMask = 0; // the parameters that it or a node above it has evaluated
    uint32_t heldMask = 0;      // those that were to be applied once, and have been

    float posx = 0, posy = 0, rotation = 0, scalex = 1, scaley = 1, xorigin = 0, yorigin = 0;
    Matrix matrix = IDENTITY_MATRIX; // within its parent
    NodeColour colormultiply{1, 1, 1, 1}, coloradd{};
    float gain = 1, pitch = 1, falloff = 0;
    float imageindex = 0, imagespeed = 1;
    float imageFrames = -1; // what its own image speed amounts to since the key began; -1 without one

    // Each of these means something for one type of track.
    int32_t spriteIndex = -1;
    int32_t emitterIndex = -1, soundIndex = -1; // the second is a voice
    int32_t instanceID = NO_INSTANCE;
    int32_t sequenceID = -1;
    CSequence* sequence = nullptr;
    float frameSizeX = 0, frameSizeY = 0, characterSpacing = 0, lineSpacing = 0, paragraphSpacing = 0;

  private:
    void QueueReferences() override;
    void EvaluateParameter(CSequenceBaseTrack& parameter, float head, float length);
};

// Moves the origin to (0, 0), scales, turns by degrees, and moves to the position.
Matrix TrackEvalNode_BuildMatrix(float x, float y, float scaleX, float scaleY, float rotation, float originX,
                                 float originY);
