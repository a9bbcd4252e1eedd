#include "plugin_support/machine/product_key.h"

#include "platform/settings/registry.h"
#include "plugin_support/files/file_version.h"
#include "plugin_support/files/paths.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(product_key, gives_the_default_channel_only_while_it_is_missing) {
    using platform::registry_key;
    constexpr auto machine = platform::registry_root::local_machine;
    const registry_key first(machine, "SOFTWARE\\Norvek Network\\Norvek");
    const registry_key second(machine, "SOFTWARE\\Wow6432Node\\Norvek Network\\Norvek");
    EXPECT_EQ(read_channel(), "10001");
    EXPECT_EQ(read_product_reg_value("Version"), "");
    EXPECT_EQ(product_version(), file_version_string(get_exe_path()));

    EXPECT_TRUE(second.create() && second.write_text("Channel", "7"));
    EXPECT_EQ(read_channel(), "7");

    EXPECT_TRUE(first.create() && first.write_text("Version", "1.2") && first.write_text("", "default"));
    EXPECT_EQ(read_channel(), "");
    EXPECT_EQ(read_product_reg_value("Version"), "1.2");
    EXPECT_EQ(product_version(), "1.2");
    EXPECT_EQ(read_product_reg_value(""), "");
    EXPECT_TRUE(first.write_text("Version", std::string(65, '1')));
    EXPECT_EQ(read_product_reg_value("Version"), "");
    EXPECT_TRUE(registry_key(machine, "SOFTWARE").delete_tree());
}

} // namespace
} // namespace plugin_support
