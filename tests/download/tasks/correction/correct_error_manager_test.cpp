// Which sources correct a block, and how a task ends when the hub and its sources do not agree.
#include "download/tasks/correction/correction_test.h"
#include "download/tasks/correction/played_peer.h"

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::uint64_t size = 3 * block + 1234;
constexpr range block_0(0, block), block_1(block, block), last_block = range::between(3 * block, size);
const std::set<std::uint32_t> everywhere{0, 1, 2, 3};

// Downloads in which the dispatcher does what it likes.
class corrections : public correction_test {
protected:
    std::string right_file() const { return content.copy({0, size}); }
    std::string version_of(const lying_server& server, char number) const {
        return read_from(server, number, content, {0, size}, block);
    }
};

TEST_F(corrections, of_a_lying_mirror_end_in_the_right_file) {
    for (const std::int32_t level : {gcid_confirmed, gcid_from_one_server, gcid_from_several_servers}) {
        SCOPED_TRACE(level);
        const std::string name = std::to_string(level);
        EXPECT_EQ(
            play({.name = name, .size = size, .gcid_level = level, .servers = {{}, {{1, 3}}, {everywhere}}}),
            ending::completed);
        EXPECT_TRUE(file_on_disk(name) == right_file());
    }
}

TEST_F(corrections, fail_when_every_source_is_wrong) {
    EXPECT_EQ(play({.size = size, .servers = {{{2}}, {{2}}, {{1, 2}}}}), ending::failed);
    EXPECT_TRUE(player->has_given(verdict::hopeless));
}

TEST_F(corrections, believe_an_origin_that_always_sends_the_same) {
    const lying_server origin{everywhere};
    EXPECT_EQ(play({.size = size, .gcid_level = gcid_from_one_server, .servers = {origin}}),
              ending::completed);
    EXPECT_EQ(player->settled_on(), 0);
    EXPECT_TRUE(file_on_disk() == version_of(origin, 1));
}

TEST_F(corrections, do_without_an_origin_that_wavers) {
    const lying_server origin{everywhere, true};
    EXPECT_EQ(play({.name = "alone", .size = size, .gcid_level = gcid_from_one_server, .servers = {origin}}),
              ending::failed);
    run([&] { EXPECT_TRUE(player->task().files().is_origin_failed()); });
    EXPECT_EQ(play({.size = size, .gcid_level = gcid_from_one_server, .servers = {origin, {}}}),
              ending::completed);
    EXPECT_TRUE(file_on_disk() == right_file());
}

// Single steps, in which the test writes what the servers would.
class correction_steps : public correction_test {
protected:
    void start_steps(correction_plan plan) {
        plan.size = size;
        plan.opens_pipes = false;
        start(std::move(plan));
        run([&] { files().write({{0, 0}, ""}, ""); });
        host.wait_until([&] { return files().file().is_created(); });
    }
    void write(std::size_t server, range r) {
        run([&] { player->write(server, r); });
    }
    // Waits until the condition holds on the frame thread, without the engine's timers.
    void wait_for_failures(std::uint32_t count) {
        host.wait_until([&] { return corrector().failed_checks() == count; });
    }

    data_file_manager& files() { return player->task().files(); }
    correct_error_manager& corrector() { return player->corrector(); }
    // Returns whether an idle pipe of the server may fetch the block.
    bool may_correct(std::size_t server, range r) {
        com_ptr<server_pipe> pipe;
        run([&] {
            pipe = player->make_pipe(player->resource(server));
            pipe->Open();
        });
        host.wait_until([&] {
            range_queue available;
            plugin_support::CRangesSetter setter(&available);
            pipe->GetCanDownloadRanges(&setter);
            return available.contains(r);
        });
        bool allowed = false;
        run([&] {
            allowed = corrector().may_correct(r, *pipe);
            pipe->Close();
            pipe = nullptr;
        });
        return allowed;
    }
    range_queue missing() {
        range_queue ranges;
        plugin_support::CRangesSetter setter(&ranges);
        std::uint64_t file_size = 0;
        run([&] { files().GetUndownloadRanges(&setter, &file_size); });
        return ranges;
    }
};

TEST_F(correction_steps, exclude_who_has_delivered_the_whole_block_wrong) {
    start_steps({.servers = {{}, {{1, 3}}, {{3}}}});
    write(1, {0, block + 1000});
    write(0, {block + 1000, block - 1000});
    wait_for_failures(1);
    EXPECT_FALSE(may_correct(0, block_0));
    EXPECT_TRUE(may_correct(0, block_1));
    EXPECT_TRUE(may_correct(1, block_1)); // it is not certain who was wrong
    EXPECT_EQ(missing(), range::between(block, size));

    write(1, block_1);
    wait_for_failures(2);
    EXPECT_FALSE(may_correct(1, block_1));
    write(1, {block, 2 * block}); // was under way, and reaches into the next block
    wait_for_failures(3);
    write(0, block_1);
    write(2, last_block);
    wait_for_failures(4);
    run([&] { EXPECT_THAT(corrector().get_correcting_ranges(), ElementsAre(last_block)); });
    EXPECT_FALSE(may_correct(2, last_block));
    write(0, last_block);
    EXPECT_EQ(play_to_the_end(), ending::completed);
}

