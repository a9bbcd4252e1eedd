#include "plugins/stat/stat_command.h"

#include "plugin_support/text/hex.h"

#include <gtest/gtest.h>

namespace zu_stat {
namespace {

TEST(stat_command, arrives_as_it_was_sent) {
    for (const bool compressed : {true, false}) {
        const stat_command sent{
            .sequence = 9, .release_id = 8, .compressed = compressed, .code = 1, .fields = "some fields"};
        const stat_command received = stat_command::decode(sent.encode());
        EXPECT_EQ(received.sequence, 9);
        EXPECT_EQ(received.release_id, 8);
        EXPECT_EQ(received.compressed, compressed);
        EXPECT_EQ(received.code, 1);
        EXPECT_EQ(received.fields, "some fields");
    }
}

// Encrypted by another program.
TEST(stat_command, has_the_form_that_servers_use) {
    char bytes[44];
    ASSERT_TRUE(plugin_support::hex_to_bytes(bytes, sizeof bytes,
                                             "000000650000000100000020CA61697DB96441D44F8EC6EC05806508"
                                             "B80E85EE70D07F51B50B579815E463F5"));
    const stat_command reply = stat_command::decode({bytes, sizeof bytes});
    EXPECT_EQ(reply.sequence, 1);
    EXPECT_EQ(reply.release_id, 7);
    EXPECT_FALSE(reply.compressed);
    EXPECT_EQ(reply.code, stat_command::report_statistic_resp);
    EXPECT_EQ(reply.fields, std::string("\x08\0\0\0d1:ai1ee", 12));
}

TEST(stat_command, is_refused_if_it_is_cut_short) {
    const std::string packet = stat_command{.sequence = 1, .fields = "some fields"}.encode();
    for (std::size_t length = 0; length < packet.size(); ++length)
        EXPECT_ANY_THROW(stat_command::decode(packet.substr(0, length))) << length;
}

} // namespace
} // namespace zu_stat
