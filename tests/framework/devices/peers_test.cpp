// Sockets against real peer programs.
#include "framework/request.h"
#include "interfaces/frame/asyn_tcp_socket.h"
#include "peers/nginx_server.h"
#include "platform/error.h"
#include "support/running_program.h"

namespace framework {
namespace {

class peers : public testing::Test {
protected:
    // ASSERT_EQ needs a function returning void and leaves only this one; the calling test goes on
    // after a failure.
    void connect_to(std::uint16_t port) {
        request connect(started);
        ASSERT_EQ(connect.run([&](auto* it) { return socket->Connect(it, 9, "127.0.0.1", port, 0); }),
                  (outcome{0, 0}));
    }

    started_frame started;
    // Declared after the frame because its initialiser uses it. The same socket serves all
    // connections of a test.
    com_ptr<IAsynTcpSocket> socket = [this] {
        com_ptr<IAsynTcpSocket> made;
        started.run([&] { EXPECT_EQ(started.frame->CreateTcpSocket(made.out()), S_OK); });
        return made;
    }();
};

// The command that socat runs for the connection, and the expected outcome of a ten-byte read.
struct behaviour {
    const char* script;
    outcome read;
    // Goes to SetSocketParam; with -1 the read waits for as long as the peer takes.
    std::int32_t timeout_ms = -1;

    friend void PrintTo(const behaviour& it, std::ostream* out) { *out << it.script; }
};

class socat : public peers, public testing::WithParamInterface<behaviour> {};

TEST_P(socat, is_read_as_it_behaves) {
    // Port 0 lets the system choose a free one, so the test has to learn it from socat's log. The
    // two -d options make socat print it, and 2>&1 brings it into the output read here.
    running_program program("socat -d -d TCP-LISTEN:0,bind=127.0.0.1 SYSTEM:'" +
                            std::string(GetParam().script) + "' 2>&1");
    const std::string line = program.find_line("listening"); // "... on AF=2 127.0.0.1:12345"
    connect_to(static_cast<std::uint16_t>(std::stoi(line.substr(line.rfind(':') + 1))));
    started.run([&] { socket->SetSocketParam(GetParam().timeout_ms); });
    request ten(started, 10);
    EXPECT_EQ(ten.run([&](auto* it) { return socket->ReadComplete(it); }), GetParam().read);
}

// The pause in the second script splits the data, and ReadComplete has to join 5 + 5 bytes. The
// third delivers only 5 of 10, which counts as 0 bytes without an error. The last never answers,
// so the limit of 20 ends the read.
INSTANTIATE_TEST_SUITE_P(, socat,
                         testing::Values(behaviour{"printf 0123456789", {0, 10}},
                                         behaviour{"printf 01234; sleep 0.05; printf 56789", {0, 10}},
                                         behaviour{"printf 01234", {0, 0}}, // ends early
                                         behaviour{"cat >/dev/null", {platform::operation_aborted, 0}, 20}));

TEST_F(peers, are_web_servers_that_send_much_or_nothing) {
    // With 444, nginx closes the connection without sending any response.
    const nginx_server server({.directives = "location /no { return 444; }"});
    constexpr std::size_t size = 3'000'000;
    server.files().write("large", std::string(size, 'x'));
    const auto fetch = [&](std::string_view path) {
        connect_to(server.port());
        // Under HTTP/1.0 without keep-alive the server closes after its answer, and this ends the
        // loop below with a read of 0 bytes.
        request question(started, "GET " + std::string(path) + " HTTP/1.0\r\n\r\n");
        EXPECT_EQ(question.run([&](auto* it) { return socket->WriteComplete(it); }).error, 0);
        // Far smaller than the file, so the answer takes at least 30 reads into the same buffer.
        request answer(started, 100'000);
        std::size_t received = 0;
        do {
            EXPECT_EQ(answer.run([&](auto* it) { return socket->Read(it); }).error, 0);
            received += answer.result().bytes;
        } while (answer.result().bytes != 0);
        // Closing makes the socket ready for the connect of the next fetch.
        started.run([&] { EXPECT_EQ(socket->Close(), S_OK); });
        return received;
    };
    // Greater, not equal, because the response headers are counted too.
    EXPECT_GT(fetch("/large"), size);
    EXPECT_EQ(fetch("/no"), 0u);
}

} // namespace
} // namespace framework
