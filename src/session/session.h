// The face of the rollback library, which lets a deterministic game run on several machines. Every frame the
// game submits its own player's input and reads everybody's, known or predicted; when a prediction turns out
// wrong, the library has the game load a saved state and play the frames since then again. It knows the game
// only as a SessionListener, which it calls from inside these functions, all on one thread.
//
// A frame: Service, SubmitInput and, when that was taken, ReadInputs, the game's step, FrameDone.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "host/net/sockets.h"

enum class RollbackResult {
    Ok = 0,
    NoSession = 1,
    PlayerOutOfRange = 3,
    PredictionBarrier = 4, // too far ahead of the others: the input was not taken
    Unsupported = 5,
    NotSynchronized = 6, // the session is not running yet
    InRollback = 7,
    AlreadyDisconnected = 9,
    TooManySpectators = 10,
    SpectatorTooLate = 11,
};

// --- players ---

enum class RollbackPlayerKind { Local = 0, Remote = 1, Spectator = 2 };

struct RollbackPlayer {
    RollbackPlayerKind kind = RollbackPlayerKind::Local;
    int number = 1;      // from 1; the player's handle is one less
    HostAddress address; // of remote players and spectators
};
constexpr int FIRST_SPECTATOR_HANDLE = 1000;

// --- what the game does for the library ---

struct SessionEvent {
    enum Code {
        PeerConnected = 1000,
        PeerSynchronizing = 1001, // a of b round trips are done
        PeerSynchronized = 1002,
        SessionRunning = 1003,
        PeerDisconnected = 1004,
        TimeSyncAdvice = 1005,  // `player` holds the number of frames that the game should wait
        PeerInterrupted = 1006, // is dropped in a milliseconds
        PeerResumed = 1007,
    } code;
    int player = 0;
    int a = 0, b = 0;
};

using StateBlock = std::span<const uint8_t>;

// The library goes on whatever these answer, but for AdvanceFrame.
class SessionListener {
  public:
    // Two new blocks, which come back through FreeState once each. Only the first one is compared, and the
    // other may be empty.
    virtual bool SaveState(StateBlock& state, StateBlock& extra) = 0;
    virtual bool LoadState(StateBlock state, StateBlock extra) = 0;
    virtual bool LogState(const char* name, StateBlock state) = 0;
    virtual bool CompareStates(StateBlock first, StateBlock second) = 0;
    virtual void FreeState(StateBlock block) = 0;
    // One frame again, from ReadInputs to FrameDone. False when the game has ended instead.
    virtual bool AdvanceFrame() = 0;
    virtual bool HandleEvent(const SessionEvent& event) = 0;
    virtual ~SessionListener() = default;
};

// --- figures ---

// An advantage is by how many frames the other side is ahead.
struct PeerTiming {
    int localAdvantage = 0, remoteAdvantage = 0;
    int roundTripTime = 0; // milliseconds
};

struct PeerStats {
    int pendingInputs = 0; // not acknowledged yet
    int kilobytesPerSecondSent = 0;
    PeerTiming timing;
};

struct SessionStats {
    int kilobitsPerSecondSent = 0, kilobitsPerSecondReceived = 0;
    int datagramsPerSecondSent = 0, datagramsPerSecondReceived = 0;
    int framesPerSecond = 0;
    int resimulatedFrames = 0; // in all
    int inputDelay = 0;        // of the local player
    int sleepFrames = 0;       // advised in all
    std::vector<PeerTiming> peers;
};

// --- the kinds of sessions ---

class Backend {
  public:
    virtual ~Backend() = default;

    virtual RollbackResult Poll() { return RollbackResult::Ok; }
    virtual RollbackResult RegisterPlayer(const RollbackPlayer& player, int& handle) = 0;
    virtual RollbackResult SubmitInput(int handle, std::span<const uint8_t> bytes) = 0;
    // Every player's bytes, one after the other. A disconnected one has zeros, and its bit in the flags.
    virtual RollbackResult ReadInputs(std::span<uint8_t> values, int& disconnectFlags) = 0;
    virtual RollbackResult FrameDone() { return RollbackResult::Ok; }
    virtual RollbackResult DropPlayer(int handle) { return RollbackResult::Ok; }
    virtual RollbackResult PeerStats(::PeerStats& stats, int handle) { return RollbackResult::Ok; }
    virtual RollbackResult SetInputDelay(int handle, int frames) { return RollbackResult::Unsupported; }
    virtual RollbackResult SetPeerTimeout(int milliseconds) { return RollbackResult::Unsupported; }
    virtual RollbackResult SetInterruptNotice(int milliseconds) { return RollbackResult::Unsupported; }
    virtual RollbackResult SetRandomInputs(bool on) { return RollbackResult::Unsupported; }
    virtual void SampleStats(SessionStats& stats) {}
};

// --- the session. Without a backend everything but opening answers NoSession ---

struct RollbackSession {
    std::unique_ptr<Backend> backend;
    SessionStats stats;
};

void RollbackSession_Reset(RollbackSession& session);
// One player needs no network. More than four, or inputs of more than thirty bytes, are Unsupported.
RollbackResult RollbackSession_Open(RollbackSession& session, SessionListener& listener, const char* gameName,
                                    int playerCount, int inputSize, uint16_t localPort);
// All players on this machine, and every frame played twice.
RollbackResult RollbackSession_OpenSyncTest(RollbackSession& session, SessionListener& listener,
                                            const char* gameName, int playerCount, int inputSize);
RollbackResult RollbackSession_Close(RollbackSession& session);

RollbackResult RollbackSession_RegisterPlayer(RollbackSession& session, const RollbackPlayer& player,
                                              int& handle);
RollbackResult RollbackSession_Service(RollbackSession& session); // the network, the events and the figures
RollbackResult RollbackSession_SubmitInput(RollbackSession& session, int handle,
                                           std::span<const uint8_t> bytes);
RollbackResult RollbackSession_ReadInputs(RollbackSession& session, std::span<uint8_t> values,
                                          int& disconnectFlags);
RollbackResult RollbackSession_FrameDone(RollbackSession& session);
RollbackResult RollbackSession_SetInputDelay(RollbackSession& session, int handle, int frames);
RollbackResult RollbackSession_SetRandomInputs(RollbackSession& session, bool on);
