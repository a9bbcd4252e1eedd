// Playing a file while it comes from several servers.
#include "download/sources/sources_fixture.h"
#include "interfaces/cache/data_input.h"
#include "interfaces/dispatcher/dispatcher_bridge.h"
#include "interfaces/dispatcher/dispatcher_bridge_getter.h"
#include "interfaces/dispatcher/rix_control.h"

namespace ferrant {
namespace {

// Plays a file from three slow servers while it is being downloaded, and checks both the bytes and
// the order in which they were asked for. start_to_play must come first: it starts the task in
// dispatch mode 1 and fetches the input that read_and_check then polls on the frame thread.
// Afterwards the access logs of the servers show where their requests began.
class playing : public several_sources {
protected:
    void start_to_play() {
        for (int i = 0; i < 3; ++i) add(file, "limit_rate 1m;");
        tell_hub(gcid_from_several_servers);
        task = open();
        task->SetDispatchMode(1);
        task->Start();
        wait_until([&] { return info_of(*task).is_file_created; });
        client.host().run([&] { task->GetDataInput(input.out(), ITask::client_input); });
    }

    // Waits for the bytes from the position on, and expects them to be right.
    void read_and_check(std::uint64_t position, std::uint64_t length) {
        std::string read(20'000, '\0');
        // Each step reads a full 20,000 bytes, so the length should be a multiple of that: 200'000
        // takes ten reads.
        for (const std::uint64_t end = position + length; position < end; position += read.size()) {
            std::uint32_t bytes = 0;
            // A short read means that the bytes are not there yet; it is repeated from the same
            // position until it is full.
            wait_until([&] {
                client.host().run([&] { input->Read(position, read.data(), read.size(), 0, &bytes); });
                return bytes == read.size();
            });
            ASSERT_EQ(read, file.substr(position, read.size())) << position;
        }
    }
    void TearDown() override {
        // The input was obtained on the frame thread and is released there too, before the members
        // are destroyed.
        client.host().run([&] { input = nullptr; });
    }

    com_ptr<IP2spTask6> task;
    com_ptr<IDataInput> input;
};

// Returns where the requests began that a server has answered.
std::vector<std::uint64_t> starts_of_requests(const file_server& server) {
    std::vector<std::uint64_t> starts;
    const std::string log = server.nginx.access_log();
    // The 6 skips "bytes=", and stoull stops at the dash, so "bytes=500-999" gives 500. Moving on
    // by one keeps find from returning the same match again.
    for (std::size_t at = 0; (at = log.find("bytes=", at)) != log.npos; ++at)
        starts.push_back(std::stoull(log.substr(at + 6)));
    return starts;
}

TEST_F(playing, fetches_the_file_in_order_and_from_the_position_that_is_played) {
    start_to_play();
    read_and_check(0, 200'000);
    constexpr std::uint64_t jump = 8'000'000;
    client.host().run([&] {
        com_ptr<IDispatcherBridge> dispatcher;
        task.as<IDispatcherBridgeGetter>()->GetDispatcherBridge(dispatcher.out());
        dispatcher.as<IRixControl>()->ProgressiveCommand(jump);
    });
    read_and_check(jump, 1'000'000);
    ASSERT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    expect_whole_file(*task, folder, file);

    std::vector<std::uint64_t> first, all;
    for (const file_server& server : servers) {
        wait_until([&] { return !starts_of_requests(server).empty(); });
        const std::vector<std::uint64_t> starts = starts_of_requests(server);
        first.push_back(starts.front());
        all.insert(all.end(), starts.begin(), starts.end());
    }
    EXPECT_THAT(first, testing::Each(testing::Lt(jump))); // in high speed mode one would begin behind it
    // The division drops the remainder, which leaves the start of the block that holds the jump
    // position.
    EXPECT_THAT(all, testing::Contains(jump / min_block_size * min_block_size));
}

} // namespace
} // namespace ferrant
