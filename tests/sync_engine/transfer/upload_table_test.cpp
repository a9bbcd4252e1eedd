#include "sync_engine/transfer/upload_table.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace halvesta {
namespace {

enum class color : std::uint8_t { red, green, blue, count };

struct painted_file : queued_transfer<color> {
    painted_file(const std::string& name, std::uint64_t size)
        : queued_transfer(make_path_key(u'/' + std::u16string(name.begin(), name.end())), size), name(name) {}

    std::string name;
};

std::vector<std::string> names(const std::vector<painted_file*>& files) {
    std::vector<std::string> all;
    for (const painted_file* file : files) all.push_back(file->name);
    return all;
}

TEST(upload_table, selects_by_state_in_ascending_size) {
    using enum color;
    upload_table<painted_file> table;
    painted_file& a = table.insert({"a", 5}, red);
    painted_file& b = table.insert({"b", 1ull << 40}, red);
    table.insert({"c", 3}, green);
    table.insert({"d", 4}, green);
    EXPECT_THAT(names(table.select(table.all, red, green)), ElementsAre("c", "d", "a", "b"));
    EXPECT_THAT(names(table.select(3, green, red)), ElementsAre("c", "d", "a"));
    EXPECT_THAT(names(table.select(0, red)), IsEmpty());
    EXPECT_FALSE(table.any(blue));

    table.set_state(a, blue);
    table.set_state(b, blue);
    table.set_state(b, blue);
    EXPECT_THAT(names(table.select(table.all, blue)), ElementsAre("a", "b"));
    EXPECT_EQ(table.count(red), 0);
    EXPECT_TRUE(table.any(red, blue));
    EXPECT_EQ(table.total_size(), (1ull << 40) + 12);
    EXPECT_EQ(table.total_size(blue), (1ull << 40) + 5);

    table.erase(a);
    EXPECT_EQ(table.find(make_path_key(u"/a")), nullptr);
    EXPECT_EQ(table.find(make_path_key(u"/B")), &b);
    EXPECT_THAT(names(table.select(table.all, red, green, blue)), ElementsAre("c", "d", "b"));
    table.clear();
    EXPECT_TRUE(table.empty() && !table.any(red, green, blue) && table.total_size() == 0);
}

} // namespace
} // namespace halvesta
