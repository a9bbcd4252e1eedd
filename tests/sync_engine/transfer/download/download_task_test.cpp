// Downloads from the storage service, by the download service as it is built.
#include "download/client/download_client.h"
#include "download/tasks/content_ids/sample_file.h"
#include "interfaces/frame/speed_limit.h"
#include "peers/nginx_server.h"
#include "peers/proxy_servers.h"
#include "peers/scripted_http_server.h"
#include "peers/test_authority.h"
#include "platform/files/path.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/host_access/setting.h"
#include "support/fast_clock.h"
#include "support/small_volume.h"
#include "support/storage_service.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/transfer/download/download_task.h"

#include <future>
#include <gmock/gmock.h>
#include <list>
#include <regex>
#include <semaphore>
#include <thread>

namespace halvesta {
namespace {

using plugin_support::STRING_EX;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Owns a task as the engine does: it destroys the task as soon as that has ended.
class task_owner final : private download_listener {
public:
    // The host must outlive the owner, which keeps just a reference to it. The task gets this
    // object as its listener, so an owner must never move.
    task_owner(const ferrant::running_host& host, download_request request) : host_(host) {
        host_.run([&] { task_.reset(new download_task(std::move(request), *this)); });
    }
    ~task_owner() { destroy_task(); }

    // Returns the question's answer, which must come before the task has ended.
    template <class Question>
    auto ask(const Question& question) {
        // A value-initialised answer lets a question put too late fail the test without
        // dereferencing a null pointer; the caller then gets 0, false or an empty value.
        decltype(question(*task_)) answer{};
        // The lambda refers to locals of this call, so this relies on run returning only after the
        // lambda has finished.
        host_.run([&] {
            EXPECT_TRUE(task_);
            if (task_) answer = question(*task_);
        });
        return answer;
    }

    bool start() {
        return ask([](download_task& task) { return task.start(); });
    }
    // Blocks until on_download_ended has stored the result. A promise gives out its future once,
    // so call either wait or run, and only once for each owner.
    download_result wait() { return end_.get_future().get(); }
    download_result run() {
        // Without this check a refused start would leave wait blocked, because nothing but
        // on_download_ended fulfils the promise.
        if (!start()) throw std::runtime_error("the download does not start");
        return wait();
    }
    // Does no harm if the task has already ended or been destroyed, as resetting an empty pointer
    // does nothing. The destructor depends on that.
    void destroy_task() {
        host_.run([&] { task_.reset(); });
    }

    std::uint64_t downloaded() {
        return ask([](download_task& task) { return task.figures().downloaded; });
    }

private:
    // The task is destroyed inside its own call, so the task must not touch its members once this
    // returns. The promise comes last: when wait returns, the task is already gone.
    void on_download_ended(download_task& task, const download_result& result) override {
        EXPECT_EQ(&task, task_.get());
        EXPECT_FALSE(task.is_running());
        // The result may live inside the task, so it is copied before the reset.
        const download_result kept = result;
        task_.reset();
        end_.set_value(kept); // throws if it is the second end
    }

    const ferrant::running_host& host_;
    // Touched only inside host_.run or in the task's own call to the listener.
    std::unique_ptr<download_task> task_;
    std::promise<download_result> end_;
};

// Uploads come from one scratch folder and downloads go to another, so a listing of the second
// shows just what the downloads have left there.
class download_task_test : public testing::Test {
protected:
    download_task_test() {
        // The pointer is borrowed from the client's host. The destructor's body clears it before
        // the members, and with them the client, are destroyed.
        plugin_support::module_host = client.host().operator->();
        // Lets a test wait with stops.acquire() until the service has stopped a run, which can be
        // later than the destruction of its task. Runs that end in another way are not counted.
        client.on_ended = [this](IP2spTask&, std::int32_t type) {
            if (type == EXIT_STOPPED) stops.release();
        };
        originals.write("sample", content);
    }
    ~download_task_test() override { plugin_support::module_host = nullptr; }

