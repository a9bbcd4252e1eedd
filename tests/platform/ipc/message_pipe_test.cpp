/*
 * Checks a pipe that carries whole messages between clients and one server, reached through a
 * socket at a path. In most tests both sides run in the same thread: a client sends, serve answers
 * what is pending, and only then does the client fetch its reply. Further tests show that clients
 * which are silent, greedy or gone do not hold up the others, that a path has one living server at
 * a time, and that other users are turned away.
 */
#include "platform/ipc/message_pipe.h"

#include "platform/error.h"
#include "platform/threads/wait.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <thread>

#include <linux/securebits.h>

namespace {

using namespace platform;
namespace fs = std::filesystem;

class message_pipes : public testing::Test {
protected:
    // The prefix tells a reply from an error number, as the helpers below return both as strings.
    static std::string echo(std::string_view request) { return "re: " + std::string(request); }

    // Serves the pipe until no client wants anything.
    void serve(const std::function<std::string(std::string_view)>& answer = echo) const {
        while (wait(server.get(), 0) == wait_status::signalled) answer_client(server.get(), answer);
    }
    // Returns the reply, or the error.
    std::string ask(const unique_handle& client, std::string_view request) const {
        if (!send_message(client.get(), request)) return std::to_string(last_error());
        // The request waits in the socket until this call. Without it the client would find no
        // reply, as no other thread serves it.
        serve();
        return receive(client);
    }
    static std::string receive(const unique_handle& client) {
        // With a time limit of 0 this does not wait, so the reply has to be there already. The
        // error is read after the attempt to receive and so belongs to it.
        return receive_message(client.get(), 0).value_or(std::to_string(last_error()));
    }
    unique_handle connect() const { return connect_message_pipe(path); }

