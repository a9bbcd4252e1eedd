/*
 * Runs the dispatch plan on 2000 made-up tasks and looks for broken rules instead of particular
 * results. random_task fills a pass_inputs from one seed: first the file size, then ranges and
 * wrong blocks within it, then the pipes of each source. The test takes the inputs out, plans them
 * with dispatching off and on, and checks that no assignment ends past the file.
 */
#include "download/dispatcher/normal/dispatch_plan.h"

#include <gtest/gtest.h>

#include <random>

namespace wendle {
namespace {

using plugin_support::range;
using plugin_support::range_queue;

constexpr std::uint64_t error_block = 4096;

// Makes up tasks whose servers, streams and peers are in any state that real ones can be in.
class random_task {
public:
    // The size is drawn below a random power of two, up to 2^30, so that small files are common
    // too. It is at least 1, because part_of cannot work on an empty file.
    explicit random_task(unsigned seed) : random_(seed), size_(1 + below(std::uint64_t{1} << below(31))) {
        inputs.file_size = size_;
        inputs.undownloaded = some_ranges(20);
        inputs.priority = some_ranges(3);
        inputs.rare = some_ranges(3);
        if (one_in(4)) inputs.reassign_ranges = some_ranges(2);
        if (one_in(2)) inputs.block_size = 1u << below(20);
        if (one_in(3)) add_wrong_blocks();
        const bool has_peers = one_in(2);
        for (auto source = 1 + below(5); source > 0; --source) add_source(source, has_peers && one_in(2));
    }

    pass_inputs inputs;

private:
    std::uint64_t below(std::uint64_t end) { return random_() % end; }
    bool one_in(std::uint64_t count) { return below(count) == 0; }
    // Never returns an empty range. whole must not be empty either, or below would divide by zero.
    // For whole = (0, 10) and pos = 7, the length is 1 to 3.
    range part_of(range whole) {
        const std::uint64_t pos = whole.pos() + below(whole.length());
        return {pos, 1 + below(whole.end() - pos)};
    }
    range_queue some_ranges(std::uint64_t most) {
        range_queue ranges;
        for (auto count = below(most + 1); count > 0; --count) ranges.add_range(part_of({0, size_}));
        return ranges;
    }

    void add_wrong_blocks() {
        const range file(0, size_);
        for (std::uint64_t pos = 0; pos < size_ && inputs.error_list.size() < 10;
             pos += error_block * (1 + below(5)))
            inputs.error_list.push_back(range::intersection({pos, error_block}, file));
        // The block at 8192 has number 2, so pipe 1 gives 3 % 3 = 0 and may not correct it.
        // Nothing is captured, so the inputs can outlive the random_task.
        inputs.may_correct = [](const range& block, std::size_t pipe) {
            return (block.pos() / error_block + pipe) % 3 != 0;
        };
    }

    // The pipes of a server have the same part of the file. It may be shorter than when they got their work,
    // because an answer has just named another size.
    void add_source(std::uint64_t number, bool is_peer) {
        const range window = one_in(2) ? range(0, size_) : part_of({0, size_});
        const range offered = one_in(3) ? range(window.pos(), 1 + below(window.length())) : window;
        const bool has_ranges = is_peer || !one_in(8);
        for (auto count = is_peer ? 1 : 1 + below(6); count > 0; --count) {
            pipe_snapshot& pipe = inputs.pipes.emplace_back();
            pipe.source = std::to_string(number);
            pipe.is_peer = is_peer;
            pipe.ready = has_ranges;
            if (!one_in(3)) pipe.speed = static_cast<std::uint32_t>(below(1 << 20));
            if (!one_in(3)) pipe.connect_time = static_cast<std::uint32_t>(below(3000));
            if (one_in(6)) continue; // it is closed
            pipe.own_ranges = is_peer ? some_ranges(10) : offered;
            if (is_peer)
                pipe.own_ranges.intersect_to(some_ranges(3), pipe.current_ranges);
            else if (one_in(2))
                pipe.current_ranges = part_of(window);
            // A server's pipe with work stands at the start of it, an idle one anywhere in the
            // window, even past what is now offered.
            if (!is_peer && !one_in(3))
                pipe.position = (pipe.at_work() ? pipe.current_ranges.span() : part_of(window)).pos();
        }
    }

    // Must be declared before size_, whose initial value is drawn from it.
    std::mt19937 random_;
    const std::uint64_t size_;
};

// The pass checks itself; see file_pass.cpp and segment_map.cpp.
TEST(dispatch_plan, keeps_its_rules_whatever_the_pipes_are_at) {
    for (unsigned seed = 0; seed < 2000; ++seed) {
        // Names the seed when a check fails, so that the same task can be made again.
        SCOPED_TRACE(seed);
        const pass_inputs task = random_task(seed).inputs;
        for (const bool dispatch_enabled : {false, true})
            for (const assignment& given : plan_pass(task, {.dispatch_enabled = dispatch_enabled}))
                ASSERT_TRUE(given.ranges.ranges().empty() || given.ranges.span().end() <= task.file_size);
    }
}

} // namespace
} // namespace wendle
