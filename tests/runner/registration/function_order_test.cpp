#include <algorithm>
#include <iterator>
#include <map>
#include <set>

#include <gmock/gmock.h>

#include "runner/registration/function_order.h"
#include "runner/registration/function_tables.h"
#include "runner/registration/variable_tables.h"
#include "script/variable_order.h"
#include "system/builtin_tables.h"

using testing::IsEmpty;

namespace {

// Both entries do the same; a lookup finds the first.
const std::set<std::string> REGISTERED_TWICE = {"psn_account_id_for_pad"};

std::set<std::string> OrderedNames(std::vector<std::string>& duplicates) {
    std::set<std::string> names;
    for (const FunctionFamily& family : Function_Order())
        for (const FunctionName& function : family.names)
            if (!names.insert(function.name).second) duplicates.push_back(function.name);
    return names;
}

std::set<std::string> OfferedNames() {
    std::set<std::string> names;
    for (BuiltinTable table : Function_Tables())
        for (const BuiltinRow& row : table)
            EXPECT_TRUE(row.routine && names.insert(row.name).second) << row.name;
    return names;
}

} // namespace

TEST(FunctionOrder, EveryFunctionHasItsPlaceAndEveryPlaceItsFunction) {
    std::vector<std::string> duplicates, missing, without;
    const std::set<std::string> ordered = OrderedNames(duplicates), offered = OfferedNames();
    std::ranges::set_difference(offered, ordered, std::back_inserter(missing));
    for (const std::string& name : ordered)
        if (!offered.contains(name) && !OtherPlatform_FindRoutine(name)) without.push_back(name);
    EXPECT_THAT(duplicates, testing::UnorderedElementsAreArray(REGISTERED_TWICE));
    EXPECT_THAT(missing, IsEmpty()) << "names of folder tables that function_order.cpp lacks";
    EXPECT_THAT(without, IsEmpty()) << "names of function_order.cpp that no folder table offers";
}

TEST(VariableOrder, EveryNameHasOneRowThatReadsItAndWritesItUnlessItIsReadOnly) {
    std::map<std::string, BuiltinVariableRow> rows;
    for (BuiltinVariableTable table : Variable_Tables())
        for (const BuiltinVariableRow& row : table)
            EXPECT_TRUE(rows.emplace(row.name, row).second) << row.name << " is offered twice";
    const VariableOrder order = Variable_Order();
    std::set<std::string> ordered;
    for (const std::vector<VariableName>& names : {order.ofInstances, order.ofTheGame}) {
        for (const VariableName& variable : names) {
            ordered.insert(variable.name);
            const BuiltinVariableRow& row = rows[variable.name];
            EXPECT_TRUE(row.getter) << variable.name << " cannot be read";
            EXPECT_TRUE(row.setter || variable.readOnly) << variable.name << " cannot be written";
        }
    }
    for (const auto& [name, row] : rows)
        EXPECT_TRUE(ordered.contains(name)) << name << " has no place in variable_order.cpp";
}

// No row would miss a name that is lost from their list.
TEST(FunctionOrder, FunctionsOfOtherPlatformsAreComplete) {
    const std::set<std::string> offered = OfferedNames();
    std::map<std::string, int> counts;
    size_t total = 0;
    for (const FunctionFamily& family : Function_Order())
        for (const FunctionName& function : family.names)
            if (!offered.contains(function.name)) {
                counts[function.name] = function.argumentCount;
                ++total;
            }
    EXPECT_EQ(total, 463u);
    EXPECT_EQ(counts["xboxone_get_user"], 1);
    EXPECT_EQ(counts["switch_controller_acceleration"], -1);
    // The one name with a blank in it, which the list's form must survive.
    EXPECT_TRUE(counts.contains("switch_controller_get_default joycon_assignment"));
}
