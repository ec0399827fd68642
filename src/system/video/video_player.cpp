#include "system/video/video_player.h"

#include <algorithm>
#include <utility>

#include "audio/audio.h"
#include "core/consoles.h"
#include "core/time/timing.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_maps.h"
#include "files/load_save.h"
#include "graphics/surfaces/surfaces.h"
#include "network/async_events.h"
#include "system/video/video_sound.h"

// --- the player --------------------------------------------------------------------------------------------

namespace {

void PostEvent(const char* type) { AsyncEvent_Post(DsMap_CreateWithValues({{"type", type}}), ASYNC_SOCIAL); }

class VideoPlayer {
  public:
    enum State { STARTING, PLAYING, PAUSED, CLOSE_REQUESTED, CLOSED, SHUT_DOWN };

    bool Open(const std::string& path, std::string& problem);
    bool IsOpen() const { return state <= PAUSED; }
    void Update();
    void Start();
    void Pause();
    void SeekTo(int64_t time);

    State state = SHUT_DOWN;
    bool loop = false;
    int64_t duration = 0, position = 0; // microseconds
    float volume = 1;
    std::unique_ptr<HostPictureTrack> pictures;
    std::unique_ptr<VideoSound> sound; // null also where there are no loudspeakers
    bool pictureIsNew = false;

  private:
    void ReadClock();
    void Play();

    int64_t lastLook = 0; // at the engine's clock, which counts where there is no sound
};

bool VideoPlayer::Open(const std::string& path, std::string& problem) {
    std::string soundProblem;
    pictures = HostPictureTrack::Open(path, problem);
    std::unique_ptr<HostSoundTrack> track = HostSoundTrack::Open(path, soundProblem);
    if (!pictures && !track) return false;
    duration = pictures ? pictures->Duration() : track->Duration();
    if (track && !AudioSwitchedOff) sound = std::make_unique<VideoSound>(std::move(track));
    if (sound && !sound->HasOutput()) sound.reset();
    position = 0;
    volume = 1;
    pictureIsNew = true;
    state = STARTING;
    return true;
}

void VideoPlayer::Start() {
    if (state == PLAYING) ReadClock();
    state = PLAYING;
    lastLook = Timing_Time();
    if (sound) {
        sound->Refill();
        sound->SetPaused(false);
    }
    PostEvent("video_start");
}

void VideoPlayer::Pause() {
    if (state == STARTING) Start();
    if (state != PLAYING) return;
    if (sound) sound->SetPaused(true);
    ReadClock();
    state = PAUSED;
}

void VideoPlayer::SeekTo(int64_t time) {
    position = time;
    if (sound) sound->SetPaused(true);
    if ((pictures && !pictures->Seek(time)) || (sound && !sound->Seek(time))) {
        DebugConsole.Output("The video is closed: it cannot be played from another place\n");
        state = CLOSE_REQUESTED;
        return;
    }
    if (pictures) pictureIsNew |= pictures->AdvanceTo(time);
    state = PAUSED; // the time that this has taken does not count
    Start();
}

// A game that has stood still, as in a dialog, does not have to decode all that it has missed.
void VideoPlayer::ReadClock() {
    constexpr int64_t LONGEST_STEP = 1'000'000;
    const int64_t now = Timing_Time();
    const int64_t step = std::min(now - std::exchange(lastLook, now), LONGEST_STEP);
    position = sound ? std::min(sound->Position(), position + LONGEST_STEP) : position + step;
}

void VideoPlayer::Play() {
    ReadClock();
    if (sound) sound->Refill();
    if (pictures) pictureIsNew |= pictures->AdvanceTo(position);
    const bool isOver = !pictures && !sound
                            ? position >= duration
                            : (!pictures || pictures->IsOver(position)) && (!sound || sound->IsOver());
    if ((sound && sound->HasFailed()) || (isOver && !loop))
        state = CLOSE_REQUESTED;
    else if (isOver)
        SeekTo(0);
}

void VideoPlayer::Update() {
    switch (state) {
    case STARTING:
        return Start();
    case PLAYING:
        return Play();
    case CLOSE_REQUESTED:
        sound.reset();
        state = CLOSED;
        return;
    case CLOSED:
        pictures.reset();
        position = 0;
        state = SHUT_DOWN;
        return PostEvent("video_end");
    case PAUSED:
    case SHUT_DOWN:
        return;
    }
}

// From the first video that has opened to the end of the game. Never destroyed: the host may be gone by then.
std::unique_ptr<VideoPlayer>& Player = *new std::unique_ptr<VideoPlayer>;

bool IsOpen() { return Player && Player->IsOpen(); }

} // namespace

