// Uploads against the storage service.
#include "sync_engine/transfer/upload_rig.h"

#include "peers/connection_threads.h"
#include "peers/proxy_servers.h"
#include "platform/files/file.h"
#include "plugin_support/url/url_record.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <random>
#include <ranges>

using testing::ElementsAre;

namespace halvesta {
namespace {

constexpr std::size_t chunk = file_chunk_size;

// Returns bytes that differ in every chunk, and for every seed.
std::string bytes(std::size_t size, unsigned seed) {
    std::mt19937_64 random(seed);
    std::string content(size, '\0');
    for (std::size_t at = 0; at < size; at += 4096) content[at] = static_cast<char>(random());
    content += "end of " + std::to_string(seed);
    return content.substr(content.size() - size);
}

// A line to the file server on which 15 seconds pass for each 256 KiB that it carries there.
class slow_line {
public:
    explicit slow_line(upload_rig& rig) : rig_(rig) {
        parse_url(rig.server_url(), server_);
        rig.run([&] { rig.log_in("http://127.0.0.1:" + std::to_string(line_.port()) + server_.path); });
    }

    std::size_t carried() const { return carried_; }

private:
    connection_threads::ending serve(int client) {
        const int small = 1 << 16; // most bytes wait at the engine's end
        ::setsockopt(client, SOL_SOCKET, SO_RCVBUF, &small, sizeof small);
        const auto server = framework::connect_to_loopback(static_cast<std::uint16_t>(server_.port));
        std::string piece;
        const auto pass_on = [&](int from, int to) {
            piece.resize(small);
            piece.resize(std::max<ssize_t>(0, ::recv(from, piece.data(), piece.size(), 0)));
            return !piece.empty() && ::send(to, piece.data(), piece.size(), MSG_NOSIGNAL) > 0;
        };
        for (pollfd ends[] = {{client, POLLIN, 0}, {server.get(), POLLIN, 0}}; ::poll(ends, 2, -1) > 0;) {
            if (ends[1].revents && !pass_on(server.get(), client)) break;
            if (!ends[0].revents) continue;
            if (!pass_on(client, server.get())) break;
            const std::size_t before = carried_.fetch_add(piece.size());
            if (before >> 18 != (before + piece.size()) >> 18) rig_.skip(15'000);
        }
        return connection_threads::ending::close;
    }

    upload_rig& rig_;
    plugin_support::url_record server_;
    std::atomic<std::size_t> carried_ = 0;
    connection_threads line_{[this](int client, std::size_t) { return serve(client); }};
};

TEST(uploads, send_only_the_chunks_that_the_service_lacks) {
    upload_rig rig;
    const std::string content = bytes(2 * chunk, 1);
    rig.save("a", content);
    rig.submit({"a"});
    EXPECT_EQ(rig.next(), "uploaded a");
    EXPECT_EQ(rig.stored_chunks(), 2);

    rig.save("b", content);
    rig.save("a", content + "and more");
    rig.submit({"a", "b"});
    EXPECT_THAT((std::set{rig.next(), rig.next()}), ElementsAre("uploaded a", "uploaded b"));
    EXPECT_EQ(rig.stored_chunks(), 3);
    EXPECT_EQ(rig.service().protocol_errors(), "");
}

TEST(uploads, send_the_content_of_several_files_once) {
    upload_rig rig;
    for (const char* name : {"a", "b", "c"}) rig.save(name, "the same");
    const std::string path = rig.root().path("a");
    std::optional locked = platform::open_file(path, {.access = platform::access_write});
    ASSERT_TRUE(*locked);
    rig.submit({"a", "b", "c"});
    EXPECT_THAT((std::set{rig.next(), rig.next()}), ElementsAre("uploaded b", "uploaded c"));
    EXPECT_EQ(rig.icon("a"), file_state::failed);
    EXPECT_EQ(rig.count_held(), 1);

    locked.reset();
    EXPECT_EQ(rig.next(), "uploaded a");
    EXPECT_EQ(rig.stored_chunks(), 1);
}

TEST(uploads, arrive_in_spite_of_faults) {
    for (const char* fault : {"check drop x2", "check error 10100 x1", "check cut 9 x1", "upload drop x2",
                              "upload error 10100 x3", "upload cut 5 x1", "upload delay 100000 x1",
                              "ping drop x2", "ping delay 100000 x1"}) {
        SCOPED_TRACE(fault);
        upload_rig rig("--switch '" + std::string(fault) + "'");
        for (const char* name : {"a", "b", "c"}) rig.save(name, bytes(5000, *name));
        rig.submit({"a", "b", "c"});
        const std::set arrived{rig.next(), rig.next(), rig.next()};
        EXPECT_THAT(arrived, ElementsAre("uploaded a", "uploaded b", "uploaded c"));
    }
}

// The system takes most of the chunk at once, so the last write ends minutes before the answer comes.
TEST(uploads, send_a_chunk_once_over_a_slow_line) {
    upload_rig rig;
    const slow_line line(rig);
    rig.save("a", bytes(chunk, 1));
    rig.submit({"a"});
    rig.wait_for_sending();
    while (rig.stored_chunks() == 0 && line.carried() < 2 * chunk)
        std::this_thread::sleep_for(std::chrono::milliseconds(10)); // only the line makes time pass
    EXPECT_LT(line.carried(), 2 * chunk);
    EXPECT_EQ(rig.next(), "uploaded a");
}

TEST(uploads, wait_for_a_proof_that_the_service_is_there) {
    upload_rig rig("--may-switch --switch 'ping error 10301'");
    rig.save("a", "text");
    rig.submit({"a"});
    for (int tries = 0; tries < 3; ++tries) EXPECT_EQ(rig.next(), "in doubt");
    rig.service().set_switches("");
    EXPECT_EQ(rig.next("uploaded"), "uploaded a");
}

TEST(uploads, need_no_proof_for_each_file) {
    upload_rig rig;
    std::vector<std::string> names;
    for (int number = 0; number < 200; ++number) names.push_back(std::to_string(number));
    for (const std::string& name : names) rig.save(name, name);
    rig.submit(names);
    for (std::size_t count = 0; count < names.size(); ++count) rig.next("uploaded");
    EXPECT_LT(rig.proofs(), 20); // one for each connection is enough
}

// It connects to the server itself, and does so anew without a word to us.
TEST(uploads, need_another_proof_for_a_later_chunk_behind_an_http_proxy) {
    const squid_server proxy(squid_server::forwards::to_loopback);
    for (const bool has_proxy : {false, true}) {
        upload_rig rig("--may-switch --switch 'upload held x1'");
        if (has_proxy)
            rig.use_proxy(
                {plugin_support::HTTP_PROXY, "127.0.0.1", proxy.port(), proxy.user, proxy.password});
        rig.save("a", bytes(chunk + 1, 1));
        rig.submit({"a"});
        rig.wait_for_sending();
        rig.skip(5'000);
        rig.service().set_switches("");
        EXPECT_EQ(rig.next(), "uploaded a");
        EXPECT_EQ(rig.proofs(), has_proxy ? 3 : 2); // one is for the check
    }
}

// A router may have forgotten it.
TEST(uploads, use_no_connection_that_was_idle) {
    upload_rig rig;
    for (const char* name : {"a", "b"}) {
        const std::uint64_t before = rig.proofs();
        rig.save(name, name);
        rig.submit({name});
        EXPECT_EQ(rig.next(), "uploaded " + std::string(name));
        EXPECT_EQ(rig.proofs() - before, 2); // one is for the check
        rig.skip(5'000);
    }
}

// The first chunk is still the same, so the change is found in the middle of the upload.
TEST(uploads, end_when_the_file_is_no_longer_the_one_that_was_hashed) {
    upload_rig rig;
    const std::filesystem::path file = rig.root().native() / "a";
    const std::string content = bytes(chunk + 5000, 1);
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"edited", [&] { std::ofstream(file, std::ios::in | std::ios::out).seekp(chunk) << "new"; }},
        {"cut off", [&] { std::filesystem::resize_file(file, chunk + 4999); }},
        {"removed", [&] { std::filesystem::remove(file); }},
        {"made a folder", [&] { std::filesystem::create_directory(file); }},
        {"made a link",
         [&] {
             rig.root().write("target", content);
             std::filesystem::create_symlink("target", file);
         }},
    };
    for (const auto& [how, change] : changes) {
        SCOPED_TRACE(how);
        std::filesystem::remove_all(file);
        rig.save("a", content);
        if (how[0] == 'm') std::filesystem::remove(file);
        change();
        rig.submit({"a"});
        EXPECT_EQ(rig.next(), "changed a");
        EXPECT_EQ(rig.queue_size(), 0);
    }
    EXPECT_EQ(rig.stored_chunks(), 1);
}

TEST(uploads, drop_versions_that_their_nodes_no_longer_describe) {
    upload_rig rig;
    rig.run([&] { rig.uploads().pause(); });
    for (const char* name : {"a", "b", "c"}) rig.save(name, bytes(5000, *name));
    rig.submit({"a", "b", "c"});
    rig.save("a", bytes(4000, 1)); // and nobody tells the dispatcher
    rig.save("b", bytes(5000, 'b'));
    rig.submit({"b"});
    rig.run([&] { rig.uploads().resume(); });
    EXPECT_THAT((std::set{rig.next(), rig.next()}), ElementsAre("uploaded b", "uploaded c"));
    EXPECT_EQ(rig.queue_size(), 2);
}

TEST(uploads, go_on_after_a_pause_and_after_the_removal_of_a_file_under_way) {
    upload_rig rig("--switch 'upload delay 100000 x2'");
    rig.save("a", bytes(3 * chunk, 1));
    rig.save("b", bytes(3 * chunk, 2));
    rig.submit({"a"});
    rig.wait_for_sending();
    rig.run([&] { rig.uploads().pause(); });
    rig.run([&] { rig.uploads().resume(); });
    rig.wait_for_sending();
    rig.remove("a");
    EXPECT_EQ(rig.queue_size(), 0);
    rig.submit({"a", "b"});
    EXPECT_THAT((std::set{rig.next(), rig.next()}), ElementsAre("uploaded a", "uploaded b"));
}

TEST(uploads, hold_a_file_that_the_check_refuses) {
    upload_rig rig;
    for (const char* name : {"a", "b"}) rig.save(name, name);
    rig.record("a", std::string(20, 'x'));
    rig.submit({"a", "b"});
    EXPECT_EQ(rig.next(), "uploaded b");
    EXPECT_EQ(rig.count_held(), 1);
}

// The other file is queued before any is held: a slow answer to its check may take longer than they are held.
TEST(uploads, let_held_files_wait_while_others_are_queued_but_not_for_ever) {
    upload_rig rig;
    std::vector<std::string> names = {"a", "b", "c", "d", "e"}; // as many as are uploaded at once
    const std::size_t count = names.size();
    std::vector<platform::unique_handle> locked;
    for (const std::string& name : names) {
        rig.save(name, name);
        locked.push_back(platform::open_file(rig.root().path(name), {.access = platform::access_write}));
    }
    rig.save("other", "other");
    names.push_back("other");
    rig.run([&] { rig.uploads().set_free_space(0); });
    rig.submit(names);
    rig.next("short");
    rig.run([&] {
        rig.uploads().set_free_space(90'000);
        rig.uploads().set_free_space(0);
    });
    rig.wait_until([&] { return rig.count_held() == count; });
    locked.clear();

    rig.skip(60'000);
    for (std::size_t passes = 0; passes < 2 * count; ++passes) rig.next("short");
    EXPECT_EQ(rig.count_held(), count);

    rig.run([&] { rig.uploads().set_free_space(90'000); });
    for (int number = 0; rig.next("uploaded") != "uploaded a"; ++number) { // while new files keep coming
        const std::string name = "new " + std::to_string(number);
        rig.save(name, name);
        rig.submit({name});
    }
}

TEST(uploads, leave_room_for_small_files) {
    upload_rig rig("--switch 'upload delay 100000'");
    const auto count_uploading = [&] {
        return std::ranges::count(std::views::values(rig.transfers()), transfer_kind::uploading,
                                  &transfer_item::kind);
    };
    for (const char* name : {"a", "b", "c"}) rig.save(name, bytes(3 << 20, *name));
    rig.submit({"a", "b", "c"});
    rig.wait_for_sending();
    EXPECT_EQ(count_uploading(), 2);
    rig.save("small", "text");
    rig.submit({"small"});
    rig.wait_until([&] { return count_uploading() != 2; });
    EXPECT_EQ(count_uploading(), 4);
}

TEST(uploads, wait_for_room_in_a_full_account) {
    upload_rig rig("--switch 'quota 100000'");
    rig.save("large", bytes(200'000, 1));
    rig.save("small", bytes(5000, 2));
    rig.submit({"large"});
    EXPECT_EQ(rig.next(), "short large");
    rig.remove("large");
    EXPECT_EQ(rig.next("cleared"), "cleared");

    rig.run([&] { rig.uploads().set_free_space(0); });
    rig.submit({"small"});
    EXPECT_EQ(rig.next(), "short small");
    EXPECT_EQ(rig.next(), "short small"); // repeated while nothing changes
    EXPECT_EQ(rig.stored_chunks(), 0);
    rig.run([&] { rig.uploads().set_free_space(90'000); });
    EXPECT_EQ(rig.next("cleared"), "cleared");
    EXPECT_EQ(rig.next(), "uploaded small");
}

TEST(uploads, tell_when_the_file_server_is_gone_while_the_service_is_there) {
    upload_rig rig;
    rig.run([&] { rig.log_in("http://127.0.0.1:1/f"); }); // nobody listens there
    rig.save("a", "text");
    rig.submit({"a"});
    EXPECT_EQ(rig.next(), "server lost");
    rig.run([&] { rig.log_in(rig.server_url()); });
    EXPECT_EQ(rig.next("uploaded"), "uploaded a");
}

TEST(uploads, go_to_the_server_of_the_latest_log_in) {
    upload_rig rig;
    rig.run([&] { rig.log_in("no URL"); });
    rig.save("a", "text");
    rig.submit({"a"});
    rig.run([&] { rig.log_in("http://127.0.0.1:1/f"); }); // nobody listens there
    rig.run([&] { rig.log_in(rig.server_url()); });
    EXPECT_EQ(rig.next(), "uploaded a");

    const transfer_list list = rig.transfers();
    ASSERT_EQ(list.size(), 1);
    const auto& [path, item] = *list.begin();
    EXPECT_EQ(platform::to_utf8(path), rig.root().path("a"));
    EXPECT_EQ(platform::to_utf8(item.path), rig.root().path("a"));
    EXPECT_TRUE(item.kind == transfer_kind::uploaded && item.size == 4 && item.done == 4 && item.speed == 0);
    EXPECT_TRUE(rig.transfers(0).empty());
}

} // namespace
} // namespace halvesta