    const scratch_folder folder;
    const std::string path = folder.path("pipe");
    unique_handle server = create_message_pipe(path);
};

TEST_F(message_pipes, carry_any_number_of_whole_messages) {
    const unique_handle one = connect(), other = connect();
    EXPECT_EQ(receive(one), std::to_string(socket_timed_out));
    // An empty message is a message too, and a zero byte does not end one.
    for (const std::string& request :
         {std::string("a"), std::string(), std::string("b\0c", 3), std::string(100'000, 'x')}) {
        EXPECT_EQ(ask(one, request), "re: " + request);
        EXPECT_EQ(ask(other, request), "re: " + request);
    }
    for (const char* request : {"1", "2"}) EXPECT_TRUE(send_message(one.get(), request));
    serve();
    EXPECT_EQ(receive(one), "re: 1");
    EXPECT_EQ(receive(one), "re: 2");

    // The socket file stays behind but nobody listens any more. A connected client sees a broken
    // pipe, while a new one is refused.
    server.reset();
    EXPECT_EQ(receive(one), std::to_string(broken_pipe));
    EXPECT_FALSE(connect());
    EXPECT_EQ(last_error(), socket_connection_refused);
}

TEST_F(message_pipes, answer_a_busy_client_beside_any_number_of_silent_ones) {
    const unique_handle busy = connect();
    std::vector<unique_handle> silent;
    for (int i = 0; i < 200; ++i) {
        silent.push_back(connect());
        ASSERT_EQ(ask(busy, "a"), "re: a") << i;
    }
    EXPECT_EQ(receive(silent.front()), std::to_string(broken_pipe)); // it made room for the others
    EXPECT_EQ(ask(silent.back(), "b"), "re: b");
}

TEST_F(message_pipes, let_a_client_wait_for_a_busy_server) {
    // Nobody serves the pipe, so connections pile up until the server's queue is full. The loop
    // ends with the first one that is turned away.
    std::vector<unique_handle> waiting;
    while (unique_handle client = connect()) waiting.push_back(std::move(client));
    EXPECT_EQ(last_error(), socket_would_block);
    EXPECT_FALSE(connect_message_pipe(path, 10));
    EXPECT_EQ(last_error(), socket_would_block);

    const std::jthread late([this] {
        platform::sleep(10);
        serve();
    });
    // There is room again once the other thread begins to serve, so this succeeds long before its
    // time limit.
    EXPECT_TRUE(connect_message_pipe(path, 600'000));
}

TEST_F(message_pipes, disconnect_a_client_that_does_not_take_its_replies) {
    const unique_handle greedy = connect(), other = connect();
    const auto answer = [](std::string_view) { return std::string(50'000, 'x'); };
    // The client never reads, so replies of 50,000 bytes each soon fill its buffer. A server that
    // waited for room would hang in serve; instead it drops the client, and sending fails before
    // or after the 100 tries.
    for (int i = 0; i < 100 && send_message(greedy.get(), "a"); ++i) serve(answer);
    EXPECT_FALSE(send_message(greedy.get(), "a"));
    EXPECT_EQ(ask(other, "b"), "re: b");
}

TEST_F(message_pipes, tell_when_a_client_has_given_up) {
    // The returned handle is destroyed at the end of the statement, so this client is gone before
    // the server looks.
    connect();
    EXPECT_TRUE(answer_client(server.get(), echo)); // it had no request
    // This client also closes at once, but leaves a request behind. Its reply can no longer be
    // delivered, and that is what makes answer_client return false.
    EXPECT_TRUE(send_message(connect().get(), "a"));
    EXPECT_FALSE(answer_client(server.get(), echo));
    const unique_handle patient = connect();
    EXPECT_TRUE(send_message(patient.get(), "b"));
    EXPECT_TRUE(answer_client(server.get(), echo));
    EXPECT_EQ(receive(patient), "re: b");
}

TEST_F(message_pipes, replace_only_the_socket_of_a_dead_server) {
    EXPECT_FALSE(create_message_pipe(path));
    EXPECT_EQ(last_error(), socket_address_in_use);
    EXPECT_EQ(ask(connect(), "a"), "re: a");

    server.reset();
    ASSERT_TRUE(fs::is_socket(folder.native() / "pipe"));
    server = create_message_pipe(path);
    EXPECT_EQ(ask(connect(), "a"), "re: a");

    // Only a socket that nobody serves may be replaced. A file of another kind at the path has to
    // be left untouched.
    folder.write("file", "text");
    EXPECT_FALSE(create_message_pipe(folder.path("file")));
    EXPECT_EQ(content_on_disk(folder.native() / "file"), "text");
}

TEST_F(message_pipes, have_one_server_when_several_start_at_once) {
    for (int round = 0; round < 50; ++round) {
        server.reset(); // leaves its socket behind
        std::vector<unique_handle> servers(4);
        {
            // The threads are joined at the end of this block, so the servers are counted only
            // after all four have finished. Each thread writes to its own element and needs no
            // lock.
            std::vector<std::jthread> starters;
            for (unique_handle& started : servers)
                starters.emplace_back([&] { started = create_message_pipe(path); });
        }
        ASSERT_EQ(std::ranges::count_if(servers, &unique_handle::operator bool), 1) << round;
        server = std::move(*std::ranges::find_if(servers, &unique_handle::operator bool));
        ASSERT_EQ(ask(connect(), "a"), "re: a") << round;
    }
}

TEST_F(message_pipes, lie_in_folders_with_any_path) {
    std::string deep;
    // Three names of 200 characters make the path longer than 600, while a socket address on Linux
    // has room for only 108 bytes.
    for (int i = 0; i < 3; ++i) deep += std::string(200, 'x') + '/';
    fs::create_directories(folder.native() / deep);
    std::ranges::replace(deep, '/', '\\');
    const std::string long_path = folder.path(deep + "pipe");
    server = create_message_pipe(long_path);
    EXPECT_EQ(ask(connect_message_pipe(long_path), "a"), "re: a");

    EXPECT_FALSE(create_message_pipe(folder.path("missing\\pipe")));
    EXPECT_EQ(last_error(), path_not_found);
    EXPECT_FALSE(connect_message_pipe(folder.path("missing")));
}

TEST_F(message_pipes, serve_their_own_user_alone) {
    EXPECT_EQ(fs::status(folder.native() / "pipe").permissions(), fs::perms(0600));

    if (geteuid() != 0) GTEST_SKIP() << "only root can act as another user";
    unique_handle client;
    // The thread becomes another user, but keeps root's right to open any file.
    std::jthread([&] {
        // Without this the kernel would take away the thread's capabilities as its user changes,
        // and the permissions of the socket file would already stop it.
        EXPECT_EQ(prctl(PR_SET_SECUREBITS, SECBIT_NO_SETUID_FIXUP), 0);
        // The library's setresuid would change all threads of the process, the bare system call
        // changes this one alone. The two -1 leave the real and the saved user as they are.
        EXPECT_EQ(syscall(SYS_setresuid, -1, 65534, -1), 0);
        client = connect();
    }).join();
    ASSERT_TRUE(client);
    serve();
    // The connection itself succeeded, so it is the server that has turned the other user away.
    EXPECT_EQ(receive(client), std::to_string(broken_pipe));
}

} // namespace
