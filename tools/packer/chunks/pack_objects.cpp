// Objects with their events, and the other resources that run code or lead instances about.
#include <algorithm>

#include "packer/chunks/game_packer.h"
#include "packer/description/event_keys.h"

namespace packer {

void GamePacker::WritePaths() {
    writer.Chunk("PATH", [&] {
        writer.List(game.paths, [&](const Path& path) {
            writer.Text(path.name.text);
            writer.Bool(path.smooth);
            writer.Bool(path.closed);
            writer.Int32(path.precision);
            writer.UInt32(static_cast<uint32_t>(path.points.size()));
            for (const PathPoint& point : path.points)
                for (float value : {point.x, point.y, point.speed})
                    writer.Float(value);
        });
    });
}

void GamePacker::WriteTimelines() {
    writer.Chunk("TMLN", [&] {
        writer.List(game.timelines, [&](const Timeline& timeline) {
            std::vector<Moment> moments = timeline.moments;
            std::ranges::stable_sort(moments, {}, &Moment::step);
            writer.Text(timeline.name.text);
            writer.UInt32(static_cast<uint32_t>(moments.size()));
            std::vector<DataWriter::Place> events;
            for (const Moment& moment : moments) {
                writer.Int32(moment.step);
                events.push_back(writer.OffsetToLater());
            }
            for (size_t i = 0; i < moments.size(); ++i) {
                writer.Mark(events[i]);
                WriteActionList(
                    code.Find("zvl_Timeline_" + timeline.name.text + "_" + std::to_string(moments[i].step),
                              moments[i].code));
            }
        });
    });
}

void GamePacker::WriteObjects() {
    writer.Chunk("OBJT", [&] {
        writer.List(game.objects, [&](const Object& object) {
            writer.Text(object.name.text);
            writer.Int32(resources.Find(ResourceKind::sprite, object.sprite));
            writer.Bool(object.visible);
            writer.Bool(object.managed);
            writer.Bool(object.solid);
            writer.Int32(object.depth);
            writer.Bool(object.persistent);
            writer.Int32(resources.Find(ResourceKind::object, object.parent));
            writer.Int32(resources.Find(ResourceKind::sprite, object.mask));
            WritePhysics(object);
            WriteEvents(object);
        });
    });
}

void GamePacker::WritePhysics(const Object& object) {
    const ObjectPhysics physics = object.physics.value_or(ObjectPhysics());
    writer.Bool(object.physics.has_value());
    writer.Bool(physics.sensor);
    writer.Int32(physics.shape);
    writer.Float(physics.density);
    writer.Float(physics.restitution);
    writer.Int32(physics.group);
    writer.Float(physics.linearDamping);
    writer.Float(physics.angularDamping);
    writer.UInt32(static_cast<uint32_t>(physics.points.size()));
    writer.Float(physics.friction);
    writer.Bool(physics.awake);
    writer.Bool(physics.kinematic);
    for (const auto& [x, y] : physics.points) {
        writer.Float(x);
        writer.Float(y);
    }
}

// A table of the event types, each with the list of its events.
void GamePacker::WriteEvents(const Object& object) {
    struct NumberedEvent {
        int number;
        int codeEntry;
    };
    std::vector<std::vector<NumberedEvent>> types(EVENT_TYPE_COUNT);
    for (const Event& event : object.events) {
        EventKey key = ParseEvent(event.on);
        if (!key.other.Empty()) key.number = resources.Find(ResourceKind::object, key.other);
        std::vector<NumberedEvent>& events = types[key.type];
        if (std::ranges::find(events, key.number, &NumberedEvent::number) != events.end())
            throw PackError(event.on.Place() + object.name.text + " has the event '" + event.on.text +
                            "' twice");
        const Listing listing = event.code.Empty() ? Listing("", event.on.file, event.on.line) : event.code;
        events.push_back({key.number, code.Find("zvl_Object_" + object.name.text + "_" + key.name, listing)});
    }
    writer.List(types, [&](const std::vector<NumberedEvent>& events) {
        writer.List(events, [&](const NumberedEvent& event) {
            writer.Int32(event.number);
            WriteActionList(event.codeEntry);
        });
    });
}

// The engine runs the first action of a list. Of the action itself it reads the code entry only.
void GamePacker::WriteActionList(int codeEntry) {
    constexpr int CODE_ENTRY_AT = 32, ACTION_SIZE = 56;
    writer.List(std::array{codeEntry}, [&](int entry) {
        writer.Zeros(CODE_ENTRY_AT);
        writer.Int32(entry);
        writer.Zeros(ACTION_SIZE - CODE_ENTRY_AT - 4);
    });
}

void GamePacker::WriteScripts() {
    constexpr uint32_t CONSTRUCTOR = 0x80000000;
    writer.Chunk("SCPT", [&] {
        writer.List(game.scripts, [&](const Script& script) {
            const std::string name = "zvl_Script_" + script.name.text;
            writer.Text(name);
            writer.UInt32(code.Find(name, script.code) | (script.constructor ? CONSTRUCTOR : 0));
        });
    });
    WriteCodeList("GLOB", "zvl_GlobalScript_", game.globalCode);
    WriteCodeList("ZVEN", "zvl_GameEnd_", game.gameEndCode);
}

void GamePacker::WriteCodeList(std::string_view chunk, const char* prefix,
                               const std::vector<Script>& scripts) {
    if (scripts.empty()) return;
    writer.Chunk(chunk, [&] {
        writer.UInt32(static_cast<uint32_t>(scripts.size()));
        for (const Script& script : scripts)
            writer.Int32(code.Find(prefix + script.name.text, script.code));
    });
}

} // namespace packer
