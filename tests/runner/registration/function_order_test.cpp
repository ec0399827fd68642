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

std::map<std::string, int> OrderedNames(std::vector<std::string>& duplicates) {
    std::map<std::string, int> names;
    for (const FunctionFamily& family : Function_Order())
        for (const FunctionName& function : family.names)
            if (!names.emplace(function.name, function.argumentCount).second)
                duplicates.push_back(function.name);
    return names;
}

} // namespace

TEST(FunctionOrder, EveryTableRowHasItsPlace) {
    std::vector<std::string> duplicates, missing, otherCount, offeredTwice;
    const std::map<std::string, int> order = OrderedNames(duplicates);
    std::set<std::string> offered;
    for (BuiltinTable table : Function_Tables()) {
        for (const BuiltinRow& row : table) {
            auto place = order.find(row.name);
            if (place == order.end())
                missing.push_back(row.name);
            else if (place->second != row.argumentCount)
                otherCount.push_back(row.name);
            if (!offered.insert(row.name).second) offeredTwice.push_back(row.name);
        }
    }
    EXPECT_THAT(duplicates, testing::UnorderedElementsAreArray(REGISTERED_TWICE));
    EXPECT_THAT(missing, IsEmpty()) << "names of folder tables that function_order.cpp lacks";
    EXPECT_THAT(otherCount, IsEmpty()) << "names whose argument count differs from function_order.cpp";
    EXPECT_THAT(offeredTwice, IsEmpty()) << "names that two folder tables offer";
}

TEST(FunctionOrder, EveryNameHasARoutine) {
    std::set<std::string> offered;
    for (BuiltinTable table : Function_Tables())
        for (const BuiltinRow& row : table)
            if (row.routine) offered.insert(row.name);
    std::vector<std::string> duplicates, without;
    for (const auto& [name, argumentCount] : OrderedNames(duplicates))
        if (!offered.contains(name) && !OtherPlatform_FindRoutine(name)) without.push_back(name);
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

TEST(FunctionOrder, FamiliesAreComplete) {
    size_t total = 0;
    for (const FunctionFamily& family : Function_Order())
        total += family.names.size();
    EXPECT_EQ(total, 2401u);
    EXPECT_EQ(Function_Order().front().names.front().name, "camera_create");
    // The one name with a blank in it, which the list's form must survive.
    std::vector<std::string> duplicates;
    EXPECT_EQ(OrderedNames(duplicates).count("switch_controller_get_default joycon_assignment"), 1u);
}
