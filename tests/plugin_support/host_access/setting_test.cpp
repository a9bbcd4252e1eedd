#include "plugin_support/host_access/setting.h"

#include "support/fixed_settings.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(setting, falls_back_where_the_host_has_no_value) {
    const auto service = make_settings({{"env/product_flag", std::to_string(0x1'0000'0007)},
                                        {"env/empty", ""},
                                        {"debug/show_peer_id", "2"}});
    EXPECT_EQ(module_setting.get_int("env", "product_flag", 5), 5); // without a host
    create_setting(service.get());
    create_setting(make_settings({}).get());         // too late
    EXPECT_EQ(module_setting.get_product_flag(), 7); // its low half
    EXPECT_EQ(module_setting.get_int("env", "other", 5), 5);
    EXPECT_EQ(module_setting.get_string("env", "empty", "fallback"), ""); // an empty text is a value
    EXPECT_FALSE(module_setting.get_bool("env", "other", false));
    EXPECT_TRUE(show_peer_id);
    destroy_setting();
    EXPECT_EQ(module_setting.get_product_flag(), 0);
    service->AddRef();
    EXPECT_EQ(service->Release(), 1u);
}

} // namespace
} // namespace plugin_support
