#include "sequence/playback/eval_nodes.h"

#include <functional>

#include "graphics/colours.h"
#include "sequence/model/parameter_tracks.h"
#include "sequence/views/views.h"

TrackEvalNode::TrackEvalNode() : CSequenceBaseClass(KIND) { StructView_Install(*this); }

void TrackEvalNode::QueueReferences() {
    for (WZObjectBase* object :
         std::initializer_list<WZObjectBase*>{track, sequence, parent, firstChild, nextSibling})
        GC_QueueMark(object);
}

// --- parameters --------------------------------------------------------------------------------------------

void TrackEvalNode::EvaluateParameter(CSequenceBaseTrack& parameter, float head, float length) {
    CSequenceParameterTrack* rows = Track_GetRowHolder(parameter);
    const auto numbers = [&](float& first, float* second = nullptr) {
        evaluatedMask |= Parameter_Bit(parameter.subType);
        if (!rows || rows->type != TRACK_REAL) return;
        rows->EvaluateRow(0, head, length, first);
        if (second) rows->EvaluateRow(1, head, length, *second);
    };
    const auto colour = [&](NodeColour& parts, uint32_t packed) {
        evaluatedMask |= Parameter_Bit(parameter.subType);
        if (rows && rows->type == TRACK_COLOUR) rows->EvaluateColour(head, length, packed);
        parts = Colour_ToFloats(packed);
    };
    switch (parameter.subType) {
    case PARAMETER_POSITION:
        return numbers(posx, &posy);
    case PARAMETER_ROTATION:
        return numbers(rotation);
    case PARAMETER_SCALE:
        return numbers(scalex, &scaley);
    case PARAMETER_ORIGIN:
        return numbers(xorigin, &yorigin);
    case PARAMETER_BLEND_ADD:
        return colour(coloradd, 0);
    case PARAMETER_BLEND_MULTIPLY:
        return colour(colormultiply, 0xFFFFFFFF);
    }
    if (parameter.type != TRACK_REAL) return; // the others do not even count as evaluated then
    switch (parameter.subType) {
    case PARAMETER_GAIN:
        return numbers(gain);
    case PARAMETER_PITCH:
        return numbers(pitch);
    case PARAMETER_FALLOFF:
        return numbers(falloff);
    case PARAMETER_IMAGE_SPEED:
        setFlags |= NODE_IMAGE_SPEED_SET;
        return numbers(imagespeed);
    case PARAMETER_IMAGE_INDEX:
        setFlags |= NODE_IMAGE_INDEX_SET;
        return numbers(imageindex);
    case PARAMETER_FRAME_SIZE:
        return numbers(frameSizeX, &frameSizeY);
    case PARAMETER_CHARACTER_SPACING:
        return numbers(characterSpacing);
    case PARAMETER_LINE_SPACING:
        return numbers(lineSpacing);
    case PARAMETER_PARAGRAPH_SPACING:
        return numbers(paragraphSpacing);
    }
}

// A parameter is held no longer than until the parent evaluates the same one. Origins never are, as those of
// sprites and nested sequences are added to them each time.
void TrackEvalNode::EvaluateParameters(float head, float length) {
    const uint32_t mayBeHeld =
        (parent ? ~parent->evaluatedMask | parent->heldMask : ~0u) & ~Parameter_Bit(PARAMETER_ORIGIN);
    uint32_t held = heldMask & mayBeHeld;
    xorigin = yorigin = 0;
    imageFrames = -1;
    setFlags = 0;
    evaluatedMask = 0;
    for (CSequenceBaseTrack* parameter : track->tracks) {
        if (!parameter->IsParameter() || !parameter->IsEnabled()) continue;
        const uint32_t bit = Parameter_Bit(parameter->subType);
        if (parameter->applyOnce && ((held | evaluatedMask) & bit)) continue;
        held = parameter->applyOnce ? held | bit : held & ~bit;
        EvaluateParameter(*parameter, head, length);
    }
    heldMask = held & mayBeHeld;
    evaluatedAt = head;
}

// --- what follows from them --------------------------------------------------------------------------------

Matrix TrackEvalNode_BuildMatrix(float x, float y, float scaleX, float scaleY, float rotation, float originX,
                                 float originY) {
    Matrix matrix = IDENTITY_MATRIX;
    if (rotation != 0) Matrix_BuildRotationZ(matrix, rotation);
    matrix[0] *= scaleX;
    matrix[1] *= scaleX;
    matrix[4] *= scaleY;
    matrix[5] *= scaleY;
    matrix[12] = x - (originX * matrix[0] + originY * matrix[4]);
    matrix[13] = y - (originX * matrix[1] + originY * matrix[5]);
    return matrix;
}

void TrackEvalNode::BuildMatrix() {
    matrix = TrackEvalNode_BuildMatrix(posx, posy, scalex, scaley, rotation, xorigin, yorigin);
}

void TrackEvalNode::AddOrigin(float x, float y) {
    if (!(setFlags & NODE_XORIGIN_SET)) xorigin += x;
    if (!(setFlags & NODE_YORIGIN_SET)) yorigin += y;
}

void TrackEvalNode::Inherit() {
    if (!(parent->track->traits & TRAIT_CHILDREN_IGNORE_ORIGIN)) {
        matrix[12] += parent->xorigin;
        matrix[13] += parent->yorigin;
    }
    const auto inherit = [this](TrackParameter parameter, float& own, float parents, auto combine) {
        if (Carries(parameter))
            own = combine(own, parents);
        else if (parent->Carries(parameter))
            own = parents;
    };
    for (size_t part = 0; part < coloradd.size(); ++part) {
        inherit(PARAMETER_BLEND_MULTIPLY, colormultiply[part], parent->colormultiply[part],
                std::multiplies());
        inherit(PARAMETER_BLEND_ADD, coloradd[part], parent->coloradd[part], std::plus());
    }
    inherit(PARAMETER_GAIN, gain, parent->gain, std::multiplies());
    inherit(PARAMETER_PITCH, pitch, parent->pitch, std::multiplies());
    inherit(PARAMETER_FALLOFF, falloff, parent->falloff, std::multiplies());
    inherit(PARAMETER_IMAGE_SPEED, imagespeed, parent->imagespeed, std::multiplies());
    inherit(PARAMETER_IMAGE_INDEX, imageindex, parent->imageindex, std::plus());
    evaluatedMask |= parent->evaluatedMask;
}
