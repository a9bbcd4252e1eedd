// Whatever the engine does on the way, fetching what is missing ends in the right file.
#include "download/tasks/data_file/task_test.h"

#include <random>
#include <thread>

namespace ferrant {
namespace {

// Nine full blocks and a short tenth, so block numbers run from 0 to 9 and the last block is cut
// at the end of the file.
constexpr std::uint64_t size = 9 * block + 1234;

// The parameter seeds the generator, so a seed gives the same draws again, though the timing of
// the disk may still differ.
class random_steps : public task_test, public testing::WithParamInterface<int> {
protected:
    random_steps()
        : task_test({{"CFileIoSystemImp", "buffer_size", 1}, {"CFileIoSystemImp", "flush_threshold", 0}}) {}

    std::uint64_t below(std::uint64_t limit) { return random_() % limit; }
    std::string any_source() { return std::to_string(below(3)); }
    // The start lies below the size and the length is 1 to 2 * block before the cut, so the range
    // is never empty.
    range any_range() { return range::intersection({below(size), 1 + below(2 * block)}, {0, size}); }
    range any_block() { return range::intersection({below(10) * block, block}, {0, size}); }

    // None of these makes a wrong byte count as received.
    void take_any_step() {
        // The random arguments are drawn inside the lambdas, so only the chosen step uses up
        // numbers. The known size becomes 0, half or all of size, with or without two blocks more,
        // so it is often wrong on purpose.
        const std::function<void()> steps[] = {
            [&] { files().flush(); },
            [&] { files().discard_ranges(any_range()); },
            [&] { files().hold_range(any_block()); },
            [&] { files().discard_range(any_block()); },
            [&] { files().settle_receivers(); },
            [&] { files().drop_sources({any_source()}); },
            [&] { files().keep_only_source(any_source()); },
            [&] { files().set_known_size(below(3) * size / 2 + below(2) * 2 * block); },
            [&] { files().set_block_size(below(2) << 28); },
            [&] { files().set_name("file " + any_source()); },
            [&] { apply_right_bcids(size); },
            [&] { files().discard_hub_bcids(); },
            [&] { below(4) == 0 ? files().reset_files() : files().save(); },
        };
        // About half the steps write right bytes, so that the other steps have something to act
        // on.
        if (below(2) == 0) return write(any_range(), any_source());
        steps[below(std::size(steps))]();
    }

    // The order matters: the files must exist and the writes be done before the task is replaced,
    // and failures must be looked for before new_task clears the messages.
    void stop_and_continue() {
        run([&] { write(any_range()); }); // the files of a task that was reset are made ready
        wait_until([&] { return !files().is_creation_pending(); });
        drain();
        expect_no_failure();
        // An earlier step may have renamed the file, while new_task starts again with "file".
        // Without the name the progress would not be found.
        std::string name;
        run([&] { name = task->info.file_info_ptr()->get_file_name(); });
        new_task();
        run([&] {
            task->info.file_info_ptr()->set_file_name(name);
            task->parameters.is_continued_task = true;
            ASSERT_EQ(files().open_continued_task(), no_task_error);
            files().new_bcid_operation();
        });
    }

    void expect_no_failure() {
        run([&] {
            for (const engine_message& message : messages) EXPECT_EQ(message.argument, no_task_error);
        });
    }

private:
    std::mt19937_64 random_{static_cast<std::uint64_t>(GetParam())};
};

TEST_P(random_steps, end_in_the_right_file) {
    create(size);
    for (int turn = 0; turn < 60; ++turn) {
        run([&] {
            for (std::uint64_t steps = below(6); steps > 0; --steps) take_any_step();
        });
        // The sleep is on the test's thread, so the frame goes on working meanwhile.
        if (below(8) == 0) std::this_thread::sleep_for(std::chrono::milliseconds(2)); // some transfers end
        if (below(20) == 0) stop_and_continue();
    }
    // The random steps may have left a wrong size, block size or name, so these are set before the
    // rest is fetched.
    run([&] {
        files().reset_receivers(true);
        files().set_known_size(size);
        files().set_block_size(size);
        files().set_name("final");
        files().discard_ranges(range(0, 1)); // so that only a completion from now on is a true one
    });
    settle();
    expect_no_failure();
    // An old completion message would satisfy expect_completion too early, so the list is emptied
    // first. The missing ranges are taken once, before the writes change them.
    run([&] {
        messages.clear();
        const range_queue fetch = missing_ranges();
        for (const range& r : fetch.ranges()) write(r);
    });
    expect_completion(size, "final");
    EXPECT_THAT(names(), testing::ElementsAre("final"));
}

// The end of Range is excluded, so the seeds are 0 to 11.
INSTANTIATE_TEST_SUITE_P(seeds, random_steps, testing::Range(0, 12));

} // namespace
} // namespace ferrant
