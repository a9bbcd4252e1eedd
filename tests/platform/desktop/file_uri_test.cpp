/*
 * Converts native paths to file URIs and back, and checks that other strings give no path.
 */
#include "platform/desktop/file_uri.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

TEST(file_uri, encodes_all_that_has_a_meaning_in_a_uri) {
    const struct {
        const char *native, *uri;
    } cases[] = {
        {"/home/ann/a-b_c.~txt", "file:///home/ann/a-b_c.~txt"},
        {"/100% #1?/a b&c", "file:///100%25%20%231%3F/a%20b%26c"},
        {"/\u6587\n", "file:///%E6%96%87%0A"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(to_file_uri(each.native), each.uri);
        EXPECT_EQ(from_file_uri(each.uri), each.native);
    }
}

TEST(file_uri, names_no_file_if_it_is_another_uri) {
    // Besides other schemes and hosts, escapes that are cut short, not hexadecimal or signed are
    // refused. So is %00, since a path cannot contain a null character.
    for (const char* const uri : {"", "/home", "http://a/b", "file://host/a", "file:///%", "file:///%4",
                                  "file:///%4g", "file:///%-1", "file:///a%00b"})
        EXPECT_EQ(from_file_uri(uri), std::nullopt) << uri;
}

} // namespace
} // namespace platform
