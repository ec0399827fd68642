#include "debug/profiler.h"

#include <algorithm>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/consoles.h"
#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "core/time/timing.h"
#include "debug/link/reply.h"
#include "debug/upcalls.h"
#include "files/disk_paths.h"
#include "files/game_folders.h"
#include "files/sandbox.h"
#include "host/os/files.h"
#include "script/builtin_functions.h"
#include "script/code.h"

bool ProfilerEnabled = false;

namespace {

constexpr int ROOT = 0, NONE = -1;

struct ProfilerNode {
    int kind = 0, id = 0;
    uint64_t calls = 0;
    int64_t totalTime = 0;
    int64_t frameTime = 0;
    int32_t firstChild = NONE, nextSibling = NONE;

    int32_t Number() const { return id + kind * 100000; } // as the debugger knows it
};

struct ProfilerSample {
    int32_t node;
    int64_t start;
};

// Since the start, or since the debugger last asked.
struct Measurements {
    std::vector<ProfilerNode> nodes = {{}};
    std::vector<ProfilerSample> open;
    int32_t frames = 0;
    int64_t frameTime = 0, stepTime = 0;
    int64_t elapsed = 0;               // from the start of each frame to that of the next
    std::vector<int32_t> frameSamples; // the tree of each frame, for the debugger of older games
};

struct ProfilerState {
    bool initialised = false, enabled = false, paused = false;
    bool inFrame = false;
    bool keepsFrameSamples = false;
    std::string dumpFile;
    int64_t dumpInterval = 0;
    int64_t lastDump = NONE;

    int64_t overhead = 0, lastOverhead = 0;
    int64_t frameStart = NONE;
    int64_t stepStart = 0, lastStepTime = 0;
    Measurements measured;
} State;

// A clock that stands still while the profiler works.
int64_t GameTime() { return Timing_Time() - State.overhead; }

int32_t FindOrAddNode(int kind, int id) {
    std::vector<ProfilerNode>& nodes = State.measured.nodes;
    const std::vector<ProfilerSample>& open = State.measured.open;
    int32_t* link = &nodes[open.empty() ? ROOT : open.back().node].firstChild;
    for (; *link != NONE; link = &nodes[*link].nextSibling)
        if (nodes[*link].id == id && nodes[*link].kind == kind) return *link;
    const int32_t added = *link = static_cast<int32_t>(nodes.size());
    nodes.push_back({kind, id});
    return added;
}

} // namespace

// --- measuring ---------------------------------------------------------------------------------------------

void Profiler_Push(int kind, int id) {
    const int64_t start = GameTime();
    State.measured.open.push_back({FindOrAddNode(kind, id), start});
    State.overhead += GameTime() - start;
}

void Profiler_Pop() {
    std::vector<ProfilerSample>& open = State.measured.open;
    if (open.empty()) return;
    const int64_t time = GameTime() - open.back().start;
    ProfilerNode& node = State.measured.nodes[open.back().node];
    open.pop_back();
    ++node.calls;
    node.totalTime += time;
    node.frameTime += time;
}

void Profiler::SetEnabled(bool enabled) {
    State.enabled = enabled;
    if (!enabled) ProfilerEnabled = false;
}

void Profiler::SetPaused(bool paused) {
    State.paused = paused;
    if (paused) ProfilerEnabled = false;
}

void Profiler::BeginFrame() {
    ProfilerEnabled = State.initialised && State.enabled && !State.paused;
    if (!ProfilerEnabled) {
        State.frameStart = NONE;
        return;
    }
    State.inFrame = true;
    State.lastOverhead = std::exchange(State.overhead, 0);
    State.measured.open.clear();
    const int64_t now = Timing_Time();
    if (State.frameStart != NONE) State.measured.elapsed += now - State.frameStart;
    State.frameStart = now;
}

int64_t Profiler::LastFrameOverhead() { return ProfilerEnabled ? State.lastOverhead : 0; }

