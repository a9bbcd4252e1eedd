#include "platform/net/host_lookup.h"

#include "platform/threads/wait.h"

#include <gmock/gmock.h>

namespace platform {
namespace {

std::vector<std::string> look_up(const std::string& host) {
    const unique_handle ended = create_event(reset::automatic);
    const host_lookup lookup(host, ended.get());
    EXPECT_EQ(wait(ended.get()), wait_status::signalled);
    EXPECT_TRUE(lookup.is_finished());
    return lookup.addresses();
}

TEST(host_lookup, asks_the_system) {
    EXPECT_THAT(look_up("localhost"), testing::ElementsAre("127.0.0.1"));
    EXPECT_THAT(look_up("no..host"), testing::IsEmpty());
}

} // namespace
} // namespace platform