void Video_Open(const char* fileName) {
    if (Player && Player->state != VideoPlayer::SHUT_DOWN)
        return DebugConsole.Output("Please close video player before attempting to play a new one\n");
    if (!Player) Player = std::make_unique<VideoPlayer>();
    const std::string path = LoadSave_FindFile(fileName);
    std::string problem = "there is no such file";
    if (!path.empty() && Player->Open(path, problem)) return;
    DebugConsole.Output("The video %s cannot be played: %s\n", fileName, problem.c_str());
    DebugConsole.Output("Video player being freed\n");
    Player.reset();
}

void Video_Update() {
    if (Player) Player->Update();
}
void Video_Close() {
    if (IsOpen()) Player->state = VideoPlayer::CLOSE_REQUESTED;
}
void Video_Pause() {
    if (IsOpen()) Player->Pause();
}
void Video_Resume() {
    if (IsOpen()) Player->Start();
}

void Video_SeekTo(double time) {
    if (!IsOpen()) return;
    constexpr double LONGEST = 1e12; // of a video that does not tell
    const double end = Player->duration > 0 ? std::min(double(Player->duration), LONGEST) : LONGEST;
    Player->SeekTo(time > 0 ? int64_t(std::min(time * 1000, end)) : 0);
}

void Video_SetLoop(bool on) {
    if (Player) Player->loop = on;
}
bool Video_IsLooping() { return Player && Player->loop; }

void Video_SetVolume(double volume) {
    if (!IsOpen()) return;
    Player->volume = volume > 0 ? float(std::min(volume, 1.0)) : 0;
    if (Player->sound) Player->sound->SetVolume(Player->volume);
}
double Video_GetVolume() { return IsOpen() ? Player->volume : 1; }

double Video_GetDuration() { return Player ? double(Player->duration) / 1000 : 0; }
double Video_GetPosition() { return Player ? double(Player->position) / 1000 : 0; }
int Video_GetStatus() { return IsOpen() ? Player->state + 1 : 0; }

// --- its pictures, for game code ---------------------------------------------------------------------------

namespace {

// Game code can reach the surface and the buffer by their numbers, and a new display takes the surface away.
class VideoCanvas {
  public:
    bool Fits(HostSize wanted) const { return wanted == size && GR_Surface_Exists(surface) && Pixels(); }
    IBuffer* Pixels() const {
        return buffer && Buffer_Get(bufferIndex) == buffer && buffer->size == Bytes() ? buffer : nullptr;
    }

    void Create(HostSize wanted) {
        Free();
        size = wanted;
        const bool hadDepth = std::exchange(NewSurfacesHaveDepth, false);
        surface = GR_Surface_Create(size.width, size.height);
        NewSurfacesHaveDepth = hadDepth;
        if (surface < 0) return;
        bufferIndex = Buffer_Create(Bytes(), buffer_fixed, 1);
        buffer = Buffer_Get(bufferIndex);
        DebugConsole.Output("Surface Created!!! %d; W: %d H: %d\n", surface, size.width, size.height);
        DebugConsole.Output("CreateBuffer!!! %d; size: %d\n", bufferIndex, Bytes());
    }

    void Free() {
        if (GR_Surface_Exists(surface)) {
            GR_Surface_Free(surface);
            DebugConsole.Output("Surface Free\n");
        }
        if (Pixels()) {
            Buffer_Free(bufferIndex);
            DebugConsole.Output("Buffer delete\n");
        }
        *this = {};
    }

    int surface = -1;

  private:
    int Bytes() const { return size.width * size.height * 4; }

    HostSize size;
    int bufferIndex = -1;
    IBuffer* buffer = nullptr;
};
VideoCanvas Canvas;

} // namespace

int Video_Draw() {
    if (!Player || Player->state == VideoPlayer::SHUT_DOWN) {
        Canvas.Free();
        return -1;
    }
    constexpr HostSize WITHOUT_PICTURES = {1280, 720};
    const HostSize size = Player->pictures ? Player->pictures->Size() : WITHOUT_PICTURES;
    if (!Canvas.Fits(size)) {
        Canvas.Create(size);
        Player->pictureIsNew = true;
    }
    IBuffer* pixels = Canvas.Pixels();
    if (!pixels) return -1;
    if (std::exchange(Player->pictureIsNew, false) && Player->pictures) Player->pictures->Paint(pixels->data);
    pixels->SetSurface(Canvas.surface, 0);
    return Canvas.surface;
}

void Video_Shutdown() {
    Player.reset();
    Canvas.Free();
}