    // Logs in, uploads the content and returns what downloads it again in this session.
    download_request store(const storage_service& service) const {
        // The match results point into this string, so it has to be a named variable that outlives
        // them.
        const std::string url = service.store_files(originals.native() / "sample");
        std::smatch part;
        std::regex_match(url, part, std::regex("(.*)gcid=(.*)&fn=.*&userid=(.*)&sessionid=(.*)"));
        // The base URL is all that precedes "gcid=", and the task appends its own parameters to
        // it. The file name has characters that need escaping in a URL; the name on disk comes
        // from the target alone.
        return {.base_url = part[1],
                .content_id = hex_decode(part[2].str()),
                .size = content.size(),
                .file_name = u"Größe & 100% #1.txt",
                .user_id = std::stoull(part[3]),
                .session_id = hex_decode(part[4].str()),
                .target = target()};
    }
    file_path target(const std::string& name = "file") const {
        return file_path::from_utf8(folder.path(name));
    }

    // The limit belongs to the host and not to a task, so it also holds for later downloads until
    // the next call. Tests lift it before they expect a slow download to complete.
    void limit_speed(std::uint32_t bytes_per_second) {
        com_ptr<ISpeedLimit> limit;
        client.host()->QueryObject(SID_DownloadSpeedLimit, limit.out_void());
        limit->SetLimit(bytes_per_second);
    }
    // Starts a download that would need hours, and returns how many bytes it has when there are some.
    std::uint64_t start_slowly(task_owner& download) {
        // The higher rate brings the first bytes soon. The lower one then keeps the download
        // going: 5,000,001 bytes at 500 a second take about 10,000 seconds, nearly three hours.
        limit_speed(4000);
        EXPECT_TRUE(download.start());
        std::uint64_t downloaded = 0;
        while ((downloaded = download.downloaded()) == 0)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        limit_speed(500);
        return downloaded;
    }

    // The listing must hold "file" alone, so the ".vq" and ".vq.cfg" files have to be gone as
    // well. Contents are compared with == inside EXPECT_TRUE to keep megabytes out of a failure
    // message.
    void expect_complete(const download_result& result) const {
        EXPECT_TRUE(result.is_complete) << result.error;
        EXPECT_EQ(result.path, target());
        EXPECT_THAT(names_on_disk(folder.native()), ElementsAre("file"));
        EXPECT_TRUE(content_on_disk(folder.native() / "file") == content);
    }

