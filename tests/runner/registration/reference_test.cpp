// Authors know the functions and variables by docs/functions alone: each must have its line there.
#include <climits>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <regex>
#include <set>
#include <string>
#include <vector>

#include <gmock/gmock.h>

#include "runner/registration/argument_counts.h"
#include "runner/registration/function_order.h"
#include "script/variable_order.h"
#include "support/data_folder.h"

namespace fs = std::filesystem;

namespace {

struct Entry {
    int fewest = -1, most = -1; // arguments; none for variables and for functions of other platforms
    bool isReadOnly = false;
};
using Entries = std::map<std::string, Entry>;

// "value, [other], ..."
Entry CountArguments(const std::string& list) {
    static const std::regex argument("[^, ]+");
    Entry entry{.fewest = 0, .most = 0};
    for (std::sregex_iterator it(list.begin(), list.end(), argument), end; it != end; ++it) {
        const std::string name = it->str();
        if (name == "...") {
            entry.most = INT_MAX;
            break;
        }
        ++entry.most;
        if (name[0] != '[') ++entry.fewest;
    }
    return entry;
}

// From the first cells of all tables: `draw_circle(x, y, radius, outline)`, or `visible`. A name behind
// another one is a second spelling and takes the same arguments. `"key"` and `.member` are neither.
Entries ReadPages(const fs::path& folder) {
    static const std::regex code("`([^`]*)`"), call(R"(([\w@$ ]+)(\((.*)\))?)");
    Entries entries;
    for (const fs::directory_entry& page : fs::directory_iterator(folder)) {
        std::ifstream file(page.path());
        for (std::string line; std::getline(file, line);) {
            if (!line.starts_with('|')) continue;
            const std::string cell = line.substr(0, line.find('|', 1));
            Entry entry{.isReadOnly = line.find("(read only)") != line.npos};
            for (std::sregex_iterator it(cell.begin(), cell.end(), code), end; it != end; ++it) {
                const std::string text = (*it)[1];
                std::smatch parts;
                if (!std::regex_match(text, parts, call)) continue;
                if (parts[2].matched) entry = CountArguments(parts[3]);
                EXPECT_TRUE(entries.emplace(parts[1], entry).second) << parts[1] << " has two lines";
            }
        }
    }
    return entries;
}

} // namespace

TEST(Reference, HasALineForAllThatGamesCanUse) {
    Entries entries = ReadPages(fs::path(Test_DataFolder()) / "../../../docs/functions");

    const auto take = [&entries](const std::string& name) {
        auto found = entries.extract(name);
        EXPECT_TRUE(found) << name << " has no line";
        return found ? found.mapped() : Entry{};
    };
    std::set<std::string> functions; // one stands in the order twice
    for (const FunctionFamily& family : Function_Order())
        for (const FunctionName& function : family.names)
            functions.insert(function.name);
    for (const std::string& name : functions) {
        const Entry entry = take(name);
        const std::optional<ArgumentCounts> counts = Function_ArgumentCounts(name);
        if (!counts) continue;
        EXPECT_TRUE(counts->fewest <= entry.fewest && entry.most <= counts->most)
            << name << " takes " << counts->fewest << " to " << counts->most << " arguments";
    }
    const VariableOrder order = Variable_Order();
    for (const std::vector<VariableName>& names : {order.ofInstances, order.ofTheGame})
        for (const VariableName& variable : names)
            EXPECT_EQ(take(variable.name).isReadOnly, variable.readOnly) << variable.name;
    for (const auto& [name, entry] : entries)
        ADD_FAILURE() << "the pages speak of " << name << ", which does not exist";
}
