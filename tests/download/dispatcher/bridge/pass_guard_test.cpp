/*
 * Checks that work requested from inside a running pass or connect step waits until that work is
 * done, is merged when requested repeatedly, and does not stay blocked after an exception.
 */
#include "download/dispatcher/bridge/pass_guard.h"

#include <gtest/gtest.h>
#include <utility>

namespace wendle {
namespace {

// In these scripts "p" is a pass and "s" a connect step.
TEST(pass_guard, what_is_requested_inside_follows_as_its_own_kind) {
    struct {
        char outer;
        std::string nested, runs;
    } const cases[] = {
        {'p', "", "p"},   {'p', "p", "pp"},   {'p', "ppp", "ppp"}, {'p', "s", "ps"},
        {'s', "p", "sp"}, {'s', "sss", "ss"}, {'s', "sp", "sps"},
    };
    for (auto [outer, nested, expected] : cases) {
        std::string runs;
        std::function<void(char)> request;
        const auto work = [&, &nested = nested](char kind) {
            // Emptied first, so only the outer run makes requests. Its letter is added after them,
            // so a nested step that ran at once would give "sp" instead of "ps".
            for (const char inner : std::exchange(nested, {})) request(inner);
            runs += kind;
        };
        pass_guard guard([&] { work('p'); }, [&] { work('s'); });
        request = [&](char kind) {
            kind == 'p' ? guard.run_pass([&] { work('p'); }) : guard.run_connect_step();
        };
        request(outer);
        EXPECT_EQ(runs, expected);
    }
}

TEST(pass_guard, is_free_again_after_a_pass_ran_out_of_memory) {
    int steps = 0;
    pass_guard guard([] {}, [&] { ++steps; });
    EXPECT_THROW(guard.run_pass([] { throw std::bad_alloc(); }), std::bad_alloc);
    // A guard still marked busy would leave the step unrun.
    guard.run_connect_step();
    EXPECT_EQ(steps, 1);
}

} // namespace
} // namespace wendle
