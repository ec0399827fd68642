// Animation curves and sequences, those that sprites carry included.
#include <algorithm>
#include <map>

#include "packer/chunks/game_packer.h"

namespace packer {

namespace {

// In the order of TrackKind.
constexpr const char* MODELS[] = {"GraphicTrack",  "AudioTrack",       "RealTrack",     "ColourTrack",
                                  "BoolTrack",     "StringTrack",      "SequenceTrack", "ClipMaskTrack",
                                  "ClipMask_Mask", "ClipMask_Subject", "GroupTrack",    "SpriteFramesTrack",
                                  "InstanceTrack", "TextTrack"};

int ParameterOf(const std::string& name) {
    const std::map<std::string, int> parameters = {{"gain", 5},
                                                   {"pitch", 6},
                                                   {"falloff", 7},
                                                   {"rotation", 8},
                                                   {"blend_add", 9},
                                                   {"blend_multiply", 10},
                                                   {"position", 14},
                                                   {"scale", 15},
                                                   {"origin", 16},
                                                   {"image_speed", 17},
                                                   {"image_index", 18},
                                                   {"frame_size", 20},
                                                   {"character_spacing", 21},
                                                   {"line_spacing", 22},
                                                   {"paragraph_spacing", 23}};
    return parameters.contains(name) ? parameters.at(name) : 0;
}

class SequenceWriter {
  public:
    SequenceWriter(DataWriter& writer, const ResourceNumbers& resources)
        : writer(writer), resources(resources) {}

    void WriteCurve(const Curve& curve) {
        writer.Int32(0);
        Each(curve.channels, [&](const CurveChannel& channel) {
            writer.TextOrNone(channel.name);
            writer.Int32(static_cast<int>(channel.shape));
            writer.Int32(channel.iterations);
            Each(channel.points, [&](const CurvePoint& point) {
                for (float value : {point.x, point.value, point.inX, point.inY, point.outX, point.outY})
                    writer.Float(value);
            });
        });
    }

    void WriteSequence(const Sequence& sequence) {
        writer.Text(sequence.name.text);
        writer.Int32(static_cast<int>(sequence.playback));
        writer.Float(sequence.speed);
        writer.Int32(sequence.speedPerGameFrame);
        writer.Float(sequence.length);
        writer.Int32(sequence.originX);
        writer.Int32(sequence.originY);
        writer.Float(sequence.volume);
        Each(sequence.messages, [&](const SequenceMessage& message) {
            BeginEventKeyframe(message.frame);
            Each(message.texts, [&](const std::string& text) { writer.Text(text); });
        });
        Each(sequence.tracks, [&](const Track& track) { WriteTrack(track); });
        Each(sequence.events, [&](const std::pair<SequenceEventKind, Name>& event) {
            writer.Int32(static_cast<int>(event.first));
            WriteFunction(event.second);
        });
        Each(sequence.moments, [&](const SequenceMoment& moment) {
            BeginEventKeyframe(moment.frame);
            writer.Int32(1);
            WriteFunction(moment.script);
        });
    }

  private:
    template<class Items, class Write> void Each(const Items& items, Write write) {
        writer.UInt32(static_cast<uint32_t>(items.size()));
        std::ranges::for_each(items, write);
    }

    void WriteFunction(const Name& script) {
        resources.Find(ResourceKind::script, script); // the engine would pass over a wrong name in silence
        writer.Text("zvl_Script_" + script.text);
    }

    void BeginKeyframe(const Key& key, size_t channels) {
        writer.Float(key.frame);
        writer.Float(key.length);
        writer.Bool(key.stretch);
        writer.Bool(false); // disabled
        writer.UInt32(static_cast<uint32_t>(channels));
    }
    void BeginEventKeyframe(float frame) {
        BeginKeyframe({.frame = frame}, 1);
        writer.Int32(0); // the channel
    }

