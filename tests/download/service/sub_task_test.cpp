// Further sources that a client names for a running task.
#include "download/service/download_fixture.h"
#include "interfaces/cache/data_output.h"
#include "interfaces/dispatcher/dispatcher_bridge.h"
#include "interfaces/dispatcher/dispatcher_bridge_getter.h"
#include "interfaces/host/connect_info.h"
#include "interfaces/tasks/sub_task.h"
#include "plugin_support/ranges/range.h"

#include <sstream>

namespace ferrant {
namespace {

using plugin_support::range;
using plugin_support::STRING_EX;

// Each test runs a throttled task, gives it a sub-task with more servers, and then compares the
// file on disk with the original. Calls on the sub-task go through run(), on the frame thread.
class sub_tasks : public testing::Test {
protected:
    // A server on a loopback address of its own, as every host has few connections.
    struct limited_server : nginx_server {
        explicit limited_server(std::string_view bytes, const std::string& directives = {},
                                const std::string& rate = "4m")
            : nginx_server({.directives = "limit_rate " + rate + "; " + directives,
                            .address = "127.0.0." + std::to_string(++last_address)}) {
            files().write("sample", bytes);
        }
        std::string url() const { return nginx_server::url("sample"); }
        // Returns the number of bytes that its finished answers have delivered.
        std::uint64_t delivered() const {
            // Each log line has a status, a path, a range and a byte count. Only 2xx answers are
            // added, so the bodies of error pages do not count.
            std::istringstream log(access_log());
            std::string status, path, range;
            std::uint64_t sum = 0;
            for (std::uint64_t bytes = 0; log >> status >> path >> range >> bytes;)
                if (status.starts_with('2')) sum += bytes;
            return sum;
        }

        static inline int last_address = 0;
    };

    // The counter is static, so without this the addresses would go on from the test before.
    sub_tasks() { limited_server::last_address = 0; }
    ~sub_tasks() override {
        // Drops the sub-task on the frame thread while the client still exists, as members are
        // destroyed only after this body.
        run([&] { sub_task = nullptr; });
    }

    void run(const std::function<void()>& action) { client.host().run(action); }

    // Starts a task that gets next to nothing from its origin, and creates a sub-task for a part of its file.
    void start(const limited_server& origin, range part = {0, content.size()}) {
        task = client.open({origin.url(), folder.path("")});
        // At 4000 bytes a second the 5,000,000 bytes would take 1250 seconds, so the origin cannot
        // finish before the mirrors join.
        limit = limit_speed(*task, 4000);
        ASSERT_EQ(task->Start(), S_OK);
        wait_until([&] { return info_of(*task).received_bytes > 0; });
        // The sub-task works with the dispatcher, output and connect info of the task, so these
        // are fetched once the task has received bytes.
        run([&] {
            com_ptr<IDispatcherBridge> dispatcher;
            com_ptr<IDataOutput> output;
            com_ptr<IConnectInfo> channel;
            task.as<IDispatcherBridgeGetter>()->GetDispatcherBridge(dispatcher.out());
            task->GetDataOutput(output.out(), 0);
            task->GetConnectInfo(channel.out());
            com_ptr<IP2spSubTask> created;
            ASSERT_EQ(client.service().CreateSubTaskByCid({}, {}, part.pos(), part.length(), channel.get(),
                                                          dispatcher.get(), output.get(), nullptr, 0, 0, 0,
                                                          created.out()),
                      S_OK);
            sub_task = created.as<IP2spSubTask4>();
        });
    }
    void add(const std::string& url) {
        run([&] {
            const server_source source{.url = STRING_EX(url)};
            EXPECT_EQ(sub_task->AddServerResource(&source), S_OK);
        });
    }
    // Starts the sub-task. When these mirrors have begun to deliver, the origin may do so too.
    void use_mirrors(std::initializer_list<const limited_server*> mirrors) {
        // Every mirror named here must reach the delivering state, or the wait does not succeed.
        // The limit is lifted only after that; earlier, the origin might bring the whole file
        // alone.
        run([&] { EXPECT_EQ(sub_task->Start(), S_OK); });
        for (const limited_server* const mirror : mirrors)
            wait_until([&] { return state_of(mirror->url()) == delivering_state; });
        limit->SetLimit(ISpeedLimit::unlimited);
    }
    std::int32_t state_of(const std::string& url) {
        // Stays -1 if no resource has this URL. The index runs until the sub-task has no more
        // entries to give.
        std::int32_t state = -1;
        run([&] {
            pipe_info info{};
            for (std::uint32_t index = 0; sub_task->GetResourceInfo(index, &info) == S_OK; ++index)
                if (std::string_view(info.url, info.url_length) == url) state = info.state;
        });
        return state;
    }
    std::string downloaded() const { return content_on_disk(folder.native() / "file"); }

