// Sounds: their records, their groups, and their data, which lies in the data file only for the first group.
#include "packer/chunks/game_packer.h"

namespace packer {

namespace {

bool HasEntry(const Sound& sound) { return sound.kind != SoundKind::streamed; }

std::string FileNameOf(const Sound& sound) {
    if (!sound.fileName.empty()) return sound.fileName;
    return sound.name.text + (sound.kind == SoundKind::uncompressed ? ".wav" : ".ogg");
}

int GroupOf(const Sound& sound, const ResourceNumbers& resources) {
    return sound.group.Empty() ? 0 : resources.Find(ResourceKind::audioGroup, sound.group);
}

void WriteEntries(DataWriter& writer, const GameBuilder& game, const ResourceNumbers& resources, int group) {
    std::vector<const Sound*> members;
    for (const Sound& sound : game.sounds)
        if (HasEntry(sound) && GroupOf(sound, resources) == group) members.push_back(&sound);
    writer.Chunk("AUDO", [&] {
        writer.List(members, [&](const Sound* sound) {
            writer.UInt32(static_cast<uint32_t>(sound->data.size()));
            writer.Bytes(sound->data.data(), sound->data.size());
        });
    });
}

} // namespace

// The groups before the data: else the engine takes every sound for one of the first group.
void GamePacker::WriteSounds() {
    if (game.sounds.empty() && game.audioGroups.empty()) return;
    std::map<int, int> entriesOfGroup;
    writer.Chunk("SOND", [&] {
        writer.List(game.sounds, [&](const Sound& sound) {
            const int group = GroupOf(sound, resources);
            writer.Text(sound.name.text);
            writer.Int32(static_cast<int>(sound.kind));
            writer.Zeros(4);
            writer.Text(FileNameOf(sound));
            writer.Zeros(4);
            writer.Float(sound.gain);
            writer.Zeros(4);
            writer.Int32(group);
            writer.Int32(HasEntry(sound) ? entriesOfGroup[group]++ : -1);
        });
    });
    writer.Chunk("AGRP", [&] {
        writer.List(game.audioGroups, [&](const AudioGroup& group) { writer.Text(group.name.text); });
    });
    WriteEntries(writer, game, resources, 0);
}

std::vector<SideFile> GameBuilder::PackSideFiles() const {
    const ResourceNumbers resources(*this);
    std::vector<SideFile> files;
    for (int group = 1; group < std::ssize(audioGroups); ++group) {
        DataWriter writer;
        WriteEntries(writer, *this, resources, group);
        files.push_back({"audiogroup" + std::to_string(group) + ".dat", writer.Finish()});
    }
    for (const Sound& sound : sounds)
        if (!HasEntry(sound)) files.push_back({FileNameOf(sound), sound.data});
    return files;
}

} // namespace packer
