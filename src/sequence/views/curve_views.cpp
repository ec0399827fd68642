// Animation curves, their channels and their points as game code sees them.
#include "sequence/views/properties.h"
#include "sequence/views/views.h"

namespace {

RValue ReadChannels(CAnimCurve& curve, int index) { return View_ReadList(curve.channels, index, BAD_ENTRY); }

void WriteChannels(CAnimCurve& curve, const RValue& value, int index) {
    auto channels =
        View_TakeObjects<CAnimCurveChannel>(curve, value, index, "channels", "an animation curve channel");
    if (channels) curve.channels = std::move(*channels);
}

template<auto Field> void WriteShape(CAnimCurveChannel& channel, const RValue& value) {
    channel.*Field = RValue_ToInt32(value);
    channel.DropSamples();
}

RValue ReadPoints(CAnimCurveChannel& channel, int index) {
    return View_ReadList(channel.points, index, BAD_ENTRY);
}

void WritePoints(CAnimCurveChannel& channel, const RValue& value, int index) {
    auto points = View_TakeObjects<CCurvePoint>(channel, value, index, "points", "a point");
    if (!points) return;
    channel.points = std::move(*points);
    channel.DropSamples();
}

using Channel = CAnimCurveChannel;

StructView CurveView{
    "AnimationCurve",
    "AnimationCurvePrototype",
    {Property<&CAnimCurve::name>("name"), Property<ReadChannels, WriteChannels>("channels")}};
StructView ChannelView{"AnimationCurveChannel",
                       "AnimationCurveChannelPrototype",
                       {
                           Property<&Channel::name>("name"),
                           Property<&Channel::type, WriteShape<&Channel::type>>("type"),
                           Property<&Channel::iterations, WriteShape<&Channel::iterations>>("iterations"),
                           Property<ReadPoints, WritePoints>("points"),
                       }};
StructView PointView{"CurvePoint",
                     "CurvePointPrototype",
                     {Property<&CCurvePoint::posx>("posx"), Property<&CCurvePoint::value>("value")}};

} // namespace

void StructView_Install(CAnimCurve& curve) { CurveView.InstallOn(curve); }
void StructView_Install(CAnimCurveChannel& channel) { ChannelView.InstallOn(channel); }
void StructView_Install(CCurvePoint& point) { PointView.InstallOn(point); }
