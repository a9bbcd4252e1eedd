#include "plugin_support/files/file_version.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(file_version, is_written_with_dots) {
    EXPECT_EQ(file_version_string("Rook.dll"), "1.2.3.40000");
    EXPECT_EQ(file_version_string("nothing.dll"), "");
}

} // namespace
} // namespace plugin_support
