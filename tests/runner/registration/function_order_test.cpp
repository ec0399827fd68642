#include <map>
#include <set>

#include <gmock/gmock.h>

#include "runner/registration/function_order.h"
#include "runner/registration/function_tables.h"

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
