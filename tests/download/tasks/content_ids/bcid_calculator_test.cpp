#include "download/tasks/content_ids/bcid_calculator.h"

#include "download/tasks/content_ids/sample_file.h"
#include "download/tasks/frame_test.h"

#include <cstring>
#include <numeric>

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum bcid_calculator::run_result;

constexpr std::uint64_t block = min_block_size;

// A disk cache whose cached ranges the test decides.
struct scripted_cache final : block_reader {
    std::uint32_t read_now(void* buffer, range wanted) override {
        if (!valid.contains(wanted)) return not_valid;
        range found;
        if (!cached.first_overlap(wanted, found) || found.pos() != wanted.pos()) return 0;
        std::memcpy(buffer, &content[found.pos()], found.length());
        return static_cast<std::uint32_t>(found.length());
    }

    std::string content = sample_file(1'000'000);
    range_queue valid{range()};
    range_queue cached{range()};
};

class bcid_calculator_test : public frame_test, private plugin_support::asyn_io_handler {
protected:
    bcid_calculator_test() {
        calculator.get_bcids().set_block_size(block);
        calculator.set_transfer(&cache);
        run([&] { operation_ = create_operation(0); });
    }
    ~bcid_calculator_test() override {
        run([&] { delete_all_operations(); });
    }

    bool start(const std::vector<std::uint32_t>& blocks = {}) {
        calculator.add_blocks(blocks);
        const bool started = calculator.start(cache.content.size(), operation_);
        calculator.pump();
        return started;
    }

    // Returns the blocks in the list, after checking their BCIDs.
    std::vector<std::uint32_t> blocks_of(const bcids_info& bcids) const {
        std::vector<std::uint32_t> blocks;
        for (const auto& [index, bcid] : bcids) {
            const std::uint64_t size = calculator.get_bcids().block_size();
            const std::string bytes = cache.content.substr(index * size, size);
            EXPECT_EQ(bcid, sha1_buffer(bytes.data(), bytes.size())) << "block " << index;
            blocks.push_back(index);
        }
        return blocks;
    }
    std::vector<std::uint32_t> calculated() const { return blocks_of(calculator.get_bcids()); }

    scripted_cache cache;
    bcid_calculator calculator;
    std::vector<std::int32_t> results;

private:
    void on_io_complete(plugin_support::asyn_io_operation* operation) override {
        std::uint32_t bytes = 0;
        operation->get()->GetIoResult(&results.emplace_back(), &bytes);
        calculator.clear_operation();
    }

    plugin_support::asyn_io_operation* operation_ = nullptr;
};

