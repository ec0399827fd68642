// A little game that runs frame by frame, from its data file on, as the program itself would run it. Nothing
// is seen of it: the graphics device is the recorder, and time passes only with the frames. Game code leaves
// notes of what it does, by the instructions of Note.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "graphics/device/device.h"
#include "host/os/process.h"
#include "packer/game_builder.h"
#include "runner/command_line.h"
#include "runner/frame/frame_loop.h"
#include "runner/frame/frame_timing.h"
#include "runner/start_up.h"
#include "script/variables.h"
#include "support/fake_clock.h"
#include "support/gpu_recorder.h"
#include "value/objects/script_object.h"
#include "value/scoped_value.h"

inline std::string Note(const std::string& text) {
    return "push.v global.notes\npush.s \"" + text + " \"\nadd.s.v\npop.v.v global.notes\n";
}
// The value of a variable, as a text.
inline std::string NoteValue(const std::string& variable) {
    return "push.v global.notes\npush.v " + variable +
           "\ncall.i string 1\nadd.v.v\npush.s \" \"\nadd.s.v\npop.v.v global.notes\n";
}

class TemporaryFile {
  public:
    explicit TemporaryFile(const std::vector<uint8_t>& bytes, const std::string& ending = ".win") {
        std::string name = (std::filesystem::temp_directory_path() / "game-XXXXXX").string() + ending;
        const int handle = mkstemps(name.data(), static_cast<int>(ending.size()));
        if (handle >= 0) std::fclose(fdopen(handle, "w"));
        path = name;
        Write(path, bytes);
    }
    ~TemporaryFile() {
        for (const std::filesystem::path& file : written)
            std::filesystem::remove(file);
    }
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    void AddSibling(const std::vector<uint8_t>& bytes, const std::string& ending) {
        Write(std::filesystem::path(path).replace_extension(ending), bytes);
    }

    std::string path;

  private:
    void Write(const std::filesystem::path& file, const std::vector<uint8_t>& bytes) {
        std::ofstream(written.emplace_back(file), std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    }

    std::vector<std::filesystem::path> written;
};

// From the start to the end of a game, with graphics on the recorder unless another device is given.
class StartedGame {
  public:
    explicit StartedGame(const packer::GameBuilder& game, std::unique_ptr<GpuDevice> other = nullptr,
                         const std::vector<std::string>& options = {})
        : file(game.Pack()) {
        if (game.debugInformation) file.AddSibling(game.PackDebugInformation(), ".wzdebug");
        setenv("SDL_VIDEODRIVER", "offscreen", 1);
        setenv("SDL_AUDIODRIVER", "dummy", 1); // no test makes a noise
        Host_Start(0, nullptr, "test");
        auto device = std::make_unique<GpuRecorder>();
        device->recording = false;
        GR_UseDevice(other ? std::move(other) : std::move(device));
        std::vector<std::string> commandLine = {"test", "-game", file.path};
        commandLine.insert(commandLine.end(), options.begin(), options.end());
        Runner_ParseCommandLine(commandLine);
        Runner_EarlyInit();
        if (!Runner_Init()) throw std::runtime_error("the game does not start");
    }
    ~StartedGame() {
        Run_EndGame();
        Runner_Shutdown();
        Runner_ResetGlobals();
        GR_UseDevice(nullptr);
        Host_Stop();
    }
    StartedGame(const StartedGame&) = delete;
    StartedGame& operator=(const StartedGame&) = delete;

  private:
    TemporaryFile file;
};

class PlayedGame {
  public:
    explicit PlayedGame(packer::GameBuilder game, std::unique_ptr<GpuDevice> device = nullptr,
                        const std::vector<std::string>& options = {})
        : started(WithNotes(std::move(game)), std::move(device), options) {
        FrameLimiting = false;
    }
    ~PlayedGame() { FrameLimiting = true; }

    void Frames(int count, int64_t microseconds = 16'667) {
        for (; count > 0; --count) {
            clock.Advance(microseconds);
            Run_Frame();
        }
    }
    // What game code has noted since the last call, without the last blank.
    static std::string TakeNotes() {
        RValue& notes = GlobalObject->GetVarByName("notes");
        std::string text = RValue_GetText(notes);
        RValue_Assign(notes, ScopedValue(""));
        if (!text.empty()) text.pop_back();
        return text;
    }
    std::string FrameNotes(int count = 1) {
        Frames(count);
        return TakeNotes();
    }

  private:
    static packer::GameBuilder WithNotes(packer::GameBuilder game) {
        game.globalCode.insert(game.globalCode.begin(), {"notes", "push.s \"\"\npop.v.s global.notes"});
        return game;
    }

    HostFakeClock clock;
    StartedGame started;
};