    static constexpr std::int32_t delivering_state = 2, failed_state = 4;
    static inline const std::string content = sample_file(5'000'000);

    // Members are destroyed in reverse order: the interfaces go before the client, and the client
    // before the folder that it writes to.
    const scratch_folder folder;
    download_client client;
    com_ptr<IP2spTask6> task;
    com_ptr<ISpeedLimit> limit;
    com_ptr<IP2spSubTask4> sub_task;
};

TEST_F(sub_tasks, bring_a_file_from_its_origin_and_two_mirrors) {
    const limited_server origin(content), first(content), second(content);
    start(origin);
    for (const limited_server* const mirror : {&first, &second}) add(mirror->url());
    use_mirrors({&first, &second});
    EXPECT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    EXPECT_TRUE(downloaded() == content);
    // Each server must have brought more than 100,000 of the 5,000,000 bytes, which shows that
    // none of them stood idle.
    for (const limited_server* const server : {&origin, &first, &second})
        EXPECT_GT(server->delivered(), 100'000u);
}

TEST_F(sub_tasks, go_on_without_mirrors_that_fail) {
    // Without ranges nginx answers with the whole file, and the longer file has four bytes too
    // many.
    const limited_server origin(content), sound(content), without_ranges(content, "max_ranges 0;"),
        longer(content + "more");
    // At 200k, which nginx reads as 204,800 bytes a second, one answer with the whole file takes
    // about 24 seconds, so this server is still busy when it is killed.
    limited_server dying(content, "", "200k");
    start(origin);
    // The url() of limited_server hides that of its base, so the base is named to ask for another
    // file.
    const std::string missing = sound.nginx_server::url("missing");
    for (const std::string& url : {sound.url(), without_ranges.url(), longer.url(), dying.url(), missing})
        add(url);
    // Waits only for the two mirrors that can be relied on to begin; the others may fail at once.
    use_mirrors({&sound, &dying});
    dying.kill();
    EXPECT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    EXPECT_TRUE(downloaded() == content);
    EXPECT_GT(sound.delivered(), 100'000u);
    EXPECT_EQ(state_of(longer.url()), failed_state);
    EXPECT_EQ(state_of(missing), failed_state);
}

// The servers of the part have other bytes, so that each of them shows in the file.
TEST_F(sub_tasks, write_nothing_outside_their_part) {
    // The part covers the bytes from 2,000,000 up to 3,500,000. The second round repeats the test
    // with a server that ignores ranges.
    const range part(2'000'000, 1'500'000);
    for (const char* const directives : {"", "max_ranges 0;"}) {
        const limited_server origin(content), server(std::string(part.length(), 'x'), directives);
        start(origin, part);
        add(server.url());
        use_mirrors({&server});
        EXPECT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
        std::string file = downloaded();
        ASSERT_EQ(file.size(), content.size());
        // The origin may fill some of the part too, so a third of its 1,500,000 bytes is enough to
        // show that the server wrote there.
        EXPECT_GT(std::ranges::count(std::string_view(file).substr(part.pos(), part.length()), 'x'), 500'000);
        // Puts the original bytes back into the part. Any difference that is left then lies
        // outside it.
        file.replace(part.pos(), part.length(), content, part.pos(), part.length());
        EXPECT_TRUE(file == content);
        // Frees the name for the next round, as downloaded() reads only "file" and a taken name
        // would get a number.
        std::filesystem::remove(folder.native() / "file");
    }
}

} // namespace
} // namespace ferrant
