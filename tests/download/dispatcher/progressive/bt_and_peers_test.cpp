// Play mode for BT tasks and with peers, which no module provides yet.
#include "download/dispatcher/dispatcher_test.h"

namespace wendle {
namespace {

class bt_task final : public fake_task {
public:
    using fake_task::fake_task;
    HRESULT GetTaskType(std::int32_t* type) override { return *type = BT_TASK, S_OK; }
};

// Three files of 10 MB, of which one server has all.
class bt_play : public dispatcher_test {
protected:
    static constexpr std::uint64_t file_length = 10'000'000;

    bt_play() {
        constexpr bt_seed_file files[] = {{file_length}, {file_length}, {file_length}};
        const bt_seed_info seed{3, files};
        EXPECT_EQ(bridge->SetBtSeedInfo(&seed, 0), S_OK);
        EXPECT_EQ(bridge->SetBtSeedInfo(&seed, 0), E_UNEXPECTED);
        bridge->SetDispatchParam(256 * 1024);
        bridge->SetDispatchMode(1, true);
    }

    // Lets the server deliver all that is asked for. Returns the order in which it came.
    std::vector<std::uint64_t> finish() {
        bridge->AddResource(server.get());
        std::vector<std::uint64_t> order;
        for (int round = 0; round < 1000 && !task->complete(); ++round) {
            for (const auto& pipe : std::vector(server->pipes)) {
                pipe->connect();
                if (task->file_size != 0 && !pipe->assigned.ranges().empty())
                    order.push_back(pipe->assigned.span().pos());
                pipe->deliver(task->file_size == 0 ? 1 : range::open);
            }
            skip_time(2000);
            bridge->run_pass();
        }
        return order;
    }

    const com_ptr<fake_task> task = platform::make_object<bt_task>(3 * file_length);
    const com_ptr<fake_resource> server = platform::make_object<fake_resource>(*task);
    const com_ptr<dispatcher_bridge_imp> bridge =
        platform::make_object<dispatcher_bridge_imp>(task.get(), task.get(), task.get(), *task);
};

TEST_F(bt_play, fetches_the_chosen_files_in_their_order) {
    constexpr std::uint32_t order[] = {2, 7, 0};
    bridge->SetBtFilePriorities(3, order);
    const std::vector<std::uint64_t> requests = finish();
    ASSERT_GT(requests.size(), 2u);
    EXPECT_EQ(requests.front(), 2 * file_length);
    // The last block of the first file lies partly in the second.
    EXPECT_EQ(task->missing, range::between(39 * 256 * 1024, 2 * file_length));
}

TEST_F(bt_play, asks_peers_for_a_little_at_a_time_in_order) {
    server->kind = first_peer_kind;
    bridge->AddResource(server.get());
    global_dispatcher::instance().dispatch_now(true); // opens peers
    fake_pipe& peer = *server->pipes.front();
    peer.connect();
    peer.deliver(1);
    bridge->run_pass();
    std::uint64_t next = 1;
    for (int request = 0; request < 10; ++request) {
        ASSERT_EQ(peer.assigned.span().pos(), next);
        ASSERT_GE(peer.assigned.total_length(), 4096u);
        ASSERT_LE(peer.assigned.total_length(), 4 * MiB); // the window
        next = peer.assigned.span().end();
        peer.deliver();
    }
}

} // namespace
} // namespace wendle
