#include "plugin_support/host_access/back_agent.h"

#include "support/listing_agent.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(back_agent, is_asked_for_extensions_in_lower_case) {
    EXPECT_FALSE(is_back_agent_listed_ext("film.avi")) << "without an agent";
    module_back_agent = platform::make_object<listing_agent>();
    EXPECT_TRUE(is_back_agent_listed_ext("film.AVI"));
    EXPECT_FALSE(is_back_agent_listed_ext("avi"));
    module_back_agent = nullptr;
}

} // namespace
} // namespace plugin_support
