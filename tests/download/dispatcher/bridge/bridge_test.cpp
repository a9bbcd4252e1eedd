/*
 * Drives a real dispatcher bridge with fake tasks, resources and pipes, and checks what can be
 * observed from outside: which resources and pipes remain, and which weight, speed and period are
 * reported. The tests move a download along by hand, with start and deliver for the network and
 * pass_period for the timers, and then read the fakes' own state. The last part plays random
 * engine and network actions, some nested inside the bridge's callbacks, and then requires that
 * the download still ends and leaves no pipe, library lock or host count behind.
 */
#include "download/dispatcher/dispatcher_test.h"
#include "download/dispatcher/wrappers/host_manager.h"
#include "plugin_support/ranges/list_setters.h"

#include <random>

namespace wendle {
namespace {

using stage = fake_pipe::stage;
using bridge = dispatcher_test;

std::vector<resource_handle> resources_of(IDispatcherBridge& bridge) {
    std::vector<resource_handle> handles;
    plugin_support::CResourcesSetter setter(&handles);
    bridge.GetResources(&setter);
    return handles;
}

TEST_F(bridge, resources_leave_with_their_pipes) {
    struct {
        HRESULT (IDispatcherBridge::*call)(IResource*);
        bool names_the_one_that_stays, abandons;
    } const cases[] = {
        {&IDispatcherBridge::RemoveResource, false, false},
        {&IDispatcherBridge::AbandonResource, false, true},
        {&IDispatcherBridge::KeepOnlyResource, true, false},
        {&IDispatcherBridge::AbandonOtherResources, true, true},
    };
    for (const auto& [call, names_the_one_that_stays, abandons] : cases) {
        fake_download download(MiB);
        const auto mirror = platform::make_object<fake_resource>(*download.task, "mirror", false);
        // The mirror is listed twice, yet a single removal has to leave the origin alone in the
        // list.
        IResource* const resources[] = {download.origin.get(), mirror.get(), mirror.get()};
        download.bridge->AddResources(3, resources);
        // Held here because ClosePipe takes the pipe out of the mirror's list, while the checks
        // below still read it.
        const com_ptr<fake_pipe> pipe = mirror->pipes.at(0);

        // The second call meets a resource that is already gone, and must still return S_OK and
        // leave the outcome as it was.
        for (int again = 0; again < 2; ++again)
            EXPECT_EQ((*download.bridge.*call)(resources[names_the_one_that_stays ? 0 : 1]), S_OK);
        EXPECT_THAT(resources_of(*download.bridge),
                    testing::ElementsAre(reinterpret_cast<resource_handle>(resources[0])));
        EXPECT_EQ(download.bridge->pipe_count(), 1u);
        EXPECT_EQ(mirror->abandoned, abandons);
        EXPECT_EQ(pipe->now, stage::closed);
        EXPECT_FALSE(pipe->advised());
        EXPECT_EQ(host_manager::instance().count("mirror"), 0);
    }
}

TEST_F(bridge, a_detached_pipe_runs_on_and_can_be_adopted) {
    fake_download download(MiB), stranger(MiB);
    download.start();
    fake_pipe& pipe = download.pipe(0);
    download.bridge->DetachPipe(&pipe);
    EXPECT_EQ(pipe.now, stage::receiving);
    EXPECT_EQ(download.bridge->pipe_count(), 0u);

    // The stranger's bridge was given no resource, so it has none that this pipe could belong to.
    EXPECT_EQ(stranger.bridge->AddPipe(&pipe), E_FAIL);
    EXPECT_EQ(download.bridge->AddConnectedPipe(&pipe), S_OK);
    EXPECT_EQ(download.bridge->AddPipe(&pipe), S_OK); // known already
    // The adopted pipe has to count as the origin's one pipe: the pass neither creates a second
    // nor opens this one anew.
    download.pass_period();
    EXPECT_EQ(download.origin->pipes.size(), 1u);
    EXPECT_EQ(pipe.opens, 1);
    EXPECT_TRUE(download.wrapper_of(pipe)->is_receiving());
}

TEST_F(bridge, weighs_a_small_file_higher) {
    // The limit is inclusive: exactly 10 MiB weighs 30, one byte more weighs 20. The task learns
    // its size from the byte that start() delivers.
    for (const auto& [size, weight] : {std::pair{10 * MiB, 30}, {10 * MiB + 1, 20}}) {
        fake_download download(size);
        download.pass_period();
        EXPECT_EQ(download.bridge->task_weight(), 20); // the size is not known
        download.start();
        EXPECT_EQ(download.bridge->task_weight(), weight);
    }
}

TEST_F(bridge, reports_the_speed_of_its_task) {
    fake_download download(MiB);
    download.start();
    download.pipe(0).deliver(500'000);
    download.pass_period();
    std::int32_t speed = 0;
    EXPECT_EQ(download.bridge->GetDownloadSpeed(&speed), S_OK);
    // 500,000 bytes over the two seconds that pass_period adds make about 250,000 a second. Real
    // time that passes lowers the figure, so the upper bound needs little margin.
    EXPECT_THAT(speed, testing::AllOf(testing::Gt(0), testing::Le(260'000)));
}

// Without its timer a task would neither retry a failed pipe nor end.
TEST_F(bridge, has_a_period_that_a_timer_accepts_whatever_the_setting) {
    // The setting is in seconds, the period in milliseconds. Zero and negative values become 1000.
    // The huge one would be 2,000,000,000,000 ms, more than 32 bits hold, and is cut to 86,399
    // seconds, one short of a day.
    for (const auto& [seconds, period] : {std::pair{"0", 1000}, {"-5", 1000}, {"2000000000", 86'399'000}}) {
        use_settings({{"dispatch_config/dispatch_period", seconds}});
        EXPECT_EQ(dispatch_config::instance().dispatch_period, period);
    }
}

// Plays an engine that does anything from inside any call, and a network that is no better.
class unruly_download {
public:
    explicit unruly_download(unsigned seed) : random_(seed) {
        download_.task->on_call = [this] {
            // One call in twelve answers with an engine action, and these nest at most three deep,
            // which bounds the recursion through on_call.
            if (depth_ == 3 || below(12) != 0) return;
            ++depth_;
            play_engine();
            --depth_;
        };
        download_.bridge->SetOriginRetry(3, 0);
        download_.bridge->AddResource(download_.origin.get());
    }

    void play(int steps) {
        for (; steps > 0 && download_.bridge; --steps) below(10) == 0 ? play_engine() : play_network();
        download_.task->on_call = [] {};
    }

    // Returns true if the download ends, now that all behave.
    bool finish() {
        // If play() released the bridge, there is nothing left to finish, and that counts as
        // success.
        if (!download_.bridge) return true;
        // An abandoned fake resource allows 0 pipes, so the flag has to be cleared before the
        // bridge can use the origin again.
        download_.origin->abandoned = false;
        download_.bridge->SetOriginRetry(0, 0);
        // Drops the mirror, then adds the origin in case play() had removed it.
        download_.bridge->KeepOnlyResource(download_.origin.get());
        download_.bridge->AddResource(download_.origin.get());
        for (int round = 0; round < 100 && !download_.task->complete(); ++round) {
            download_.serve(range::open);
            download_.pass_period();
        }
        // Released before pipes_left() is asked, which then shows whether the bridge closed its
        // pipes on the way out.
        download_.bridge = nullptr;
        return download_.task->complete();
    }

    std::size_t pipes_left() const { return download_.origin->pipes.size() + mirror_->pipes.size(); }

private:
    std::size_t below(std::size_t end) { return random_() % end; }
    fake_resource& any_resource() { return below(3) == 0 ? *mirror_ : *download_.origin; }
    // Returns an owning pointer, because the pipe may leave its resource's list while it is in
    // use, or null if the chosen resource has no pipe.
    com_ptr<fake_pipe> any_pipe() {
        const auto& pipes = any_resource().pipes;
        return pipes.empty() ? nullptr : pipes[below(pipes.size())];
    }

    // The bridge is called without a reference of our own: the call may drop the last one.
    void play_engine() {
        dispatcher_bridge_imp* const bridge = download_.bridge.get();
        if (!bridge) return;
        // Starts at 0 to 15 MiB, so the block of 1 MiB stays inside the 16 MiB file.
        const range some(below(16) * MiB, MiB);
        // Four of the twelve outcomes add a resource, which makes up for those that remove. The
        // bridge is released in one case of 96.
        switch (below(12)) {
        case 0: bridge->RemoveResource(&any_resource()); break;
        case 1: bridge->KeepOnlyResource(&any_resource()); break;
        case 2: bridge->AbandonResource(mirror_.get()); break;
        case 3:
        case 4: bridge->RemovePipe(any_pipe().get()); break;
        case 5: bridge->SetDispatchMode(below(2), below(2)); break;
        case 6: bridge->DispatchRanges(1, &some); break;
        case 7:
            if (below(8) == 0) download_.bridge = nullptr;
            break;
        default: bridge->AddResource(&any_resource());
        }
    }

    void play_network() {
        const com_ptr<fake_pipe> pipe = any_pipe();
        if (!pipe || below(10) == 0) return download_.pass_period();
        if (below(8) == 0) return pipe->fail();
        // Both calls do nothing when the pipe is in a stage that does not fit, so no check is
        // needed here.
        pipe->connect();
        pipe->deliver(1 + below(MiB));
    }

    std::mt19937 random_;
    int depth_ = 0;
    fake_download download_{16 * MiB};
    // Declared after download_, because it is built from that member's task.
    const com_ptr<fake_resource> mirror_ =
        platform::make_object<fake_resource>(*download_.task, "mirror", false);
};

TEST_F(bridge, survives_an_engine_that_calls_and_releases_it_from_anywhere) {
    // Created before the locks are read, so that its creation cannot show up as a difference
    // afterwards.
    global_dispatcher::instance();
    const std::int32_t objects = platform::library_locks;
    for (unsigned seed = 0; seed < 500; ++seed) {
        // A failure names the seed, which selects the sequence of random actions.
        SCOPED_TRACE(seed);
        {
            unruly_download download(seed);
            download.play(200);
            ASSERT_TRUE(download.finish());
            ASSERT_EQ(download.pipes_left(), 0u);
        }
        // The inner block has destroyed the download, so the locks must be back at their first
        // value.
        ASSERT_EQ(platform::library_locks, objects);
        ASSERT_EQ(host_manager::instance().count("origin") + host_manager::instance().count("mirror"), 0);
    }
}

} // namespace
} // namespace wendle