TEST_F(bcid_calculator_test, hashes_cached_blocks_at_once_and_posts_once_for_each_run) {
    run([&] {
        EXPECT_FALSE(start());
        EXPECT_TRUE(start({3, 0}));
        EXPECT_FALSE(start({1}));
        EXPECT_THAT(blocks_of(calculator.take_new_bcids()), ElementsAre(0, 1, 3));
    });
    run([&] { EXPECT_TRUE(start({2})); });
    EXPECT_THAT(blocks_of(calculator.take_new_bcids()), ElementsAre(2));
    EXPECT_THAT(calculated(), ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(results, ElementsAre(run_succeeded, run_succeeded));
}

TEST_F(bcid_calculator_test, goes_on_with_a_block_when_its_rest_becomes_readable) {
    cache.cached = range(0, 100'000);
    run([&] { start({0}); });
    cache.cached = range(100'000, block);
    run([&] { calculator.on_data_readable(range(100'001, block)); });
    EXPECT_THAT(results, IsEmpty());
    run([&] { calculator.on_data_readable(range(98'304, block)); });
    EXPECT_THAT(results, ElementsAre(run_succeeded));
    EXPECT_THAT(calculated(), ElementsAre(0));
}

TEST_F(bcid_calculator_test, hashes_new_blocks_while_an_old_one_comes_from_the_disk) {
    cache.cached = range(100, 3 * block);
    run([&] {
        start({0});
        start({1, 2});
    });
    EXPECT_THAT(calculated(), ElementsAre(1, 2));
    cache.cached = range();
    run([&] { calculator.on_data_readable(range(0, block)); });
    EXPECT_THAT(calculated(), ElementsAre(0, 1, 2));
    EXPECT_THAT(results, ElementsAre(run_succeeded));
}

TEST_F(bcid_calculator_test, keeps_a_block_that_failed_and_drops_one_that_is_not_valid) {
    cache.valid = range(block, 2 * block);
    cache.cached = range(block, 4096);
    run([&] {
        start({0, 1, 2});
        calculator.on_read_failed(range(2 * block, block), 1117); // another reader's
    });
    EXPECT_THAT(results, IsEmpty());
    run([&] { calculator.on_read_failed(range(block, block), 1117); });
    cache.cached = range();
    run([&] { start(); });
    EXPECT_THAT(results, ElementsAre(run_failed, run_succeeded));
    EXPECT_THAT(calculated(), ElementsAre(1, 2));
}

TEST_F(bcid_calculator_test, stop_and_reset_post_only_a_run_that_was_not_posted) {
    run([&] {
        start({0});
        calculator.stop();
        calculator.reset();
    });
    cache.cached.clear();
    run([&] {
        start({1});
        calculator.reset();
        calculator.stop();
    });
    run([&] { calculator.stop(); });
    EXPECT_THAT(results, ElementsAre(run_succeeded, run_reset));
    EXPECT_THAT(calculated(), IsEmpty());
    EXPECT_EQ(calculator.pending_count(), 0);
}

TEST_F(bcid_calculator_test, forgets_discarded_blocks_wherever_they_are) {
    cache.cached = range(0, block + 4096);
    run([&] {
        start({0, 1, 2, 3});
        calculator.forget_blocks(range(block - 1, block + 2));
    });
    EXPECT_THAT(results, ElementsAre(run_succeeded)); // it does not wait for the discarded bytes
    cache.content[block] ^= 1;
    cache.cached = range();
    run([&] { start({1}); });
    EXPECT_THAT(blocks_of(calculator.take_new_bcids()), ElementsAre(1, 3));
}

TEST_F(bcid_calculator_test, takes_a_new_file_size_during_a_run) {
    cache.cached = range(3 * block, 8192);
    run([&] {
        start({3});
        cache.content.resize(3 * block + 5000);
        calculator.set_file_size(cache.content.size());
    });
    run([&] { start({4}); }); // behind the end
    EXPECT_THAT(calculated(), ElementsAre(3));
    EXPECT_EQ(calculator.pending_count(), 0);
}

TEST_F(bcid_calculator_test, continues_with_the_stored_bcids_of_finished_blocks) {
    run([&] { start({0, 1}); });
    calculator.take_new_bcids();
    calculator.set_pending_blocks({1, 2});
    EXPECT_THAT(blocks_of(calculator.take_new_bcids()), ElementsAre(1));
    EXPECT_EQ(calculator.pending_count(), 1);
    run([&] { start(); });
    EXPECT_THAT(calculated(), ElementsAre(1, 2));
}

TEST_F(bcid_calculator_test, leaves_the_frame_thread_between_parts_of_a_long_queue) {
    std::vector<std::uint32_t> blocks(40);
    std::iota(blocks.begin(), blocks.end(), 0);
    cache.content.resize(blocks.size() * block);
    run([&] { start(blocks); });
    EXPECT_GT(calculator.pending_count(), 0);
    for (bool started = true; started;) run([&] { started = start(); });
    EXPECT_EQ(calculated(), blocks);
}

TEST_F(bcid_calculator_test, treats_a_block_on_the_other_thread_as_if_it_were_hashed_already) {
    cache.content = sample_file(3 * max_block_size);
    const struct {
        const char* name;
        std::function<void()> meanwhile;
        std::vector<std::uint32_t> expected;
    } cases[] = {
        {"nothing", [] {}, {0}},
        {"more blocks", [&] { start({2, 1}); }, {0, 1, 2}},
        {"a discard", [&] { calculator.forget_blocks(range(5, 1)); }, {}},
        {"a reset", [&] { calculator.reset(); }, {}},
    };
    for (const auto& [name, meanwhile, expected] : cases) {
        SCOPED_TRACE(name);
        results.clear();
        run([&] {
            calculator.reset();
            calculator.get_bcids().set_block_size(max_block_size);
            start({0});
            meanwhile();
            EXPECT_EQ(blocks_of(calculator.take_new_bcids()), expected);
        });
        EXPECT_THAT(results, ElementsAre(run_succeeded));
        EXPECT_EQ(calculated(), expected);
    }
}

TEST_F(bcid_calculator_test, ends_the_run_from_the_other_thread_when_nobody_waits_for_it) {
    cache.content = sample_file(max_block_size);
    calculator.get_bcids().set_block_size(max_block_size);
    run([&] { start({0}); });
    for (bool is_running = true; is_running;) run([&] { is_running = calculator.is_running(); });
    EXPECT_THAT(results, ElementsAre(run_succeeded));
    EXPECT_THAT(calculated(), ElementsAre(0));
}

} // namespace
} // namespace ferrant
