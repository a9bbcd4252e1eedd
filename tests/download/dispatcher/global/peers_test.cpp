#include "download/dispatcher/dispatcher_test.h"
#include "download/dispatcher/wrappers/host_manager.h"

namespace wendle {
namespace {

constexpr std::int32_t udp = 1;

// A task of several peers over UDP, under a limit on their connections.
class peers : public dispatcher_test {
protected:
    void start(std::size_t count, const char* limit) {
        use_settings(
            {{"env/enable_connection_optimization", "1"}, {"env/user_global_udt_connection_limit", limit}});
        task_.emplace(64 * MiB).task->learn_size();
        for (std::size_t n = 0; n < count; ++n) add(first_plain_peer_kind, udp);
    }
    fake_resource& add(std::int32_t kind, std::int32_t transport) {
        const auto& added =
            resources_.emplace_back(platform::make_object<fake_resource>(*task_->task, "host", false));
        added->kind = kind;
        added->transport = transport;
        task_->bridge->AddResource(added.get());
        return *added;
    }

    fake_pipe& pipe(std::size_t index) const { return *resources_.at(index)->pipes.at(0); }
    std::size_t open_pipes() const {
        return std::ranges::count_if(resources_, [](const auto& resource) {
            return resource->pipes.at(0)->now != fake_pipe::stage::closed;
        });
    }
    // Lets the open pipes deliver.
    void serve() {
        for (const auto& resource : resources_) {
            resource->pipes.at(0)->connect();
            resource->pipes.at(0)->deliver(1);
        }
    }

    std::optional<fake_download> task_;
    std::vector<com_ptr<fake_resource>> resources_;
};

TEST_F(peers, open_no_more_connections_than_the_limit_leaves) {
    start(5, "3");
    EXPECT_EQ(open_pipes(), 0u);
    task_->pass_period();
    EXPECT_EQ(open_pipes(), 3u);
    serve();
    EXPECT_EQ(task_->bridge->AddConnectedPipe(&pipe(4)), S_FALSE);

    task_->pass_period();
    EXPECT_EQ(open_pipes(), 3u);
    EXPECT_EQ(add(kind_http, IDataPipe::transport_tcp).pipes.at(0)->opens, 1);
    for (const auto& [kind, transport] :
         {std::pair<std::int32_t, std::int32_t>{first_plain_peer_kind, IDataPipe::transport_tcp},
          {first_bt_peer_kind, udp}}) {
        const fake_resource& uncounted = add(kind, transport);
        task_->pass_period();
        EXPECT_EQ(uncounted.pipes.at(0)->opens, 1);
    }
    EXPECT_EQ(host_manager::instance().count("host"), 1); // the server
    task_.reset();
}

TEST_F(peers, close_what_is_over_the_limit_but_for_the_best) {
    // The ten best are always kept, and ten more while their average rate is good.
    for (const auto& [rate_step, kept_from] : {std::pair{1000u, 3u}, {3000u, 0u}}) {
        start(14, "-1");
        task_->pass_period();
        serve();
        skip_time(10'000); // until their speeds are known
        const auto is_kept = [&](std::size_t n) { return n >= kept_from && n != 13; };
        for (std::size_t n = 0; n < 14; ++n) {
            pipe(n).peer_rate = static_cast<std::uint32_t>(n * rate_step);
            if (is_kept(n)) pipe(n).deliver(MiB);
        }
        pipe(13).may_be_reserved = false;
        task_->pass_period();
        global_dispatcher::instance().limits().set_global_udt_connection_limit(2);
        task_->pass_period();
        for (std::size_t n = 0; n < 14; ++n)
            EXPECT_EQ(pipe(n).now != fake_pipe::stage::closed, is_kept(n)) << n;
        task_.reset();
        resources_.clear();
    }
}

TEST_F(peers, are_scored_by_their_kind) {
    struct {
        std::int32_t kind, nat_relation;
        std::uint32_t score;
    } const cases[] = {{100, 1, 1050}, {200, 0, 580}, {201, 1, 3000}, {300, 0, 512}, {400, 0, 512}};
    for (const auto& [kind, nat_relation, score] : cases) {
        fake_download download(MiB);
        download.origin->kind = kind;
        download.origin->nat_relation = nat_relation;
        download.bridge->AddResource(download.origin.get());
        EXPECT_EQ(download.wrapper_of(download.pipe(0))->compute_score(), score) << kind;
    }
}

} // namespace
} // namespace wendle
