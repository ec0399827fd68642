// Everything at once, with nothing faked: the real clock, OpenGL, the threads of sound and network. The game
// waits for what it wants to see, so a busy machine only makes its days longer.
#include <algorithm>
#include <gmock/gmock.h>
#include <sstream>

#include "core/memory_manager.h"
#include "debug/profiler.h"
#include "host/desktop/events.h"
#include "input/gamepads/virtual_pad.h"
#include "network/web_server.h"
#include "runner/program.h"
#include "support/function_cases.h"
#include "support/own_folder.h"
#include "support/played_game.h"
#include "support/started_host.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "whole/fair.h"

// The sanitizers have heaps of their own, of which the C library knows nothing.
extern "C" [[gnu::weak]] size_t __sanitizer_get_current_allocated_bytes();

namespace {

namespace fs = std::filesystem;
using Lines = std::vector<std::string>;
using testing::HasSubstr;

void ServeAtKiosk(WebServer::Connection& connection) {
    if (connection.ReadRequest().find(WAITING_ORDER) == std::string::npos)
        connection.Write(HttpAnswer(KIOSK_ANSWER));
    connection.WaitForEnd();
}

struct Pad : VirtualPad {
    Pad() : VirtualPad(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 6, 15, 0) {}
    void Hold(bool down) const { SDL_JoystickSetVirtualButton(*this, SDL_CONTROLLER_BUTTON_A, down); }
};

// What the game has said, with the sights of each day in alphabetical order.
Lines Diary(const std::string& output) {
    Lines diary;
    size_t morning = 0;
    std::istringstream lines(output);
    for (std::string line; std::getline(lines, line);) {
        if (!line.starts_with("* ") || line.ends_with("*\t ")) continue; // the runner's banner has stars too
        diary.push_back(line.substr(2));
        if (std::ranges::count(SIGHTS, diary.back()))
            std::sort(diary.begin() + morning, diary.end());
        else
            morning = diary.size();
    }
    return diary;
}

Lines DiaryOfVisits(std::initializer_list<int> visits) {
    Lines diary;
    for (const int days : visits) {
        diary.push_back("begins with 00000");
        for (int day = 1; day <= days; ++day) {
            diary.insert(diary.end(), SIGHTS.begin(), SIGHTS.end());
            diary.push_back("end of day " + std::to_string(day));
        }
    }
    return diary;
}

long CountEntries(const char* folder) { return std::distance(fs::directory_iterator(folder), {}); }

struct Holdings {
    long threads = CountEntries("/proc/self/task"), files = CountEntries("/proc/self/fd");
    int64_t bytes = 0;

    Holdings() {
        int64_t inPools;
        MemoryManager_GetUsage(bytes, inPools);
        if (__sanitizer_get_current_allocated_bytes)
            bytes = int64_t(__sanitizer_get_current_allocated_bytes());
    }
};

// The median: drivers and pools take a large block now and then, but a leak takes its share every time.
int64_t UsualGrowth(const std::vector<Holdings>& looks) {
    std::vector<int64_t> growth;
    for (size_t look = 1; look < looks.size(); ++look)
        growth.push_back(looks[look].bytes - looks[look - 1].bytes);
    std::ranges::sort(growth);
    return growth[(growth.size() - 1) / 2];
}

class WholeSystem : public testing::Test {
  protected:
    WholeSystem() { FrameLimiting = false; }
    ~WholeSystem() override {
        FrameLimiting = true;
        CommandLine = {};
    }