void Profiler::BeginStep() {
    if (!ProfilerEnabled) return;
    State.stepStart = GameTime();
    State.lastStepTime = 0;
    Profiler_Push(PROFILER_ENGINE, PROFILE_DO_A_STEP);
}

void Profiler::EndStep() {
    if (!ProfilerEnabled) return;
    Profiler_Pop();
    State.lastStepTime = GameTime() - State.stepStart;
    State.measured.stepTime += State.lastStepTime;
}

namespace {

void KeepFrameSamples(int64_t frameTime) {
    std::vector<ProfilerNode>& nodes = State.measured.nodes;
    std::vector<int32_t>& words = State.measured.frameSamples;
    words.insert(words.end(), {int32_t(frameTime), int32_t(State.lastStepTime), int32_t(nodes.size())});
    if (nodes.size() == 1) return;
    for (ProfilerNode& node : nodes) {
        const int32_t links = node.nextSibling << 16 | (node.firstChild & 0xFFFF);
        words.insert(words.end(), {node.Number(), int32_t(std::exchange(node.frameTime, 0)), links});
    }
}

void DumpIfDue() {
    if (State.dumpInterval <= 0) return;
    const int64_t now = Timing_Time();
    if (State.lastDump == NONE) State.lastDump = now;
    if (now - State.lastDump <= State.dumpInterval) return;
    Profiler::DumpIfRequested();
    State.lastDump = now;
}

} // namespace

void Profiler::EndFrame() {
    State.inFrame = false;
    if (!std::exchange(ProfilerEnabled, false)) return;
    const int64_t frameTime = GameTime() - State.frameStart;
    ++State.measured.frames;
    State.measured.frameTime += frameTime;
    if (State.keepsFrameSamples) KeepFrameSamples(frameTime);
    DumpIfDue();
}

// --- start and end -----------------------------------------------------------------------------------------

void Profiler::Init(const std::string& dumpFile, int dumpSeconds) {
    Free();
    State.initialised = true;
    State.enabled = !dumpFile.empty();
    State.keepsFrameSamples = dumpFile.empty() && !LayersEnabled;
    if (dumpFile.empty()) return;
    const bool bareName = Path_GetDirectory(dumpFile, true).empty();
    const std::string saved = bareName ? LoadSave_ResolveSavePath(dumpFile.c_str()) : "";
    State.dumpFile = saved.empty() ? dumpFile : saved;
    State.dumpInterval = int64_t{dumpSeconds} * 1'000'000;
}

void Profiler::Free() {
    State = {};
    ProfilerEnabled = false;
}

// --- for the debugger --------------------------------------------------------------------------------------

void Profiler::WriteToDebugger(DebugReply& reply) {
    if (State.inFrame || State.measured.frames == 0) return reply.Int32(0);
    const Measurements measured = std::exchange(State.measured, {});
    reply.Int32(measured.frames);
    for (int64_t time : {measured.frameTime, measured.stepTime, measured.elapsed})
        reply.Float(static_cast<float>(time) / 1000);
    reply.UInt32(measured.nodes.size());
    if (measured.nodes.size() > 1)
        for (const ProfilerNode& node : measured.nodes)
            for (int32_t word : {node.Number(), int32_t(node.calls), int32_t(node.totalTime), node.firstChild,
                                 node.nextSibling})
                reply.Int32(word);
    reply.UInt32(State.keepsFrameSamples);
    reply.Bytes(measured.frameSamples.data(), measured.frameSamples.size() * sizeof(int32_t));
}

// --- as a text ---------------------------------------------------------------------------------------------