    static inline const std::string content = ferrant::sample_file(5'000'001);
    const scratch_folder originals;
    const scratch_folder folder;
    // Declared before the client and so destroyed after it, because the client's callback releases
    // it.
    std::counting_semaphore<> stops{0}; // the runs that the service has stopped
    ferrant::download_client client;
    const ferrant::running_host& host = client.host();
};

// The service waits for some seconds before it connects again.
class on_a_fast_clock : fast_clock, public download_task_test {
protected:
    // As the first base, the clock is set up before the fixture creates its client and outlasts
    // it.
    on_a_fast_clock() : fast_clock(20) {}
};

TEST_F(on_a_fast_clock, download_task_brings_a_file_over_a_connection_that_is_cut) {
    // The cut falls inside the 5,000,001 bytes, so the rest has to come over another connection.
    const storage_service service("--switch 'download cut 3000000 x1'");
    expect_complete(task_owner(host, store(service)).run());
    EXPECT_EQ(service.protocol_errors(), "");
}

TEST_F(download_task_test, continues_what_a_destroyed_one_has_left_from_the_new_url) {
    const storage_service service;
    const download_request request = store(service);
    task_owner first(host, request), second(host, request);
    const std::uint64_t downloaded = start_slowly(first);
    first.destroy_task();
    // The second task can take over the files only when the service has finished with the first
    // run.
    stops.acquire();
    EXPECT_THAT(names_on_disk(folder.native()), UnorderedElementsAre("file.vq", "file.vq.cfg"));
    // The unfinished download now has a URL that leads nowhere, so the second task can complete
    // only with the URL of its own request.
    EXPECT_EQ(client.service().SetTaskUrls(STRING_EX(target().utf8()), STRING_EX("http://127.0.0.1:1/"), {}),
              S_OK);

    EXPECT_TRUE(second.start());
    // The limit is still 500 bytes a second, so a download begun from zero could not have this
    // many bytes at once.
    EXPECT_GE(second.downloaded(), downloaded);
    limit_speed(ISpeedLimit::unlimited);
    expect_complete(second.wait());
}

TEST_F(download_task_test, starts_over_beside_files_that_a_power_cut_has_spoilt) {
    folder.write("file.vq", "cut");
    folder.write("file.vq.cfg");
    const storage_service service;
    // The path is taken from the result, since the new file need not have the name that was asked
    // for.
    const download_result result = task_owner(host, store(service)).run();
    EXPECT_TRUE(result.is_complete) << result.error;
    EXPECT_TRUE(content_on_disk(*platform::native_path(result.path.utf8())) == content);
}

// The next task may come before the service has closed the files of the last one.
TEST_F(download_task_test, fails_while_an_earlier_one_is_still_ending_and_keeps_its_files) {
    const storage_service service;
    const download_request request = store(service);
    task_owner first(host, request), second(host, request), third(host, request);
    start_slowly(first);
    // Both steps share one block, so that the second task starts before the host can do other
    // work. The inner calls use run again, which must therefore work when nested.
    host.run([&] {
        first.destroy_task();
        EXPECT_TRUE(second.start());
    });
    // The start itself succeeds; the failure arrives later as an ordinary end.
    EXPECT_FALSE(second.wait().is_complete);
    stops.acquire();
    limit_speed(ISpeedLimit::unlimited);
    expect_complete(third.run());
}

TEST_F(download_task_test, ends_with_an_error_if_the_content_cannot_be_fetched_or_written) {
    const storage_service service;
    std::vector<download_request> requests(3, store(service));
    // Each request is spoilt in one way: an unknown session, an unknown content, and a target in a
    // folder that does not exist.
    requests[0].session_id = std::string(16, 'x');
    requests[1].content_id = std::string(20, 'x');
    requests[2].target = target("missing\\file");
    // A list never moves its elements, and an owner can be neither moved nor copied.
    std::list<task_owner> downloads;
    for (const download_request& request : requests)
        EXPECT_TRUE(downloads.emplace_back(host, request).start());
    for (task_owner& download : downloads) {
        const download_result result = download.wait();
        EXPECT_FALSE(result.is_complete);
        EXPECT_NE(result.error, 0);
    }
    EXPECT_THAT(names_on_disk(folder.native()), IsEmpty());
}

TEST_F(download_task_test, asks_for_a_content_with_its_file_name_and_session) {
    // The characters &, space, #, %, [ and ] are escaped, while = and the UTF-8 bytes of ä stay as
    // they are.
    const std::pair<const char16_t*, const char*> names[] = {
        {u"a.txt", "a.txt"},
        {u"a&b=c d#e.txt", "a%26b=c%20d%23e.txt"},
        {u"5% [ä]", "5%25%20%5Bä%5D"},
    };
    for (const auto& [name, sent] : names) {
        task_owner download(host, {.base_url = "http://127.0.0.1:81/f?",
                                   .content_id = std::string(20, '\xAB'),
                                   .file_name = name,
                                   .user_id = 7,
                                   .session_id = "\x01\xFE"});
        const plugin_support::url_record url = download.ask([](download_task& task) { return task.url(); });
        EXPECT_EQ(url.port, 81u);
        // Identifiers become lower-case hex with two digits a byte: 20 bytes of AB give 40 digits,
        // and the byte 01 keeps its zero.
        EXPECT_EQ(url.path, "/f?gcid=abababababababababababababababababababab&fn=" + std::string(sent) +
                                "&userid=7&sessionid=01fe");
    }
}

TEST_F(download_task_test, does_not_start_without_a_url) {
    EXPECT_FALSE(task_owner(host, {.base_url = "", .target = target()}).start());
}

TEST_F(download_task_test, says_that_the_disk_is_full) {
    // Smaller than the 5,000,001 bytes of content, so the space must run out on the way.
    const small_volume volume("tmpfs", 3'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const storage_service service;
    download_request request = store(service);
    request.target = file_path::from_utf8(volume.path("file"));
    const download_result result = task_owner(host, request).run();
    EXPECT_FALSE(result.is_complete);
    EXPECT_EQ(result.error, download_result::disk_full);
}

TEST_F(download_task_test, is_alive_as_long_as_bytes_arrive) {
    // Moves the clock forward by hand and then asks, so no test has to sit through the silence.
    const auto is_alive_after = [](download_task& task, std::uint32_t milliseconds) {
        platform::set_tick64(platform::tick64() + milliseconds);
        return task.check_alive();
    };
    const storage_service service;
    task_owner download(host, store(service));
    start_slowly(download);
    while (download.ask([](download_task& task) { return task.figures().speed; }) == 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // Nothing arrives during the question.
    EXPECT_THAT(download.ask([&](download_task& task) {
        // The first jump is forgiven because bytes have arrived before it. From then on silence
        // adds up: 15,000 ms is still allowed, but 15,001 more make 30,001, which is too long.
        // Braces guarantee that the calls run from left to right.
        return std::vector{is_alive_after(task, 30'001), is_alive_after(task, 15'000),
                           is_alive_after(task, 15'001)};
    }),
                ElementsAre(true, true, false));

    const storage_service silent("--switch 'download delay 3600000'");
    download_request request = store(silent);
    request.target = target("other");
    task_owner unanswered(host, request);
    EXPECT_TRUE(unanswered.start());
    // Without a single byte received, the first 30,001 ms are already too long.
    EXPECT_FALSE(unanswered.ask([&](download_task& task) { return is_alive_after(task, 30'001); }));

    // The answer gives no length and the connection stays open, so the download gets bytes but
    // cannot tell that it has them all.
    const scripted_http_server without_size(
        [](const received_request&) { return lengthless_answer(content, scripted_answer::keep); });
    task_owner unfinished(host, {.base_url = without_size.url("/file?"), .target = target("third")});
    EXPECT_TRUE(unfinished.start());
    while (!std::filesystem::exists(folder.native() / "third.vq"))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_THAT(unfinished.ask([&](download_task& task) {
        return std::vector{is_alive_after(task, 30'001), is_alive_after(task, 30'001)};
    }),
                ElementsAre(true, false));
}

TEST_F(download_task_test, stops_when_the_host_unloads_the_download_service) {
    const storage_service service;
    task_owner download(host, store(service));
    start_slowly(download);
    EXPECT_EQ(host->UnloadPlugin(STRING_EX("Ferrant.dll")), S_OK);
    // The question needs a task that still exists, so this also shows that unloading stops the
    // task without reporting an end, which would have destroyed it.
    EXPECT_FALSE(download.ask([](download_task& task) { return task.is_running(); }));
    EXPECT_THAT(names_on_disk(folder.native()), UnorderedElementsAre("file.vq", "file.vq.cfg"));
}

TEST_F(download_task_test, goes_through_the_proxy_with_and_without_tls) {
    test_authority authority;
    // Has to be set before the download from the secure server, whose certificate this authority
    // has issued.
    plugin_support::module_setting.set_string("ssl", "ca_file", authority.ca_file());
    const nginx_server plain, secure({authority.issue()});
    const microsocks_server proxy;
    for (const nginx_server* const server : {&plain, &secure}) {
        server->files().write("sample", content);
        expect_complete(task_owner(host, {.base_url = server->url("sample?"),
                                          .target = target(),
                                          .proxy = {plugin_support::SOCKS5_PROXY, "127.0.0.1", proxy.port(),
                                                    proxy_server::user, proxy_server::password}})
                            .run());
        // The log keeps growing over both rounds, so the server's port is what tells this round's
        // connection from the other.
        EXPECT_THAT(proxy.log(), testing::HasSubstr(std::to_string(server->port())));
        // The next round downloads to the same target and must not find this file there.
        std::filesystem::remove(folder.native() / "file");
    }
}

} // namespace
} // namespace halvesta
