#include "plugin_support/base/assertion.h"

#include <gtest/gtest.h>

namespace {

using namespace plugin_support;

TEST(assertion, reports_what_failed_and_where) {
    vorhelm_assert(1 + 1 == 2);
    EXPECT_DEATH(vorhelm_assert(1 + 1 == 3), "^1 \\+ 1 == 3 not true, detail: vorhelm_assert file: "
                                             "tests/plugin_support/base/assertion_test.cpp line: 11\n");
    EXPECT_DEATH(assert_failed("p", "", "DownloadLib", -1),
                 "^p not true, detail:  file: DownloadLib line: -1\n");
    EXPECT_DEATH(assert_failed_short("p", "DownloadLib", 0), "^p not ture, file: DownloadLib, line: 0\n");
}

} // namespace
