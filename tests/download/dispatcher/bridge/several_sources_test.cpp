/*
 * Downloads one file from an origin and several mirrors at once, and checks that the bridge shares
 * out the work, survives broken servers and keeps to the limit per host. The fixture's download
 * adds mirrors to the plain fake download; start_all hands all sources to the bridge, and
 * serve_all and finish then play the network and the timers. Tests break servers through
 * open_result, serves_ranges or is_down, and some call back into the bridge from on_call while it
 * is at work.
 */
#include "download/dispatcher/dispatcher_test.h"

namespace wendle {
namespace {

using stage = fake_pipe::stage;

// An origin, and mirrors on hosts of their own that allow one pipe each.
class several_sources : public dispatcher_test {
protected:
    struct download : fake_download {
        download(std::uint64_t size, std::size_t mirror_count) : fake_download(size) {
            for (std::size_t n = 0; n < mirror_count; ++n) add("mirror" + std::to_string(n));
        }

        // Only creates the mirror; the caller still has to give it to the bridge. The reference
        // stays valid when the vector grows, because the vector holds pointers.
        fake_resource& add(const std::string& host) {
            mirrors.push_back(platform::make_object<fake_resource>(*task, host, false));
            mirrors.back()->mode_value = 1;
            return *mirrors.back();
        }
        void start_all() {
            std::vector<IResource*> resources{origin.get()};
            for (const auto& mirror : mirrors) resources.push_back(mirror.get());
            bridge->AddResources(static_cast<std::uint32_t>(resources.size()), resources.data());
        }
        // Lets all pipes deliver, except those of servers that the test has put down.
        void serve_all(std::uint64_t most_bytes) {
            serve(most_bytes);
            // Walks over a copy of each list, since failing or delivering can make the bridge
            // close pipes and so change the list.
            for (const auto& mirror : mirrors)
                for (const auto& pipe : std::vector(mirror->pipes)) {
                    if (is_down(*mirror)) pipe->fail();
                    pipe->connect();
                    pipe->deliver(most_bytes);
                }
        }
        bool finish() {
            // The bound turns a download that hangs into a false result instead of an endless
            // loop.
            for (int round = 0; round < 200 && !task->complete(); ++round) {
                serve_all(MiB);
                pass_period();
            }
            return task->complete();
        }

