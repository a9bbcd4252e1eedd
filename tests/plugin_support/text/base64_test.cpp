#include "plugin_support/text/base64.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(base64, writes_and_reads) {
    const struct {
        const char *bytes, *text;
    } cases[] = {{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xFB\xFF\xFE", "+//+"}};
    for (const auto& c : cases) {
        EXPECT_EQ(base64_encode(c.bytes), c.text);
        EXPECT_EQ(base64_decode(c.text), c.bytes);
    }
    EXPECT_EQ(base64_decode("Zm9vZm8"), "foo") << "an incomplete group is ignored";
    EXPECT_EQ(base64_decode("Zg==Zm9v"), "ffoo") << "texts may follow each other";
    EXPECT_EQ(base64_decode("Zm9vZ*9v"), "") << "a foreign character spoils it all";
}

} // namespace
} // namespace plugin_support
