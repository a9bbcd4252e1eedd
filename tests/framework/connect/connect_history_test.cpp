/*
 * Checks how the latest outcome of a connect becomes a score for its host and port, with 200 as
 * the longest time that counts as fast, and how best and choose pick from a list of addresses by
 * these scores.
 */
#include "framework/connect/connect_history.h"

#include <gtest/gtest.h>
#include <vector>

namespace framework {
namespace {

TEST(connect_history, prefers_addresses_that_succeeded) {
    connect_history history(200);
    EXPECT_EQ(history.score("new", 80), 50);
    // A success in no time scores 90 and one at the limit of 200 still 80, but 201 drops to 20,
    // below the 50 of an unknown address. A failure gives 0.
    history.succeeded("host", 80, 0);
    EXPECT_EQ(history.score("host", 80), 90);
    EXPECT_EQ(history.score("host", 81), 50);
    history.succeeded("host", 80, 200);
    EXPECT_EQ(history.score("host", 80), 80);
    history.succeeded("host", 80, 201);
    EXPECT_EQ(history.score("host", 80), 20);
    history.failed("host", 80);
    EXPECT_EQ(history.score("host", 80), 0);
}

TEST(connect_history, begins_with_the_best_address) {
    connect_history history(200);
    const std::vector<std::string> addresses{"silent", "one", "other"};
    // All three score 50, and the first of equals wins. After the failure of "silent" the same
    // rule picks "one".
    EXPECT_EQ(history.best(addresses, 80), 0u);
    history.failed("silent", 80);
    EXPECT_EQ(history.best(addresses, 80), 1u);
    history.succeeded("other", 80, 100);
    EXPECT_EQ(history.best(addresses, 80), 2u);
}

TEST(connect_history, replaces_the_random_choice_with_the_first_better_address) {
    connect_history history(200);
    const std::vector<std::string> addresses{"new", "fast", "slow"};
    history.succeeded("fast", 80, 0);
    history.succeeded("slow", 80, 500);
    // The last argument is the index chosen at random. "slow" scores 20, so it gives way to "new"
    // with 50, the first better one, and not to "fast", the best.
    EXPECT_EQ(history.choose(addresses, 80, 2), 0u);
    EXPECT_EQ(history.choose(addresses, 80, 1), 1u);
    // "new" stays the choice although "fast" scores higher.
    EXPECT_EQ(history.choose(addresses, 80, 0), 0u);
}

} // namespace
} // namespace framework
