// Playing sequences and their nodes as game code sees them. What it writes to a node is drawn until the head
// moves again.
#include "core/consoles.h"
#include "graphics/colours.h"
#include "network/async_events.h"
#include "object/events.h"
#include "sequence/playback/sequence_instances.h"
#include "sequence/views/properties.h"
#include "sequence/views/views.h"

namespace {

using Node = TrackEvalNode;

template<auto First> RValue ReadNodes(ObjectWith<First>& holder, int index) {
    std::vector<Node*> nodes;
    for (Node* node = holder.*First; node; node = node->nextSibling)
        nodes.push_back(node);
    return View_ReadList(nodes, index);
}

// --- sequence instances ------------------------------------------------------------------------------------

using Instance = CSequenceInstance;

RValue ReadSequence(Instance& instance) {
    CSequence* sequence = Sequence_Get(instance.sequence);
    return sequence ? RValue::Object(sequence) : RValue::Real(instance.sequence);
}

void WriteSequence(Instance& instance, const RValue& value) {
    const bool isStruct = RValue_GetKind(value) == VALUE_OBJECT;
    const CSequence* sequence =
        isStruct ? RValue_GetObjectOf<CSequence>(value) : Sequence_Get(RValue_ToInt32(value));
    if (!sequence)
        return OutputConsole.Output("sequence property - %s\n",
                                    !isStruct      ? "specified sequence does not exist"
                                    : value.object ? "specified object is not a sequence"
                                                   : "invalid sequence specified");
    instance.sequence = sequence->index;
    instance.started = false;
    OutputConsole.Output("setting sequence ID %d!!!\n", sequence->index);
}

template<auto Setter> void WriteBy(Instance& instance, const RValue& value) {
    (instance.*Setter)(View_FromValue<float>(value));
}
template<const int32_t& Map> RValue ReadMap(Instance&) { return RValue::Real(Map); }

StructView InstanceView{
    "SequenceInstance",
    "SequenceInstancePrototype",
    {
        Property<ReadSequence, WriteSequence>("sequence"),
        Property<&Instance::headPosition, WriteBy<&Instance::SetHeadPosition>>("headPosition"),
        Property<&Instance::headDirection, WriteBy<&Instance::SetHeadDirection>>("headDirection"),
        Property<&Instance::speedScale>("speedScale"),
        Property<&Instance::volume, WriteNotNegative<&Instance::volume>>("volume"),
        ReadOnly<&Instance::paused>("paused"),
        ReadOnly<&Instance::finished>("finished"),
        ReadOnly<ReadNodes<&Instance::firstNode>>("activeTracks"),
        ReadOnly<&Instance::elementID>("elementID"),
        ReadOnly<ReadMap<AsyncLoadMap>>("async_load"),
        ReadOnly<ReadMap<EventDataMap>>("event_data"),
    }};

// --- nodes -------------------------------------------------------------------------------------------------

template<auto Field, uint8_t SetFlag> void WriteGiven(Node& node, const RValue& value) {
    node.*Field = View_FromValue<float>(value);
    node.setFlags |= SetFlag;
}
template<auto Field, uint8_t SetFlag> void WritePlacement(Node& node, const RValue& value) {
    WriteGiven<Field, SetFlag>(node, value);
    node.BuildMatrix();
}
template<auto Field, uint8_t SetFlag = 0> constexpr ClassMember Placement(const char* name) {
    return Property<Field, WritePlacement<Field, SetFlag>>(name);
}

// One element, or all from an array of the same size. False after a runtime error.
template<size_t Count>
bool WriteNumbers(std::array<float, Count>& numbers, const RValue& value, int index, const char* property) {
    if (index != WHOLE_VALUE) {
        if (!View_CheckIndex(index, Count, "Trying to access index %d from an array with %d elements"))
            return false;
        numbers[index] = View_FromValue<float>(value);
        return true;
    }
    if (RValue_GetKind(value) != VALUE_ARRAY || !value.array || value.array->length != Count) {
        Error_Raise("Invalid array passed to %s property", property);
        return false;
    }
    std::array<float, Count> given;
    std::transform(value.array->items, value.array->items + Count, given.begin(), View_FromValue<float>);
    numbers = given;
    return true;
}

RValue ReadMatrix(Node& node, int index) { return View_ReadList(node.matrix, index); }

void WriteMatrix(Node& node, const RValue& value, int index) {
    if (!WriteNumbers(node.matrix, value, index, "matrix")) return;
    for (const TrackParameter parameter : {PARAMETER_POSITION, PARAMETER_ROTATION, PARAMETER_SCALE})
        node.evaluatedMask |= Parameter_Bit(parameter);
}

// Only a read of the whole has the alpha first; games know that.
template<auto Field> RValue ReadColour(Node& node, int index) {
    const NodeColour& parts = node.*Field;
    if (index != WHOLE_VALUE) return View_ReadList(parts, index);
    return View_ToArray(NodeColour{parts[3], parts[0], parts[1], parts[2]});
}

template<auto Field, TrackParameter Parameter> void WriteColour(Node& node, const RValue& value, int index) {
    const char* property = Parameter == PARAMETER_BLEND_ADD ? "colorAdd" : "colorMultiply";
    if (index == WHOLE_VALUE && RValue_GetKind(value) != VALUE_ARRAY)
        node.*Field = Colour_ToFloats(static_cast<uint32_t>(RValue_ToInt64(value)));
    else if (!WriteNumbers(node.*Field, value, index, property))
        return;
    if (index == WHOLE_VALUE) node.evaluatedMask |= Parameter_Bit(Parameter);
}
template<auto Field, TrackParameter Parameter> constexpr ClassMember Colour(const char* name) {
    return Property<ReadColour<Field>, WriteColour<Field, Parameter>>(name);
}

template<auto Field, SequenceTrackType Type, int Otherwise = -1> RValue ReadOfType(Node& node) {
    return node.track->type == Type ? View_ToValue(node.*Field) : RValue::Real(Otherwise);
}

template<auto Field, TrackParameter Parameter> void WriteOfText(Node& node, const RValue& value) {
    if (node.track->type != TRACK_TEXT) return;
    node.*Field = View_FromValue<float>(value);
    node.evaluatedMask |= Parameter_Bit(Parameter);
}
template<auto Field, TrackParameter Parameter> constexpr ClassMember OfText(const char* name) {
    return Property<ReadOfType<Field, TRACK_TEXT>, WriteOfText<Field, Parameter>>(name);
}

StructView NodeView{
    "SequenceEvalNode",
    "SequenceEvalNodePrototype",
    {
        Placement<&Node::posx>("posx"),
        Placement<&Node::posy>("posy"),
        Placement<&Node::rotation>("rotation"),
        Placement<&Node::scalex>("scalex"),
        Placement<&Node::scaley>("scaley"),
        Placement<&Node::xorigin, NODE_XORIGIN_SET>("xorigin"),
        Placement<&Node::yorigin, NODE_YORIGIN_SET>("yorigin"),
        Property<&Node::gain>("gain"),
        Property<&Node::pitch>("pitch"),
        Property<&Node::falloff>("falloff"),
        Property<&Node::imageindex, WriteGiven<&Node::imageindex, NODE_IMAGE_INDEX_SET>>("imageindex"),
        Property<&Node::imagespeed, WriteGiven<&Node::imagespeed, NODE_IMAGE_SPEED_SET>>("imagespeed"),
        Property<ReadMatrix, WriteMatrix>("matrix"),
        Colour<&Node::colormultiply, PARAMETER_BLEND_MULTIPLY>("colormultiply"),
        Colour<&Node::colormultiply, PARAMETER_BLEND_MULTIPLY>("colourmultiply"),
        Colour<&Node::coloradd, PARAMETER_BLEND_ADD>("coloradd"),
        Colour<&Node::coloradd, PARAMETER_BLEND_ADD>("colouradd"),
        ReadOnly<ReadOfType<&Node::spriteIndex, TRACK_GRAPHIC>>("spriteIndex"),
        ReadOnly<ReadOfType<&Node::emitterIndex, TRACK_AUDIO>>("emitterIndex"),
        ReadOnly<ReadOfType<&Node::soundIndex, TRACK_AUDIO>>("soundIndex"),
        ReadOnly<ReadOfType<&Node::instanceID, TRACK_INSTANCE, NO_INSTANCE>>("instanceID"),
        ReadOnly<ReadOfType<&Node::sequenceID, TRACK_SEQUENCE>>("sequenceID"),
        ReadOnly<ReadOfType<&Node::sequence, TRACK_SEQUENCE>>("sequence"),
        OfText<&Node::frameSizeX, PARAMETER_FRAME_SIZE>("frameSizeX"),
        OfText<&Node::frameSizeY, PARAMETER_FRAME_SIZE>("frameSizeY"),
        OfText<&Node::characterSpacing, PARAMETER_CHARACTER_SPACING>("characterSpacing"),
        OfText<&Node::lineSpacing, PARAMETER_LINE_SPACING>("lineSpacing"),
        OfText<&Node::paragraphSpacing, PARAMETER_PARAGRAPH_SPACING>("paragraphSpacing"),
        ReadOnly<&Node::track>("track"),
        ReadOnly<&Node::parent>("parent"),
        ReadOnly<ReadNodes<&Node::firstChild>>("activeTracks"),
    }};

} // namespace

void StructView_Install(CSequenceInstance& instance) { InstanceView.InstallOn(instance); }
void StructView_Install(TrackEvalNode& node) { NodeView.InstallOn(node); }