    void WriteTrack(const Track& track) {
        enum Tag { LINK, INVISIBLE, DISABLE };
        writer.Text(std::string("ZV") + MODELS[static_cast<int>(track.kind)]);
        writer.TextOrNone(track.name);
        writer.Int32(ParameterOf(track.name));
        writer.Int32(track.traits);
        writer.Bool(track.applyOnce);
        writer.Int32(track.link.has_value() + !track.visible + !track.enabled);
        writer.UInt32(static_cast<uint32_t>(track.curves.size()));
        writer.UInt32(static_cast<uint32_t>(track.tracks.size()));
        if (track.link) writer.Int32(LINK), writer.Int32(*track.link);
        if (!track.visible) writer.Int32(INVISIBLE);
        if (!track.enabled) writer.Int32(DISABLE);
        for (const Curve& curve : track.curves) {
            writer.Text("ZVAnimCurve");
            WriteCurve(curve);
        }
        for (const Track& below : track.tracks)
            WriteTrack(below);
        if (track.kind >= TrackKind::clip && track.kind <= TrackKind::group) return;
        writer.Align();
        if (track.kind == TrackKind::real || track.kind == TrackKind::colour)
            writer.Int32(track.interpolated);
        Each(track.keys, [&](const Key& key) {
            const size_t channels =
                track.kind == TrackKind::real ? std::max<size_t>(key.values.size(), 1) : 1;
            BeginKeyframe(key, channels);
            for (size_t channel = 0; channel < channels; ++channel) {
                writer.UInt32(static_cast<uint32_t>(channel));
                WriteChannel(track.kind, key, channel < key.values.size() ? key.values[channel] : 0);
            }
        });
    }

    void WriteChannel(TrackKind kind, const Key& key, double value) {
        const auto named = [&](ResourceKind resource) {
            writer.Int32(resources.Find(resource, key.resource));
        };
        switch (kind) {
        case TrackKind::graphic:
            return named(ResourceKind::sprite);
        case TrackKind::sequence:
            return named(ResourceKind::sequence);
        case TrackKind::instance:
            return named(ResourceKind::object);
        case TrackKind::string:
            return writer.Text(key.text);
        case TrackKind::audio:
            named(ResourceKind::sound);
            writer.Int32(-1); // the emitter
            return writer.Bool(!key.loops);
        case TrackKind::text:
            writer.Text(key.text);
            writer.Bool(key.wraps);
            writer.Int32(key.alignment);
            return named(ResourceKind::font);
        case TrackKind::real:
        case TrackKind::colour:
            kind == TrackKind::real ? writer.Float(float(value)) : writer.UInt32(uint32_t(int64_t(value)));
            writer.Bool(key.curve.has_value());
            named(ResourceKind::curve);
            if (key.curve) WriteCurve(*key.curve);
            return;
        default:
            return writer.Int32(static_cast<int32_t>(value));
        }
    }

    DataWriter& writer;
    const ResourceNumbers& resources;
};

constexpr int32_t VERSION = 1;

} // namespace

void GamePacker::WriteCurves() {
    if (game.curves.empty()) return;
    writer.Chunk("ACRV", [&] {
        writer.Int32(VERSION);
        writer.List(game.curves, [&](const Curve& curve) {
            writer.Text(curve.name.text);
            SequenceWriter(writer, resources).WriteCurve(curve);
        });
    });
}

void GamePacker::WriteSequences() {
    if (game.sequences.empty()) return;
    writer.Chunk("SEQN", [&] {
        writer.Int32(VERSION);
        writer.List(game.sequences, [&](const Sequence& sequence) {
            SequenceWriter(writer, resources).WriteSequence(sequence);
        });
    });
}

// The engine takes the sprite's origin from its sequence.
void GamePacker::WriteSequenceOf(const Sprite& sprite) {
    const auto number = static_cast<size_t>(resources.Find(ResourceKind::sequence, sprite.sequence));
    if (number >= game.sequences.size())
        throw PackError(sprite.sequence.Place() + "There is no sequence " + sprite.sequence.text);
    Sequence sequence = game.sequences[number];
    sequence.originX = sprite.originX;
    sequence.originY = sprite.originY;
    writer.Int32(VERSION);
    SequenceWriter(writer, resources).WriteSequence(sequence);
}

} // namespace packer
