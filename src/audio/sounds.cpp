#include "audio/sounds.h"

#include "audio/audio.h"
#include "audio/audio_groups.h"
#include "audio/mixer/devices.h"
#include "audio/streams/ogg_audio.h"
#include "audio/voices.h"
#include "core/byte_reader.h"
#include "core/consoles.h"
#include "files/load_save.h"
#include "files/sandbox.h"

using namespace WZOpenAL;

SoundTables& Sounds = *new SoundTables;

// --- one sound ---

void CSound::InitFromChunk(ByteReader record, const ByteReader& file) {
    enum { STREAMED = 100, UNCOMPRESSED, COMPRESSED, DECODED_ON_LOAD };
    const auto readText = [&] {
        const uint32_t offset = record.ReadUInt32();
        return offset ? file.TextAt(offset) : "";
    };
    name = readText();
    const int32_t kind = record.ReadInt32();
    record.Skip(4);
    fileName = readText();
    record.Skip(4);
    gain.Set(record.ReadFloat());
    record.Skip(4);
    group = record.ReadInt32();
    entryIndex = record.ReadInt32();

    streamed = kind > 0 && kind <= STREAMED; // older files have small numbers
    compressed = streamed || kind == COMPRESSED;
    decodeOnLoad = kind == DECODED_ON_LOAD;
    length = -1;
}

void CSound::Prepare() {
    if (audioData.empty() || IsStreamed()) return;
    if (decodeOnLoad) {
        alBuffer = DecompressOgg(Ogg());
        alSetBufferOwnsData(alBuffer);
        return;
    }
    alBuffer = alCreateBufferFromWAV(audioData.data(), audioData.size());
    if (alBuffer) return;
    alGetError();
    OutputConsole.Output("The sound %s stays silent: it is no WAV of 8 or 16 bits, or it is damaged\n",
                         name.c_str());
}

void CSound::Unload() {
    const ALname buffer = alBuffer.exchange(0);
    alDeleteBuffers(1, &buffer); // first: the mixer plays the data where it lies
    audioData = {};
    groupFile.reset();
}

bool CSound::FindFile() {
    if (streamed && resolvedPath.empty() && LoadSave_FileExists(fileName.c_str()))
        resolvedPath = LoadSave_ResolveReadPath(fileName.c_str());
    return !streamed || !resolvedPath.empty();
}

OggSource CSound::Ogg() const { return {fileName, streamed ? resolvedPath : "", audioData, groupFile}; }

// --- the data file ---

namespace {

std::unique_ptr<CSound> ReadSound(uint32_t offset, const ByteReader& file) {
    if (!offset) return nullptr;
    try {
        auto sound = std::make_unique<CSound>();
        sound->InitFromChunk(file.At(offset), file);
        return sound;
    } catch (const DamagedData& damage) {
        OutputConsole.Output("A sound is left out: %s\n", damage.what());
        return nullptr;
    }
}

std::span<const uint8_t> ReadEntry(ByteReader chunk, const ByteReader& file, int32_t index) {
    if (index < 0 || index >= chunk.ReadCount(4)) chunk.Fail("there is no entry " + std::to_string(index));
    chunk.Skip(size_t{4} * index);
    const uint32_t offset = chunk.ReadUInt32();
    if (!offset) return {};
    ByteReader entry = file.At(offset);
    const uint32_t length = entry.ReadUInt32();
    return {entry.ReadBytes(length), length};
}

} // namespace

bool Audio_Load(ByteReader chunk, const ByteReader& file) {
    StartupConsole.Output("Audio_Load()\n");
    Sounds.assets.clear();
    try {
        const int32_t count = chunk.ReadCount(4);
        if (count > IDS_OF_A_KIND) chunk.Fail("there are more sounds than ids");
        for (int32_t index = 0; index < count; ++index)
            Sounds.assets.push_back(ReadSound(chunk.ReadUInt32(), file));
    } catch (const DamagedData& damage) {
        OutputConsole.Output("The sounds are left out: %s\n", damage.what());
    }
    return true;
}

void Audio_WAVs(ByteReader chunk, const ByteReader& file, int32_t group,
                std::shared_ptr<const void> groupFile) {
    StartupConsole.Output("Audio_WAVs()\n");
    for (const auto& sound : Sounds.assets) {
        if (!sound) continue;
        if (!AudioGroups_Exist()) sound->group = 0;
        if (sound->group != group || sound->streamed) continue;
        try {
            sound->audioData = ReadEntry(chunk, file, sound->entryIndex);
            sound->groupFile = groupFile;
        } catch (const DamagedData& damage) {
            OutputConsole.Output("The sound %s stays silent: %s\n", sound->name.c_str(), damage.what());
        }
    }
}

