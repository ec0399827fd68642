// A game's two folders, and the neighbours that it must leave alone: everything outside its save area keeps
// the content that Outside() tells.
#pragma once

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>

#include "files/game_folders.h"
#include "files/handles/open_files.h"
#include "files/sandbox.h"
#include "runner/loading/game_header.h"
#include "support/call_builtin.h"

class GamePlaces : public testing::Test {
  protected:
    GamePlaces() {
        std::string place = (std::filesystem::temp_directory_path() / "game-places-XXXXXX").string();
        root = std::filesystem::canonical(mkdtemp(place.data())).string();
        for (const char* file :
             {"game/data.win", "game/level.txt", "game/Maps/Forest.txt", "game2/secret.txt",
              "home/Saga2/secret.txt", "outside/secret.txt", "start/secret.txt"})
            Put(file, file);
        Run_GameFilePath = root + "/game/data.win";
        Header.projectName = "Saga";
        setenv("XDG_DATA_HOME", (root + "/home").c_str(), 1);
        before = std::filesystem::current_path();
        std::filesystem::current_path(root + "/start"); // players start games from anywhere
    }
    ~GamePlaces() override {
        FileText_CloseAll();
        FileBin_DropAll();
        Ini_Drop();
        std::filesystem::current_path(before);
        std::filesystem::remove_all(root);
        unsetenv("XDG_DATA_HOME");
        Run_GameFilePath.clear();
        Header = {};
        SandboxSwitchedOff = false;
        ReadGrants.entries.clear();
        WriteGrants.entries.clear();
    }

    // Names are relative to the root of all these folders.
    void Put(const std::string& name, const std::string& content) const {
        std::filesystem::create_directories(std::filesystem::path(root + "/" + name).parent_path());
        std::ofstream(root + "/" + name, std::ios::binary) << content;
    }
    std::string Get(const std::string& name) const {
        std::ifstream file(root + "/" + name, std::ios::binary);
        return file ? std::string(std::istreambuf_iterator<char>(file), {}) : "(none)";
    }

    // All files and folders but those of the save area.
    std::map<std::string, std::string> Outside() const {
        std::map<std::string, std::string> content;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
            const std::string name = entry.path().lexically_relative(root).string();
            if (name == "home/Saga" || name.starts_with("home/Saga/")) continue;
            if (entry.is_symlink())
                content[name] = std::filesystem::read_symlink(entry.path()).string();
            else
                content[name] = entry.is_regular_file() ? Get(name) : "";
        }
        return content;
    }

    std::string root;

  private:
    std::filesystem::path before;
};

// What is written to the console meanwhile.
template<class Work> std::string ConsoleOf(Work work) {
    testing::internal::CaptureStdout();
    work();
    return testing::internal::GetCapturedStdout();
}
