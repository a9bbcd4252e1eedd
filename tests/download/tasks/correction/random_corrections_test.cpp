// Downloads from servers that lie, waver and die. Each repetition plays others:
//   ferrant_tests --gtest_filter='*random_corrections*' --gtest_repeat=100 --gtest_shuffle
#include "download/tasks/correction/correction_test.h"
#include "platform/files/path.h"

namespace ferrant {
namespace {

// Seven whole blocks and a short eighth, hence the block numbers 0 to 7 in any_server.
constexpr std::uint64_t size = 7 * block + 1234;

class random_corrections : public correction_test, public testing::WithParamInterface<int> {
protected:
    random_corrections()
        : correction_test(
              {{"CFileIoSystemImp", "buffer_size", 1}, {"CFileIoSystemImp", "flush_threshold", 0}}) {}

    std::uint64_t below(std::uint64_t limit) { return random_() % limit; }

    // Half of the servers are honest. The others get each block wrong one time in three, or all of
    // them one time in five, and may waver or die as well.
    lying_server any_server() {
        lying_server server;
        if (below(2) == 0) return server;
        for (std::uint32_t i = 0; i < 8; ++i)
            if (below(3) == 0) server.wrong_blocks.insert(i);
        if (below(5) == 0) server.wrong_blocks = {0, 1, 2, 3, 4, 5, 6, 7};
        server.wavers = below(3) == 0;
        if (below(6) == 0) server.dies_after = below(size);
        return server;
    }
    correction_plan any_plan() {
        constexpr std::int32_t levels[] = {gcid_confirmed, gcid_from_one_server, gcid_from_several_servers};
        // Braces evaluate their initializers in order, so the level is always drawn before the
        // seed.
        correction_plan plan{.size = size, .gcid_level = levels[below(3)], .seed = random_()};
        for (std::uint64_t count = 1 + below(4); count > 0; --count) plan.servers.push_back(any_server());
        return plan;
    }

    // An honest origin that stays alive always leads to the right file, except that below level 90 a mirror
    // may be trusted before the origin has delivered anything.
    void expect_right_end(const correction_plan& plan) {
        SCOPED_TRACE(player->describe());
        if (player->end() == ending::failed) {
            // Failing is right only if the origin lies or dies, or if the level is too low.
            EXPECT_TRUE(!plan.servers.front().is_honest() || plan.gcid_level < gcid_from_one_server);
            return;
        }
        const std::string file = content_on_disk(platform::native_path(plan.folder + plan.name).value());
        const std::optional<std::size_t> trusted = player->settled_on();
        // If the task has settled on no server, the file must be the true content, which a default
        // server without wrong blocks stands for.
        const lying_server expected = trusted ? plan.servers[*trusted] : lying_server();
        // Counted from 1, since an XOR with 0 would leave the wrong blocks right.
        const char number = static_cast<char>(trusted.value_or(0) + 1);
        // A wavering server sends other wrong bytes each time, so there is no copy to compare
        // with.
        EXPECT_TRUE(expected.wavers || file == read_from(expected, number, content, {0, size}, block));
    }

private:
    // Without shuffling this is 0 and the same seeds are played each time. With a random seed of
    // 5, parameter 3 gives 5003, so repetitions do not overlap.
    const int repetition_ = GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed() : 0;
    std::mt19937_64 random_{static_cast<std::uint64_t>(GetParam() + 1000 * repetition_)};
};

TEST_P(random_corrections, end_in_the_right_file_or_fail) {
    correction_plan plan = any_plan();
    plan.folder = folder.path("");
    play(plan);
    expect_right_end(plan);
}

TEST_P(random_corrections, do_so_after_a_crash) {
    correction_plan plan = any_plan();
    plan.folder = folder.path("");
    start(plan);
    // May exceed the file size, as corrections fetch bytes again. If the download ends first,
    // there is no crash and its own end is checked.
    const std::uint64_t crash_after = below(2 * size);
    play_until([&] {
        if (player->end() != ending::none) return true;
        // Before the data file exists there would be nothing to copy.
        if (player->received_bytes() < crash_after || !player->task().files().file().is_created())
            return false;
        plan.folder = copy_after_crash(plan.name);
        // The assignment also yields true, which ends the wait. The plan now names the copied
        // folder, where the second run starts.
        return plan.continued = true;
    });
    if (plan.continued) play(plan);
    expect_right_end(plan);
}

INSTANTIATE_TEST_SUITE_P(seeds, random_corrections, testing::Range(0, 12));

} // namespace
} // namespace ferrant
