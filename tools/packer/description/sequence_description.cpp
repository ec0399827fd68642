#include "packer/description/sequence_description.h"

#include <algorithm>
#include <utility>

#include "packer/data_writer.h"

namespace packer {

namespace {

using Line = DescriptionLine;

void ReadName(Line& line, Key& key) {
    if (!key.resource.Empty()) line.Fail("'key' takes one name, not '" + line.Word() + "' as well");
    key.resource = line.Named();
}

void ReadValue(Line& line, TrackKind kind, Key& key) {
    if (kind == TrackKind::colour)
        key.values.push_back(line.Colour());
    else if (kind == TrackKind::real || kind == TrackKind::truth || kind == TrackKind::spriteFrames)
        key.values.push_back(line.Float());
    else
        ReadName(line, key);
}

Key ReadKey(Line& line, TrackKind kind) {
    const bool isText = kind == TrackKind::text || kind == TrackKind::string;
    bool hasText = false;
    Key key{.frame = line.Float(), .length = line.Float()};
    while (!line.AtEnd()) {
        if (line.Take("stretch"))
            key.stretch = true;
        else if (line.Take("once"))
            key.loops = false;
        else if (line.Take("wrap"))
            key.wraps = true;
        else if (line.Take("align"))
            key.alignment = line.Int(), key.alignment |= line.Int() << 8;
        else if (line.Take("curve") || line.Take("font"))
            ReadName(line, key);
        else if (!isText)
            ReadValue(line, kind, key);
        else if (std::exchange(hasText, true))
            line.Fail("'key' takes one text, in double quotes if it has blanks, not '" + line.Word() +
                      "' as well");
        else
            key.text = line.Word();
    }
    return key;
}

TrackKind ReadKind(Line& line) {
    using enum TrackKind;
    return line.OneOf<TrackKind>({{"graphic", graphic},
                                  {"audio", audio},
                                  {"real", real},
                                  {"colour", colour},
                                  {"bool", truth},
                                  {"string", string},
                                  {"sequence", sequence},
                                  {"clip", clip},
                                  {"mask", mask},
                                  {"subject", subject},
                                  {"group", group},
                                  {"frames", spriteFrames},
                                  {"instance", instance},
                                  {"text", text}});
}

SequenceEventKind ReadEvent(Line& line) {
    using enum SequenceEventKind;
    return line.OneOf<SequenceEventKind>({{"Create", create},
                                          {"Destroy", destroy},
                                          {"CleanUp", cleanUp},
                                          {"Step", step},
                                          {"BeginStep", beginStep},
                                          {"EndStep", endStep},
                                          {"System", system}});
}

} // namespace

DescriptionKeys CurveKeys(Curve& curve) {
    return {
        {"channel",
         [&](Line& line) {
             using enum CurveShape;
             CurveChannel& channel = curve.channels.emplace_back();
             channel.name = line.Word();
             channel.shape =
                 line.OneOf<CurveShape>({{"linear", linear}, {"smooth", smooth}, {"bezier", bezier}});
             if (!line.AtEnd()) channel.iterations = line.Int();
         }},
        {"point",
         [&](Line& line) {
             if (curve.channels.empty()) line.Fail("The points of a curve come after their 'channel'");
             CurvePoint point{line.Float(), line.Float()};
             if (!line.AtEnd())
                 for (float* handle : {&point.inX, &point.inY, &point.outX, &point.outY})
                     *handle = line.Float();
             curve.channels.back().points.push_back(point);
         }},
    };
}

DescriptionKeys SequenceKeys(Sequence& sequence) {
    return {
        {"length", [&](Line& line) { sequence.length = line.Float(); }},
        {"volume", [&](Line& line) { sequence.volume = line.Float(); }},
        {"origin", [&](Line& line) { sequence.originX = line.Int(), sequence.originY = line.Int(); }},
        {"speed",
         [&](Line& line) {
             sequence.speed = line.Float();
             sequence.speedPerGameFrame = line.Take("per-frame");
         }},
        {"playback",
         [&](Line& line) {
             sequence.playback = line.OneOf<Playback>(
                 {{"once", Playback::once}, {"loop", Playback::loop}, {"bounce", Playback::bounce}});
         }},
        {"message",
         [&](Line& line) {
             sequence.messages.push_back({line.Float()});
             while (!line.AtEnd())
                 sequence.messages.back().texts.push_back(line.Word());
         }},
        {"moment",
         [&](Line& line) {
             sequence.moments.push_back({line.Float(), line.Named()});
         }},
        {"on",
         [&](Line& line) {
             sequence.events.push_back({ReadEvent(line), line.Named()});
         }},
    };
}

DescriptionKeys BeginTrack(std::vector<Sequence>& sequences, const Name& path) {
    if (sequences.empty())
        throw PackError(path.Place() + "A track belongs to the sequence above it, but there is none");
    std::vector<Track>* list = &sequences.back().tracks;
    std::string name = path.text;
    for (size_t slash; (slash = name.find('/')) != std::string::npos; name.erase(0, slash + 1)) {
        const auto above = std::find_if(list->rbegin(), list->rend(), [&](const Track& track) {
            return track.name == name.substr(0, slash);
        });
        if (above == list->rend())
            throw PackError(path.Place() + "There is no track " + name.substr(0, slash));
        list = &above->tracks;
    }
    list->push_back({.name = name});
    Track& track = list->back();
    return {
        {"kind", [&](Line& line) { track.kind = ReadKind(line); }},
        {"key", [&](Line& line) { track.keys.push_back(ReadKey(line, track.kind)); }},
        {"interpolated", [&](Line& line) { track.interpolated = line.Bool(); }},
        {"apply-once", [&](Line& line) { track.applyOnce = line.Bool(); }},
        {"visible", [&](Line& line) { track.visible = line.Bool(); }},
        {"enabled", [&](Line& line) { track.enabled = line.Bool(); }},
    };
}

SequenceElement ReadSequenceElement(Line& line, const std::vector<Sequence>& sequences) {
    const std::string name = line.Word();
    const auto found =
        std::ranges::find(sequences, name, [](const Sequence& known) { return known.name.text; });
    if (found == sequences.end()) line.Fail("There is no sequence named '" + name + "' above");
    SequenceElement element{static_cast<int>(found - sequences.begin()), line.Int(), line.Int()};
    if (line.Take("name")) element.name = line.Word();
    if (line.Take("scale")) element.scaleX = line.Float(), element.scaleY = line.Float();
    if (line.Take("angle")) element.angle = line.Float();
    if (line.Take("colour")) element.colour = line.Colour();
    if (line.Take("head")) element.head = line.Float();
    if (line.Take("speed")) element.speed = line.Float();
    return element;
}

} // namespace packer
