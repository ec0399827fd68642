#include "audio/listener.h"

#include "audio/audio.h"
#include "audio/mixer/al.h"
#include "core/consoles.h"
#include "core/start_value.h"
#include "data/structures/ds_maps.h"

using namespace WZOpenAL;

namespace {

struct CAudioListener {
    Vector3 position, velocity;
    Vector3 lookAt{0, 0, 1}, up{0, 1, 0}; // so +x is on the left, until a game turns it
    float gain = 1;
} Listener;

int32_t DefaultListenerMask = 1;
int32_t FalloffModel = 0;
const StartValue ListenerAtStart(Listener, DefaultListenerMask, FalloffModel);

bool Exists(int32_t listener) { return listener == 0 && AudioEnabled; }
bool IsKnownModel(int32_t model) {
    return model >= 0 && model <= AL_EXPONENT_DISTANCE_FADE - AL_DISTANCE_MODEL;
}

} // namespace

void AudioListener_Commit() {
    const auto& [position, velocity, at, up, gain] = Listener;
    alListener3f(AL_POSITION, position.x, position.y, position.z);
    Audio_LogError("Error setting listener position %d\n");
    alListener3f(AL_VELOCITY, velocity.x, velocity.y, velocity.z);
    Audio_LogError("Error setting listener velocity %d\n");
    const float orientation[] = {at.x, at.y, at.z, up.x, up.y, up.z};
    alListenerfv(AL_ORIENTATION, orientation);
    Audio_LogError("Error setting listener orientation %d\n");
}

void Audio_ListenerSetPosition(int32_t listener, double x, double y, double z) {
    if (Exists(listener)) Listener.position = AudioVector_Of(x, y, z);
}

void Audio_ListenerSetVelocity(int32_t listener, double x, double y, double z) {
    if (Exists(listener)) Listener.velocity = AudioVector_Of(x, y, z);
}

void Audio_ListenerSetOrientation(int32_t listener, double atX, double atY, double atZ, double upX,
                                  double upY, double upZ) {
    if (!Exists(listener)) return;
    Listener.lookAt = AudioVector_Of(atX, atY, atZ);
    Listener.up = AudioVector_Of(upX, upY, upZ);
}

void Audio_SetMasterGain(int32_t listener, double gain) {
    if (!Exists(listener)) return;
    Listener.gain = gain > 0 ? static_cast<float>(gain) : 0;
    alListenerf(AL_GAIN, Listener.gain);
}

float Audio_GetMasterGain(int32_t listener) { return Exists(listener) ? Listener.gain : 0; }

int32_t Audio_GetListenerInfo(int32_t listener) {
    return listener == 0 ? DsMap_CreateWithValues({{"name", "default"}, {"mask", 1}, {"index", 0}}) : -1;
}

int32_t Audio_ListenerGetData(int32_t listener) {
    if (!Exists(listener)) return -1;
    const auto& [position, velocity, at, up, gain] = Listener;
    return DsMap_CreateWithValues({{"x", position.x},
                                   {"y", position.y},
                                   {"z", position.z},
                                   {"vx", velocity.x},
                                   {"vy", velocity.y},
                                   {"vz", velocity.z},
                                   {"lookat_x", at.x},
                                   {"lookat_y", at.y},
                                   {"lookat_z", at.z},
                                   {"up_x", up.x},
                                   {"up_y", up.y},
                                   {"up_z", up.z}});
}

int32_t Audio_GetListenerMask() { return DefaultListenerMask; }
void Audio_SetListenerMask(int32_t mask) { DefaultListenerMask = mask; }

void Audio_SetFalloffModel(int32_t model) {
    FalloffModel = model;
    if (IsKnownModel(model))
        alDistanceModel(Audio_GetFalloffModelCode());
    else
        OutputConsole.Output("Attempting to set audio falloff to unknown model\n");
}

int32_t Audio_GetFalloffModelCode() {
    if (IsKnownModel(FalloffModel)) return FalloffModel == 0 ? AL_NONE : AL_DISTANCE_MODEL + FalloffModel;
    OutputConsole.Output("Audio falloff is an unknown model\n");
    return -1;
}
