#include "sprite/resource_table.h"

#include <gtest/gtest.h>

#include "host/os/process.h"

// Names lie among the pictures that come and go with them: one that stayed would keep the hole around it.
TEST(ResourceTables, KeepNothingOfWhatIsDeleted) {
    constexpr size_t LENGTH = 1 << 20;
    ResourceTable<std::string> table("Text");
    const size_t before = Host_HeapBytesInUse();
    const int32_t place = table.Add(std::make_unique<std::string>(), std::string(LENGTH, 'x'));
    table.Delete(place);
    EXPECT_LT(Host_HeapBytesInUse(), before + LENGTH);
    EXPECT_STREQ(table.GetName(place), "<undefined>");
}
