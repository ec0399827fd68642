#include "debug/audio_overlay.h"

#include <algorithm>
#include <cstring>

#include "audio/mixer/al_context.h"
#include "audio/streams/ogg_audio.h"
#include "audio/voices.h"
#include "debug/debug_text.h"
#include "debug/overlay.h"

using namespace WZOpenAL;

void Audio_SetDebug(int32_t on) { DebugOverlayFlags = on > 0 ? OVERLAY_AUDIO : 0u; }

void Audio_SyncGroupDebug(int32_t group) {
    DebugOverlayFlags = group != -1 ? OVERLAY_SYNC_GROUP : 0u;
    OggAudio.debugGroup = group;
}

namespace {

constexpr uint32_t WHITE = 0xFFFFFFFF, BLACK = 0xFF000000, RED = 0xFF0000FF, GREEN = 0xFF00FF00;
constexpr uint32_t BLUE = 0xFFFF0000, YELLOW = 0xFF00FFFF, MAGENTA = 0xFFFF00FF;
constexpr int LEFT = 10, TOP = 100, BAR_WIDTH = 100, BAR_DISTANCE = 105;

int RowY(int row) { return TOP + static_cast<int>(static_cast<float>(row) * DebugText_LineHeight); }
void DrawBar(int x, int y, int width, uint32_t colour) {
    DebugDraw_Rect(x, y, width, static_cast<int>(DebugText_LineHeight), colour);
}

void DrawPlayPosition(const ALSource& source, int x, int y, uint32_t colour) {
    const uint64_t length = std::max(source.current->length, 1u);
    DrawBar(x + static_cast<int>(std::min(source.position >> FRACTION_BITS, length) * BAR_WIDTH / length), y,
            1, colour);
}

} // namespace

// --- sources ---

namespace {

constexpr uint32_t FAINT_OUTLINE = 0x0FF00000;

int WidthOf(const char* text) { return DebugText_Width(text, static_cast<int32_t>(std::strlen(text))); }

void DrawQueue(const ALSource& source, int x, int y, uint32_t colour) {
    for (const ALBuffer* buffer : source.queue) {
        DrawBar(x, y, BAR_WIDTH, colour);
        DebugText_PrintfOutlined(x + 40, y, 0, BLUE, "%d", buffer->name);
        if (buffer == source.current) DrawPlayPosition(source, x, y, BLUE);
        x += BAR_DISTANCE;
    }
}

void DrawSource(const ALSource& source, int y) {
    const int narrow = WidthOf("MMM"), middle = WidthOf("MMMMM"), wide = WidthOf("MMMMMMMM");
    const uint32_t colour = source.state == AL_PLAYING ? WHITE : source.state == AL_PAUSED ? YELLOW : RED;
    const bool inUse = std::ranges::any_of(
        AudioVoices, [&](const CAudioVoice& voice) { return voice.active && voice.source == source.name; });
    const ALBuffer* buffer = inUse ? source.current : nullptr;
    int x = LEFT;
    const auto column = [&](int width, const char* format, auto value) {
        DebugText_PrintfOutlined(x, y, FAINT_OUTLINE, colour, format, value);
        x += width;
    };
    column(narrow, "%d", source.name);
    column(narrow, "%d", buffer ? static_cast<int>(buffer->name) : -1);
    column(narrow, "%d", source.processed);
    column(narrow, "%d", static_cast<int>(source.queue.size()));
    column(middle, "%d", static_cast<int>(std::min<double>(source.gain * 65536.0, INT32_MAX)));
    column(2 * wide, "%-10s", buffer ? buffer->label.c_str() : "none");
    column(wide, "%08x", static_cast<uint32_t>(source.position >> FRACTION_BITS));
    DrawQueue(source, x, y, colour);
}

} // namespace

void Audio_DrawDebug() {
    const LockedContext context;
    if (!context) return;
    int row = 0;
    DebugText_PrintfOutlined(LEFT, RowY(row++), FAINT_OUTLINE, WHITE, "Audio Debug!");
    DebugText_PrintfOutlined(LEFT, RowY(row++), FAINT_OUTLINE, WHITE, "Active Sources");
    for (const ALSource* source : context->sources)
        if (source->state != AL_INITIAL) DrawSource(*source, RowY(row++));
}

// --- a sync group ---

namespace {

void DrawSyncBuffers(ALname name, int row) {
    const LockedContext context;
    const ALSource& source = *context.Source(name);
    const auto count = static_cast<int>(source.queue.size());
    for (int place = 0; place < count; ++place)
        DrawBar(LEFT + place * BAR_DISTANCE, RowY(row), BAR_WIDTH, WHITE);
    if (count > 0 && source.current) DrawPlayPosition(source, LEFT, RowY(row), RED);
    DebugText_PrintfOutlined(LEFT, RowY(row + 1), BLACK, WHITE, "%d buffers queued", count);
}

uint32_t MemberColour(int32_t state, float gain) {
    if (state == AL_PLAYING) return gain > 0.01f ? GREEN : RED;
    return state == AL_INITIAL ? YELLOW : state == AL_PAUSED ? BLUE : MAGENTA;
}

void DrawMember(const OggSyncGroup::Member& member, int number, int32_t state, long long played, int y) {
    CSound* sound = Audio_GetSound(member.soundId);
    if (sound && sound->sampleRate < 1) COggAudio::ReadStreamInfo(*sound);
    const long long length = member.length;
    DebugText_PrintfOutlined(LEFT, y, BLACK, MemberColour(state, member.gain),
                             "Channel %d : %s : %lld bytes %d channels %d hz synclen %lld (%lld)", number,
                             sound ? sound->fileName.c_str() : "NULL", length == INT64_MAX ? 0 : length,
                             sound ? sound->channels : 1, sound ? sound->sampleRate : 44100, length,
                             length > 0 ? played % length : 0);
}

} // namespace

void Audio_SyncGroupDebugDraw() {
    if (OggAudio.debugGroup == -1) return;
    OggSyncGroup* group = OggAudio.FindSyncGroup(OggAudio.debugGroup);
    if (!group) {
        DebugText_PrintfOutlined(LEFT, TOP, BLACK, WHITE, "Audio Sync Count %d", OggAudio.SyncGroupSlots());
        return;
    }
    const OggSyncGroup::Status status = group->GetStatus();
    const std::vector<OggSyncGroup::Member> members = group->Members();
    const auto count = static_cast<int>(members.size());
    DebugText_PrintfOutlined(LEFT, TOP, BLACK, WHITE, "Audio Sync Count %d Debug %d, %d channels, %d fails",
                             OggAudio.SyncGroupSlots(), OggAudio.debugGroup, count, status.underruns);
    DrawSyncBuffers(group->Source(), 1);
    const int32_t state = alGetSourcei(group->Source(), AL_SOURCE_STATE);
    for (int number = 0; number < count; ++number)
        DrawMember(members[number], number, state, status.framesPlayed, RowY(3 + number));
}
