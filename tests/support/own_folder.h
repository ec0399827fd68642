// A folder for one test, in which the game's data file and its save area then lie.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>

// Sets a variable of the environment for a scope.
class ScopedVariable {
  public:
    ScopedVariable(const char* name, const std::string& value) : name(name) {
        if (const char* old = std::getenv(name)) before = old;
        setenv(name, value.c_str(), 1);
    }
    ~ScopedVariable() { before ? setenv(name, before->c_str(), 1) : unsetenv(name); }
    ScopedVariable(const ScopedVariable&) = delete;
    ScopedVariable& operator=(const ScopedVariable&) = delete;

  private:
    const char* name;
    std::optional<std::string> before;
};

class OwnFolder {
  public:
    ~OwnFolder() { std::filesystem::remove_all(path); }

    const std::filesystem::path path =
        mkdtemp((std::filesystem::temp_directory_path() / "test-XXXXXX").string().data());

  private:
    ScopedVariable games{"TMPDIR", path}, saves{"XDG_DATA_HOME", path / "home"};
};