TEST_F(correction_steps, keep_a_block_that_another_source_has_corrected_first) {
    start_steps({.servers = {{}, {{0}}}});
    write(1, block_0);
    wait_for_failures(1);
    run([&] {
        player->write(1, {0, block - 1});
        player->write(0, block_0);
        player->write(1, {block - 1, 1});
    });
    wait_for_failures(2);
    run([&] { EXPECT_THAT(corrector().get_correcting_ranges(), IsEmpty()); });
    EXPECT_EQ(missing(), range::between(block, size));
}

TEST_F(correction_steps, drop_a_source_with_all_that_nobody_has_verified) {
    plugin_support::module_setting.set_int64("resource", "max_server_error_blocks", 2);
    start_steps({.servers = {{}, {{0, 1}}}});
    write(1, {3 * block, 100});
    write(1, {2 * block, block});
    write(1, block_0);
    wait_for_failures(1);
    EXPECT_EQ(missing(), range_queue({block_0, block_1, range::between(3 * block + 100, size)}));
    write(1, block_1);
    wait_for_failures(2);
    EXPECT_EQ(missing(), range_queue({block_0, block_1, last_block}));
    run([&] {
        EXPECT_FALSE(player->resource(1).is_active());
        EXPECT_TRUE(corrector().can_continue());
        player->resource(0).Abandon();
        EXPECT_FALSE(corrector().can_continue());
    });
}

TEST_F(correction_steps, tolerate_the_only_wrong_block_of_a_complete_media_file) {
    const struct {
        const char* name;
        std::set<std::uint32_t> wrong_blocks;
        ending end;
    } cases[] = {
        {"film.avi", {1}, ending::completed},
        {"two.avi", {0, 1}, ending::failed},
        {"archive.zip", {1}, ending::failed},
    };
    for (const auto& [name, wrong_blocks, end] : cases) {
        SCOPED_TRACE(name);
        start_steps({.name = name, .servers = {{wrong_blocks}}});
        write(0, {0, size});
        EXPECT_EQ(play_to_the_end(), end);
    }
}

TEST_F(correction_steps, ask_all_sources_then_servers_then_the_origin) {
    plugin_support::module_setting.set_int64("corrector", "max_server_correct_count", 2);
    start_steps({.gcid_level = gcid_from_several_servers, .servers = {{}, {}}});
    const auto peer = platform::make_object<played_peer>();
    run([&] { player->dispatcher().AddResource(peer.get()); });
    for (std::uint32_t failures = 1; failures <= 3; ++failures) {
        run([&] { files().write({block_0, std::string(block, 'x').data()}, played_peer::text); });
        wait_for_failures(failures);
        EXPECT_TRUE(may_correct(0, block_0));
        EXPECT_EQ(may_correct(1, block_0), failures < 3);
    }
    EXPECT_EQ(peer->error_blocks, 3);
}

// What a task has settled on must hold after a crash, or the bytes of several sources would be mixed.
TEST_F(correction_steps, settle_on_one_source_also_after_a_crash) {
    for (const std::size_t trusted : {0, 1}) {
        SCOPED_TRACE(trusted);
        const std::string name = std::to_string(trusted);
        correction_plan plan{
            .name = name, .gcid_level = gcid_from_several_servers, .servers = {{{2}}, {{1}}}};
        start_steps(plan);
        write(0, block_0);
        write(1, last_block);
        if (trusted == 1) run([&] { player->resource(0).Abandon(); });
        write(1, block_1);
        host.wait_until([&] {
            if (!player->settled_on()) return false;
            plan.folder = copy_after_crash(name);
            return true;
        });
        EXPECT_EQ(player->settled_on(), trusted);
        EXPECT_EQ(missing().intersects(block_0), trusted == 1);
        EXPECT_EQ(missing().intersects(last_block), trusted == 0);

        plan.size = size;
        plan.continued = true;
        EXPECT_EQ(play(plan), ending::completed);
        EXPECT_TRUE(file_on_disk("crashed/" + name) == read_from(plan.servers[trusted],
                                                                 static_cast<char>(trusted + 1), content,
                                                                 {0, size}, block));
    }
}

} // namespace
} // namespace ferrant
