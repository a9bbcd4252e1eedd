/*
 * Checks, in the child process of a death test, that a failure reaches the crash filter before its
 * text is printed.
 */
#include "platform/assertion.h"

#include <cstdio>
#include <gtest/gtest.h>

namespace {

TEST(assertion, calls_the_crash_filter_and_then_ends_the_process) {
    const auto die = [] {
        platform::set_crash_filter([](const char* text) { std::fprintf(stderr, "filter saw %s\n", text); });
        platform::fail("the impossible");
    };
    EXPECT_DEATH(die(), "filter saw the impossible\nthe impossible");
}

} // namespace
