// The floors of the house, as src/README.md lists them: a folder includes only headers of lower floors, and
// only the ground floor speaks to the machine.
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <map>
#include <regex>
#include <string>
#include <vector>

#include "support/data_folder.h"
#include "support/own_folder.h"

namespace fs = std::filesystem;

namespace {

using Lines = std::vector<std::string>;

Lines LinesOf(const fs::path& file) {
    std::ifstream stream(file);
    Lines lines;
    for (std::string line; std::getline(stream, line);)
        lines.push_back(line);
    return lines;
}

// Folder names with their floor, from the rows "| 5 | `vm` `builtins` | ... |" of the table.
std::map<std::string, int> ReadFloors(const fs::path& readme) {
    static const std::regex row(R"(\|\s*(\d+)\s*\|([^|]*)\|.*)"), name("`([^`]+)`");
    std::map<std::string, int> floors;
    for (const std::string& line : LinesOf(readme)) {
        std::smatch cells;
        if (!std::regex_match(line, cells, row)) continue;
        const std::string folders = cells[2];
        for (std::sregex_iterator it(folders.begin(), folders.end(), name), end; it != end; ++it)
            floors[(*it)[1]] = std::stoi(cells[1]);
    }
    return floors;
}

// What is wrong with one line of a file in `folder`, or nothing.
std::string FaultOf(const std::string& line, const std::string& folder,
                    const std::map<std::string, int>& floors) {
    static const std::regex ours(R"re(\s*#\s*include\s*"([^"/]+)/([^"]+)".*)re");
    static const std::regex machine(
        R"re(\s*#\s*include\s*<((SDL|GL/|EGL/|sys/|arpa/|netinet/|unistd|fcntl|pthread|dlfcn|dirent|netdb).*)>.*)re");
    std::smatch match;
    if (std::regex_match(line, match, machine) && floors.at(folder) > 1)
        return " must leave <" + match[1].str() + "> to the ground floor";
    if (!std::regex_match(line, match, ours) || match[1] == folder) return "";
    const auto target = floors.find(match[1]);
    if (target != floors.end() && target->second < floors.at(folder)) return "";
    return " must not include " + match[1].str() + "/" + match[2].str();
}

// One line for each include that breaks the order, naming both files.
Lines FaultyIncludes(const fs::path& source) {
    const std::map<std::string, int> floors = ReadFloors(source / "README.md");
    Lines faults;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(source)) {
        const fs::path file = entry.path().lexically_relative(source);
        const std::string folder = file.begin()->string();
        if (file.extension() != ".h" && file.extension() != ".cpp") continue;
        if (!floors.contains(folder)) {
            faults.push_back(file.string() + " is in a folder that src/README.md does not list");
            continue;
        }
        for (const std::string& line : LinesOf(entry.path()))
            if (const std::string fault = FaultOf(line, folder, floors); !fault.empty())
                faults.push_back(file.string() + fault);
    }
    return faults;
}

TEST(Floors, IncludesRunDownward) {
    EXPECT_THAT(FaultyIncludes((fs::path(Test_DataFolder()) / "../../../src").lexically_normal()),
                testing::IsEmpty());
}

TEST(Floors, NamesBothFilesOfAFaultyInclude) {
    const OwnFolder own;
    const fs::path& source = own.path;
    const std::map<std::string, std::string> files = {
        {"README.md", "| floor | folders |\n|---|---|\n| 1 | `cellar` | a |\n| 2 | `hall` `kitchen` | b |\n"},
        {"cellar/wine.h", "#include \"hall/door.h\"\n#include <unistd.h>\n"},
        {"hall/door.h", "#include \"cellar/wine.h\"\n#include \"hall/door.h\"\n#include <vector>\n"},
        {"kitchen/stove.cpp", "#include \"hall/door.h\"\n#include <SDL2/SDL.h>\n"},
        {"attic/box.h", ""},
    };
    for (const auto& [name, text] : files) {
        fs::create_directories((source / name).parent_path());
        std::ofstream(source / name) << text;
    }
    EXPECT_THAT(FaultyIncludes(source),
                testing::UnorderedElementsAre("cellar/wine.h must not include hall/door.h",
                                              "kitchen/stove.cpp must not include hall/door.h",
                                              "kitchen/stove.cpp must leave <SDL2/SDL.h> to the ground floor",
                                              "attic/box.h is in a folder that src/README.md does not list"));
}

} // namespace