void Audio_FreeSounds() {
    AudioGroups_Free(); // first: their threads write to the sounds
    Sounds = {};
}

// --- by id ---

namespace {

constexpr char NO_NAME[] = "<undefined>";

// Null for ids of assets and voices.
HandleTable<CSound>* TableOf(int32_t id) {
    if (Audio_IsStreamId(id)) return &Sounds.streams;
    if (Audio_IsQueueId(id)) return &Sounds.queues;
    return id >= FIRST_BUFFER_SOUND_ID && id < FIRST_QUEUE_ID ? &Sounds.bufferSounds : nullptr;
}

CSound* GetAsset(int32_t id) {
    return id >= 0 && id < std::ssize(Sounds.assets) ? Sounds.assets[id].get() : nullptr;
}

int32_t SoundIdOf(int32_t id) {
    if (!Audio_IsVoiceId(id)) return id;
    const CAudioVoice* voice = Audio_FindVoiceById(id);
    return voice ? voice->soundId : -1;
}

} // namespace

int32_t Audio_AddSound(int32_t firstIdOfKind, std::unique_ptr<CSound> sound) {
    if (AudioEnabled) SoundHardware::StartOutput();
    HandleTable<CSound>& table = *TableOf(firstIdOfKind);
    const int slot = table.Add(std::move(sound));
    if (slot < IDS_OF_A_KIND) return firstIdOfKind + slot;
    table.Take(slot);
    OutputConsole.Output("No more sounds of this kind can be made: all %d ids are in use\n", IDS_OF_A_KIND);
    return -1;
}

CSound* Audio_GetSound(int32_t id) {
    const HandleTable<CSound>* table = TableOf(id);
    CSound* sound = table ? table->Get(id % IDS_OF_A_KIND) : GetAsset(id);
    return sound && !sound->destroyed ? sound : nullptr;
}

CSound* Audio_GetSoundToPlay(int32_t id) {
    CSound* sound = Audio_GetSound(id);
    if (!sound) OutputConsole.Output("Error: no sound exists for soundid %d\n", id);
    return sound;
}

bool Audio_CheckGroupLoaded(int32_t id) {
    const int32_t group = Audio_GetSound(id)->group;
    if (AudioGroups_IsLoaded(group)) return true;
    OutputConsole.Output("%s: Audio Group %d is not loaded\n", Audio_GetSoundName(id), group);
    return false;
}

bool Audio_Exists(int32_t id) {
    if (AudioSwitchedOff) return false;
    if (Audio_IsVoiceId(id)) return Audio_IsPlaying(id);
    return id >= FIRST_QUEUE_ID ? TableOf(id)->Get(id % IDS_OF_A_KIND) : GetAsset(id);
}

int32_t Audio_Find(const char* name) {
    auto index = static_cast<int32_t>(Sounds.assets.size()) - 1;
    while (index >= 0 && !(Sounds.assets[index] && Sounds.assets[index]->name == name))
        --index;
    return index;
}

const char* Audio_GetName(int32_t asset) { return GetAsset(asset) ? GetAsset(asset)->name.c_str() : NO_NAME; }
const char* Audio_GetSoundName(int32_t id) { return AudioEnabled ? Audio_GetName(SoundIdOf(id)) : NO_NAME; }

int32_t Audio_GetType(int32_t id) {
    const CSound* sound = AudioSwitchedOff ? nullptr : Audio_GetSound(id);
    return sound ? sound->streamed : -1;
}

float Audio_GetSoundLength(int32_t id) {
    CSound* sound = AudioEnabled ? Audio_GetSound(SoundIdOf(id)) : nullptr;
    if (!sound) return -1;
    if (sound->length > 0) return sound->length;
    if (sound->IsStreamed()) {
        COggAudio::ReadStreamInfo(*sound);
    } else if (const ALname buffer = sound->alBuffer) {
        const int32_t frameBytes = alGetBufferi(buffer, AL_CHANNELS) * alGetBufferi(buffer, AL_BITS) / 8;
        sound->length = static_cast<float>(alGetBufferi(buffer, AL_SIZE) / frameBytes) /
                        static_cast<float>(alGetBufferi(buffer, AL_FREQUENCY));
    }
    return sound->length;
}

void Audio_AdvanceSoundFades() {
    const int64_t now = CurrentAudioTime;
    for (const auto& sound : Sounds.assets)
        if (sound) sound->gain.Advance(now);
    for (const HandleTable<CSound>* table : {&Sounds.bufferSounds, &Sounds.queues, &Sounds.streams})
        for (int slot = 0; slot < table->SlotCount(); ++slot)
            if (CSound* sound = table->Get(slot)) sound->gain.Advance(now);
}