        std::vector<com_ptr<fake_resource>> mirrors;
        std::function<bool(const fake_resource&)> is_down = [](const auto&) { return false; };
    };
};

TEST_F(several_sources, are_all_opened_at_once_and_each_as_often_as_it_allows) {
    download all(256 * MiB, 4);
    all.start_all();
    for (const auto& mirror : all.mirrors) EXPECT_EQ(mirror->pipes.size(), 1u);
    // The first byte tells the size, and further rounds let the origin reach its five pipes, while
    // the mirrors stay at the one they allow.
    for (int round = 0; round < 3; ++round) all.serve_all(1);
    EXPECT_EQ(all.origin->pipes.size(), 5u);
    for (const auto& mirror : all.mirrors) {
        ASSERT_EQ(mirror->pipes.size(), 1u);
        EXPECT_EQ(mirror->pipes[0]->now, stage::receiving);
        EXPECT_EQ(mirror->pipes[0]->opens, 1);
    }
    EXPECT_TRUE(all.finish());
}

TEST_F(several_sources, that_fail_do_not_keep_the_others_from_finishing) {
    for (const bool origin_is_down : {false, true}) {
        // Mirror 0 cannot be opened, mirror 1 drops its connections, mirror 2 ignores ranges and
        // mirror 3 works. With the origin down as well, the file must still be completed.
        download mixed(64 * MiB, 4);
        if (origin_is_down) mixed.origin->open_result = E_FAIL;
        mixed.mirrors[0]->open_result = E_FAIL;
        mixed.is_down = [&](const fake_resource& mirror) { return &mirror == mixed.mirrors[1].get(); };
        mixed.mirrors[2]->serves_ranges = false;
        mixed.start_all();
        EXPECT_TRUE(mixed.finish());
        EXPECT_FALSE(mixed.mirrors[3]->abandoned);

        // Makes the task incomplete again, so that the bridge goes on trying the broken mirrors
        // until it gives them up.
        mixed.task->missing = range(0, MiB);
        for (int period = 0; period < 1000 && !mixed.mirrors[1]->abandoned; ++period) {
            // The copied list keeps the pipe alive while its failure is handled.
            if (const auto pipes = mixed.mirrors[1]->pipes; !pipes.empty()) pipes[0]->fail();
            mixed.pass_period();
        }
        EXPECT_TRUE(mixed.mirrors[0]->abandoned);
        EXPECT_TRUE(mixed.mirrors[1]->abandoned);
    }
}

// The engine learns of a failure inside a connect step, and then often removes more than the one resource.
TEST_F(several_sources, may_all_be_abandoned_inside_a_connect_step) {
    download doomed(64 * MiB, 4);
    doomed.start_all();
    // Set after start_all, so the first opens succeed and only later ones fail.
    doomed.mirrors[0]->open_result = doomed.mirrors[1]->open_result = E_FAIL;
    // Abandon() calls this hook itself, so the flag is set before the bridge is called; otherwise
    // each resource abandoned here would start the fallback again.
    doomed.task->on_call = [&, has_fallen_back = false]() mutable {
        if (has_fallen_back || !(doomed.mirrors[0]->abandoned || doomed.mirrors[1]->abandoned)) return;
        has_fallen_back = true;
        doomed.bridge->AbandonOtherResources(doomed.origin.get());
    };
    // Mirror 3 has no fault of its own, so its being abandoned shows that the fallback has run.
    for (int period = 0; period < 1000 && !doomed.mirrors[3]->abandoned; ++period) {
        for (const std::size_t n : {0, 1})
            if (!doomed.mirrors[n]->pipes.empty()) com_ptr(doomed.mirrors[n]->pipes[0])->fail();
        doomed.pass_period();
    }
    for (const auto& mirror : doomed.mirrors) EXPECT_TRUE(mirror->abandoned && mirror->pipes.empty());
    // Leaves the origin as the only source that the test still serves.
    doomed.mirrors.clear();
    EXPECT_TRUE(doomed.finish());
}

TEST_F(several_sources, share_the_limit_of_their_host_with_all_tasks) {
    download crowded(256 * MiB, 1);
    crowded.start_all();
    for (int round = 0; round < 3; ++round) crowded.serve_all(1);
    ASSERT_EQ(crowded.origin->pipes.size(), 5u);
    // The origin has taken half of its host's ten.
    for (int n = 0; n < 6; ++n) crowded.bridge->AddResource(&crowded.add("origin"));
    // Mirror 0 has its own host, so mirrors 1 to 5 take the five places that are left and mirror 6
    // gets none. Removing mirror 3 frees a place for it at the next pass.
    EXPECT_EQ(crowded.mirrors[5]->pipes.size(), 1u);
    EXPECT_EQ(crowded.mirrors[6]->pipes.size(), 0u);
    crowded.bridge->RemoveResource(crowded.mirrors[3].get());
    crowded.pass_period();
    EXPECT_EQ(crowded.mirrors[6]->pipes.size(), 1u);
}

TEST_F(several_sources, divide_a_file_also_if_its_size_comes_with_another_range_dispatcher) {
    for (const bool plays : {false, true}) {
        download all(64 * MiB, 2);
        all.bridge->SetDispatchMode(plays, true);
        all.start_all();
        all.pipe(0).connect();
        for (const auto& mirror : all.mirrors) mirror->pipes.at(0)->connect();
        EXPECT_EQ(all.pipe(0).assigned, range());

        // The task gets its size without an answer from a pipe, and the mode changes before the
        // next pass, which then has to divide ranges handed out earlier.
        all.task->learn_size();
        all.bridge->SetTaskLinkRank(100);
        all.bridge->SetDispatchMode(0, true);
        all.pass_period();
        std::uint64_t assigned = 0;
        for (const auto& pipe : all.bridge->list_pipes()) assigned += pipe->ranges().assigned.total_length();
        // The parts must add up to the file exactly. Three pipes that each kept the whole file
        // would give 192 MiB.
        EXPECT_EQ(assigned, 64 * MiB);
    }
}

} // namespace
} // namespace wendle
