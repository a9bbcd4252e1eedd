#include "plugin_support/com/module.h"

#include "platform/islands/counter.h"
#include "platform/process/module.h"
#include "plugin_support/com/guid_text.h"

#include <gmock/gmock.h>

namespace {

using namespace plugin_support;
using testing::MatchesRegex;

TEST(module, creates_objects_of_a_library_and_reports_when_it_can_unload) {
    const platform::unique_handle rook = platform::load_library("Rook.dll");
    com_ptr<ICounter> made;
    ASSERT_TRUE(create_instance_from_module(rook.get(), counter_class, ICounter::iid, made.out_void()));
    EXPECT_FALSE(module_can_unload(rook.get()));

    EXPECT_EQ(get_interface_module_name(made.get()), "Rook.dll");
    EXPECT_THAT(describe_interface_method(made.get(), 3),
                MatchesRegex("Rook\\.dll\\[1\\.2\\.3\\.40000\\]:0x[0-9A-F]{8,}\\[[0-9A-F]+\\]"));

    made = nullptr;
    EXPECT_TRUE(module_can_unload(rook.get()));
    EXPECT_FALSE(create_instance_from_module(rook.get(), ICounter::iid, ICounter::iid, made.out_void()));
    EXPECT_FALSE(
        create_instance_from_module(platform::handle::none, counter_class, ICounter::iid, made.out_void()));
}

TEST(module, describes_dangling_pointers_too) {
    const void* not_a_table = nullptr;
    const auto* const dangling = reinterpret_cast<const IUnknown*>(&not_a_table);
    EXPECT_EQ(describe_interface_method(nullptr, 0), "Bad IUnknown:0x00000000");
    EXPECT_THAT(describe_interface_method(dangling, 0), MatchesRegex("Bad IUnknown:0x[0-9A-F]+"));
    EXPECT_EQ(get_interface_module_name(dangling), "");
}

TEST(guid_text, is_upper_case_in_braces) {
    const char* const text = "{D2D3CA33-E582-49E9-83D8-A7CBAC3BB187}";
    EXPECT_EQ(guid_to_string(string_to_guid("{d2d3ca33-e582-49e9-83d8-a7cbac3bb187}")), text);
    EXPECT_EQ(string_to_guid("D2D3CA33"), guid{});
}

} // namespace