namespace {

// In the order of ProfilerSection.
constexpr const char* ProfilerNodeNames[] = {
    // clang-format off
    "HandleCollision", "Collision_Instance", "Compute_BoundingBox", "PreciseCollision", "HandleStep",
    "HandleInstanceMovement", "PhysicsWorldUpdate", "UpdateActiveLists", "HandleAlarm", "HandleMouse",
    "HandleOther", "ParticleSystem_UpdateAll", "DrawRoom", "DrawTheRoom", "GraphicsFlush", "SpriteDraw",
    "SpriteDrawSimple", "SoundTick", "ProcessMessages", "Mainloop_Process", "RoomSpeedSync", "DoAStep",
    "RoundTrip", "ProfileCode", "TickDebugger", "Start_Frame", "End_Frame",
    // clang-format on
};
static_assert(std::size(ProfilerNodeNames) == PROFILE_END_FRAME + 1);

class NodeNames {
  public:
    NodeNames() {
        for (const CCode* code = CodeChain; code; code = code->next)
            if (code->name) codeNames[code->index] = code->name;
    }
    std::string Of(const ProfilerNode& node) const {
        const auto id = static_cast<size_t>(node.id);
        if (node.kind == PROFILER_ENGINE) return std::string("[") + ProfilerNodeNames[id] + "]";
        if (node.kind == PROFILER_BUILTIN && id < BuiltinFunctions.size()) return BuiltinFunctions[id].name;
        return node.kind == PROFILER_CODE && codeNames.contains(node.id) ? codeNames.at(node.id) : "<?>";
    }

  private:
    std::unordered_map<int, const char*> codeNames;
};

// One entry for each function, whoever called it; the one that took longest first.
std::vector<ProfilerNode> MergeNodes() {
    std::vector<ProfilerNode> merged;
    std::unordered_map<int64_t, size_t> places;
    for (const ProfilerNode& node : std::span(State.measured.nodes).subspan(ROOT + 1)) {
        const auto [place, isNew] = places.try_emplace(int64_t{node.kind} << 32 | node.id, merged.size());
        if (isNew) merged.push_back({node.kind, node.id});
        merged[place->second].calls += node.calls;
        merged[place->second].totalTime += node.totalTime;
    }
    std::ranges::stable_sort(merged, std::greater(), &ProfilerNode::totalTime);
    return merged;
}

double Share(double whole, double parts) { return parts > 0 ? whole / parts : 0; }
double Milliseconds(int64_t time) { return static_cast<double>(time) / 1000; }

std::string DescribeProfile() {
    constexpr char PLATFORM[] = "Win32"; // the kind of system that games are told they run on
    const Measurements& measured = State.measured;
    TErrStreamConsole text;
    text.Output("%s (%s)\n\n", Run_GameFilePath.c_str(), PLATFORM);
    text.Output("%-30s %d\n", "Frame Count:", measured.frames);
    text.Output("%-30s %d\n", "Frame total ms:", static_cast<int>(measured.frameTime / 1000));
    text.Output("%-30s %.2f\n",
                "Average frame time(ms):", Share(Milliseconds(measured.frameTime), measured.frames));
    text.Output("%-30s %.2f\n\n",
                "Average step time(ms):", Share(Milliseconds(measured.stepTime), measured.frames));
    text.Output("%-50s %-12s %-12s %s\n", "CALL", "MS/FRAME", "MS/CALL", "CALLS/FRAME");
    const NodeNames names;
    for (const ProfilerNode& entry : MergeNodes()) {
        const double time = Milliseconds(entry.totalTime), calls = static_cast<double>(entry.calls);
        text.Output("%-50s %-12.3f %-12.3f %.3f\n", names.Of(entry).c_str(), Share(time, measured.frames),
                    Share(time, calls), Share(calls, measured.frames));
    }
    return text.Text();
}

} // namespace

void Profiler::DumpIfRequested() {
    if (State.dumpFile.empty()) return;
    DebugConsole.Output("Dumping profile data to %s\n", State.dumpFile.c_str());
    HostFile file;
    if (!file.Open(State.dumpFile, "w")) return DebugConsole.Output("...FAILED to open file\n");
    const std::string text = DescribeProfile();
    if (!file.Write(text.data(), text.size()) || !file.Close())
        DebugConsole.Output("...FAILED to write file\n");
}