    std::string Write(const std::string& name, const std::vector<uint8_t>& bytes) {
        std::ofstream(folder.path / name, std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
        return folder.path / name;
    }
    std::string Install(const packer::GameBuilder& game) {
        for (const packer::SideFile& file : game.PackSideFiles())
            Write(file.name, file.bytes);
        return Write(game.name + ".win", game.Pack());
    }
    std::string ReadSaved(const std::string& game, const std::string& name) {
        for (const auto& file : fs::recursive_directory_iterator(folder.path))
            if (file.path().string().ends_with(game + "/" + name))
                return (std::ostringstream() << std::ifstream(file.path()).rdbuf()).str();
        return "no such file";
    }

    OwnFolder folder;
};

void PlayFrame() {
    Run_Frame();
    Runner_ProcessMessages();
}

// With a kiosk of its own, which holds on to its connections and their threads for as long as it is open.
void PlayDay() {
    const WebServer kiosk(ServeAtKiosk);
    RValue_Assign(GlobalObject->GetVarByName("port"), RValue::Real(kiosk.Port()));
    const auto today = [] { return RValue_ToReal(GlobalObject->GetVarByName("day")); };
    for (const double day = today(); GameRunning && today() == day;)
        PlayFrame();
}

// Until the last order has failed, the day's music has taken the place of the last one's, and the collector
// has had its turns; nobody collects on the game's behalf.
Holdings WaitAtGate() {
    constexpr int COLLECTIONS = 10;
    while (GameRunning && Call("ds_map_size", {GlobalObject->GetVarByName("orders")}).real > 0)
        PlayFrame();
    constexpr double MUSIC_UNDER_WAY = 0.1; // seconds. The streams' thread takes and frees 100 KB for each
    while (GameRunning && Call("audio_sound_get_track_position", {GlobalObject->GetVarByName("music")}).real <
                              MUSIC_UNDER_WAY)
        PlayFrame();
    for (const int start = GC_GetStatistics().frame;
         GameRunning && GC_GetStatistics().frame < start + COLLECTIONS;)
        PlayFrame();
    return {};
}

} // namespace

TEST_F(WholeSystem, PlaysRestartsAndHandsOverToTheNextGame) {
    const WebServer kiosk(ServeAtKiosk);
    const StartedHost host({"-game", Install(Fair({"Spring", 3, 5, kiosk.Port()})), "-exit",
                            Install(Fair({"Autumn", 2, 6, kiosk.Port()})), "-profiledump", "profile.txt",
                            "0"});
    SDL_InitSubSystem(SDL_INIT_JOYSTICK); // the pad is there before the first game, and stays for the second
    const Pad pad;
    pad.Hold(true);

    testing::internal::CaptureStdout();
    const int exitCode = Runner_Main();
    const std::string output = testing::internal::GetCapturedStdout();

    EXPECT_EQ(exitCode, 6);
    EXPECT_EQ(Diary(output), DiaryOfVisits({3, 2})) << output;
    for (const char* game : {"Spring", "Autumn"})
        EXPECT_THAT(ReadSaved(game, "profile.txt"),
                    testing::AllOf(HasSubstr("zvl_Object_obj_camp_Step_0"), HasSubstr("game_restart"),
                                   HasSubstr("[PhysicsWorldUpdate]"),
                                   HasSubstr("[ParticleSystem_UpdateAll]")));
}

TEST_F(WholeSystem, AHundredRestartsLeaveMemoryThreadsAndFilesLevel) {
    constexpr int LOOKS = 11, DAYS_BETWEEN = 10;
    const packer::GameBuilder fair = Fair({"Summer", INT32_MAX});
    Install(fair);
    testing::internal::CaptureStdout();
    const StartedGame game(fair, Gpu_CreateOpenGL());
    Profiler::Init("profile.txt", 0);
    const Pad pad;
    std::vector<Holdings> looks;
    while (looks.size() < LOOKS) {
        pad.Hold(true);
        for (int day = 0; day < DAYS_BETWEEN; ++day)
            PlayDay();
        pad.Hold(false);
        looks.push_back(WaitAtGate());
    }
    const std::string output = testing::internal::GetCapturedStdout();
    ASSERT_EQ(Diary(output), DiaryOfVisits({LOOKS * DAYS_BETWEEN})) << output;

    constexpr int IN_PASSING = 3; // a stream may just be opened, or a thread be ending
    EXPECT_LE(looks.back().threads, looks.front().threads + IN_PASSING);
    EXPECT_LE(looks.back().files, looks.front().files + IN_PASSING);
    EXPECT_LT(UsualGrowth(looks) / DAYS_BETWEEN, 3000) << "bytes for each restart";
}
