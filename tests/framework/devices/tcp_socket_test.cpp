/*
 * Exercises the frame's TCP socket against a plain peer on the loopback address. Requests start
 * the socket's methods on the frame thread, and their outcome gives the error and the byte count.
 * Read ends with whatever has arrived, while ReadComplete goes on until the window of its
 * operation is full. The socket must be connected before it transfers anything, and closed before
 * it connects again, even after a failed connect. The later tests close, release or time out the
 * socket while requests are pending.
 */
#include "framework/plain_peer.h"
#include "framework/request.h"
#include "interfaces/frame/asyn_tcp_socket.h"
#include "platform/error.h"

#include <thread>

namespace framework {
namespace {

class tcp_socket : public testing::Test {
protected:
    // Only starts the connect, so a test can also check a refused start or wait for a failure.
    HRESULT start_connect(request& connect, std::uint16_t port) {
        return connect.start(
            [&](IAsynIoOperation* it) { return socket->Connect(it, 9, "127.0.0.1", port, 0); });
    }
    // The system finishes the handshake before accept() is called, so waiting for the connect
    // first does not block.
    plain_socket connect() {
        request connect(started);
        EXPECT_EQ(start_connect(connect, listener.port()), S_OK);
        EXPECT_EQ(connect.wait(), (outcome{0, 0}));
        return listener.accept();
    }
    HRESULT close() {
        HRESULT answer{};
        started.run([&] { answer = socket->Close(); });
        return answer;
    }

    // These functions reach the socket through the fixture, so they keep working after a test has
    // replaced it.
    std::function<HRESULT(IAsynIoOperation*)> read = [this](auto* it) { return socket->Read(it); };
    std::function<HRESULT(IAsynIoOperation*)> write = [this](auto* it) { return socket->Write(it); };
    std::function<HRESULT(IAsynIoOperation*)> read_complete = [this](auto* it) {
        return socket->ReadComplete(it);
    };
    std::function<HRESULT(IAsynIoOperation*)> write_complete = [this](auto* it) {
        return socket->WriteComplete(it);
    };

    started_frame started;
    const plain_listener listener;
    // Comes after the frame that creates it, and is thus also released before that frame is
    // destroyed.
    com_ptr<IAsynTcpSocket> socket = [this] {
        com_ptr<IAsynTcpSocket> made;
        started.run([&] { EXPECT_EQ(started.frame->CreateTcpSocket(made.out()), S_OK); });
        return made;
    }();
};

TEST_F(tcp_socket, transfers_both_ways_and_reports_its_addresses) {
    const plain_socket peer = connect();
    EXPECT_EQ(request(started, "hello").run(write), (outcome{0, 5}));
    EXPECT_EQ(peer.receive(5), "hello");
    // The buffer has room for 100 bytes, yet the 5 that arrive are enough to complete a plain
    // read.
    request answer(started, 100);
    EXPECT_EQ(answer.start(read), S_OK);
    peer.send("world");
    EXPECT_EQ(answer.wait(), (outcome{0, 5}));
    EXPECT_EQ(answer.text(5), "world");

    std::uint32_t address = 0;
    std::uint16_t port = 0;
    started.run([&] {
        EXPECT_EQ(socket->GetPeerAddress(&address, &port), S_OK);
        EXPECT_EQ(address, htonl(INADDR_LOOPBACK));
        EXPECT_EQ(port, listener.port());
        EXPECT_EQ(socket->GetLocalAddress(&address, &port), S_OK);
        EXPECT_EQ(address, htonl(INADDR_LOOPBACK));
    });
    ::shutdown(peer.get(), SHUT_WR);
    // The end of the peer's data is not an error: the read succeeds with 0 bytes.
    EXPECT_EQ(answer.run(read), (outcome{0, 0}));
}

TEST_F(tcp_socket, refuses_what_its_state_does_not_allow) {
    request operation(started, 10);
    EXPECT_EQ(socket->Read(operation.get()), E_ACCESSDENIED); // wrong thread
    EXPECT_EQ(socket->ReadComplete(operation.get()), E_ACCESSDENIED);
    EXPECT_EQ(socket->Close(), E_ACCESSDENIED);
    // From here on the calls run on the frame thread, so it is the missing connection that refuses
    // them.
    EXPECT_EQ(operation.start(read), E_UNEXPECTED);
    EXPECT_EQ(operation.start(read_complete), E_UNEXPECTED);
    EXPECT_EQ(close(), E_UNEXPECTED);
    std::uint32_t address;
    std::uint16_t port;
    started.run([&] {
        EXPECT_EQ(socket->GetLocalAddress(&address, &port), E_FAIL);
        EXPECT_EQ(socket->Connect(operation.get(), 0, "", 80, 0), E_INVALIDARG);
        EXPECT_EQ(socket->Connect(nullptr, 9, "127.0.0.1", 80, 0), E_INVALIDARG);
        EXPECT_EQ(socket->SetSocketParam(0), E_INVALIDARG);
        EXPECT_EQ(socket->SetRecvBufferSize(0), E_INVALIDARG);
    });

    const plain_socket peer = connect();
    EXPECT_EQ(start_connect(operation, listener.port()), E_UNEXPECTED);
    EXPECT_EQ(request(started).start(read), E_INVALIDARG); // no buffer
    // Reads refuse the parameter -1. None of these refusals uses up the operation, which is read
    // into successfully at the end.
    operation->SetOpParam(-1);
    EXPECT_EQ(operation.start(read), E_INVALIDARG);
    EXPECT_EQ(operation.start(read_complete), E_INVALIDARG);
    operation->SetOpParam(0);
    EXPECT_EQ(operation.start(read), S_OK);
    EXPECT_EQ(operation.start(read), E_INVALIDARG); // already pending
    peer.send("x");
    EXPECT_EQ(operation.wait(), (outcome{0, 1}));
}

TEST_F(tcp_socket, connects_again_after_close) {
    const reserved_port closed;
    request operation(started, 10);
    EXPECT_EQ(start_connect(operation, closed.port()), S_OK);
    EXPECT_EQ(operation.wait(), (outcome{platform::socket_connection_refused, 0}));
    // A failed connect does not return the socket to its initial state: connecting again is
    // refused until Close, and a read is accepted only to end with an error.
    EXPECT_EQ(start_connect(operation, listener.port()), E_UNEXPECTED);
    EXPECT_EQ(operation.run(read), (outcome{platform::socket_not_connected, 0}));
    EXPECT_EQ(close(), S_OK);
    const plain_socket peer = connect();
    peer.send("x");
    EXPECT_EQ(operation.run(read), (outcome{0, 1}));
}

TEST_F(tcp_socket, fills_the_whole_window) {
    plain_socket peer = connect();
    request whole(started, 120);
    // The window covers bytes 10 to 109 of the 120; what lies outside it must not be counted.
    whole->SetOpBufferRange(10, 100);
    whole->SetOpPosition(7, 0);
    EXPECT_EQ(whole.start(read_complete), S_OK);
    // A second complete read is refused while one is pending, but writing in the other direction
    // is not held up.
    EXPECT_EQ(request(started, 10).start(read_complete), E_UNEXPECTED); // one at a time
    peer.send(std::string(40, 'a'));
    EXPECT_EQ(request(started, "both ways").run(write_complete), (outcome{0, 9}));
    EXPECT_EQ(peer.receive(9), "both ways");
    // Only 40 of the 100 bytes have been sent, so the request must still be waiting.
    EXPECT_FALSE(whole.has_ended());
    peer.send(std::string(60, 'b'));
    EXPECT_EQ(whole.wait(), (outcome{0, 100}));
    // The text starts at the beginning of the buffer, so the first 10 bytes in front of the window
    // are cut off.
    EXPECT_EQ(whole.text(110).substr(10), std::string(40, 'a') + std::string(60, 'b'));
    std::uint32_t offset, length;
    std::uint64_t position;
    whole->GetOpBufferRange(&offset, &length);
    whole->GetOpPosition(&position);
    // The range and the position change while the request makes progress. After success they are
    // back at the values set above, so the request can be started again unchanged.
    EXPECT_THAT((std::array<std::uint64_t, 3>{offset, length, position}), testing::ElementsAre(10, 100, 7));

    // If the peer closes early, the partial data is reported as 0 bytes.
    EXPECT_EQ(whole.start(read_complete), S_OK);
    peer.send("thirty");
    // Assigning an empty socket closes the peer's end, after 6 of the 100 bytes.
    peer = plain_socket();
    EXPECT_EQ(whole.wait(), (outcome{0, 0}));
    // The six bytes are in the buffer all the same, at 10 to 15, although the outcome says 0.
    EXPECT_EQ(whole.text(16).substr(10), "thirty");
}

TEST_F(tcp_socket, reports_the_bytes_received_before_an_error) {
    plain_socket peer = connect();
    request whole(started, 100);
    EXPECT_EQ(whole.start(read_complete), S_OK);
    peer.send(std::string(40, 'a'));
    // The reset would discard unread bytes: wait until they have been read.
    for (std::uint32_t length = 100; length != 60;
         started.run([&] { whole->GetOpBufferRange(nullptr, &length); }))
        std::this_thread::yield();
    peer.reset();
    // Unlike an early end of the data, an error reports the part that had arrived.
    EXPECT_EQ(whole.wait(), (outcome{platform::socket_connection_reset, 40}));
    std::uint64_t position;
    whole->GetOpPosition(&position);
    // After an error the position is not put back, but stays 40 bytes on.
    EXPECT_EQ(position, 40u);
}

TEST_F(tcp_socket, ends_plain_requests_when_it_is_closed_and_drops_complete_ones) {
    const plain_socket peer = connect();
    request plain(started, 10), whole(started, 10), sending(started, 64 << 20);
    EXPECT_EQ(sending.start(write), S_OK); // more than fits into the system's buffers
    EXPECT_EQ(whole.start(read_complete), S_OK);
    EXPECT_EQ(plain.start(read), S_OK);
    EXPECT_EQ(close(), S_OK);
    EXPECT_EQ(plain.wait(), (outcome{platform::operation_aborted, 0}));
    // Part of the data may have left already, so only the error is compared.
    EXPECT_EQ(sending.wait().error, platform::operation_aborted);
    // Close drops a complete read without telling anyone. Waiting for this request would block
    // forever.
    EXPECT_FALSE(whole.has_ended());
    EXPECT_EQ(whole.start(read), E_UNEXPECTED);
}

TEST_F(tcp_socket, may_be_closed_again_by_a_client_destroyed_with_its_request) {
    // Holds the socket and is itself held only by the request, so it is destroyed as a consequence
    // of closing that socket.
    struct client : operation_sink {
        // Closes the socket a second time, as a result of the first Close. It has to find the
        // socket closed already.
        ~client() override { EXPECT_EQ(socket->Close(), E_UNEXPECTED); }

        com_ptr<IAsynTcpSocket> socket;
    };
    const plain_socket peer = connect();
    started.run([&] {
        auto reader = platform::make_object<client>();
        reader->socket = socket;
        com_ptr<IAsynIoOperation> operation;
        started.frame->CreateAsynIoOperation(reader.get(), operation.out());
        operation->SetOpParam(0);
        operation->NewOpBuffer(10);
        operation->SetOpBufferRange(0, 10);
        EXPECT_EQ(socket->ReadComplete(operation.get()), S_OK);
        reader = nullptr; // now only the request holds it
        EXPECT_EQ(socket->Close(), S_OK);
    });
}

TEST_F(tcp_socket, may_be_released_while_it_reads) {
    const plain_socket peer = connect();
    request whole(started, 10);
    EXPECT_EQ(whole.start(read_complete), S_OK);
    // One task for all three steps: the data and the end of the stream are there, but the frame
    // thread cannot handle them before the socket is released.
    started.run([&] {
        peer.send("five!");
        ::shutdown(peer.get(), SHUT_WR);
        socket = nullptr;
    });
    // Releasing the socket ends the complete read with an error, where Close would have dropped
    // it. The five bytes sent are not reported.
    EXPECT_EQ(whole.wait(), (outcome{platform::operation_aborted, 0}));
    // An empty answer shows that the connection was really closed.
    EXPECT_EQ(peer.receive(1), "");
}

// The frame thread may be about to start the next read just then.
TEST_F(tcp_socket, may_be_released_on_any_thread_while_it_reads) {
    for (int round = 0; round < 50; ++round) {
        const plain_socket peer = connect();
        request whole(started, 1000);
        EXPECT_EQ(whole.start(read_complete), S_OK);
        // Declared after the peer, so the thread is joined before the peer's socket is closed.
        const std::jthread sender([&] {
            // At most 200 bytes come, too few to fill the 1000, so the read cannot succeed.
            // MSG_NOSIGNAL keeps a send to the closed connection from ending the process with
            // SIGPIPE.
            for (int i = 0; i < 200; ++i) ::send(peer.get(), "x", 1, MSG_NOSIGNAL);
        });
        // Waits until at least ten bytes are in, so that the release meets a read in full
        // progress.
        std::uint32_t left = 1000;
        while (left > 990) started.run([&] { whole->GetOpBufferRange(nullptr, &left); });
        // Happens on the test thread while bytes still arrive. The many rounds vary the moment at
        // which it strikes.
        socket = nullptr;
        EXPECT_NE(whole.wait().error, 0);
        // The next round connects through this member again and needs a new socket.
        started.run([&] { EXPECT_EQ(started.frame->CreateTcpSocket(socket.out()), S_OK); });
    }
}

TEST_F(tcp_socket, times_out_a_receive_and_the_send_pending_with_it) {
    const plain_socket peer = connect();
    started.run([&] { EXPECT_EQ(socket->SetSocketParam(5), S_OK); });
    // Far more than the system's buffers take, so the send is still pending when the read times
    // out.
    request sending(started, 64 << 20);
    EXPECT_EQ(sending.start(write), S_OK);
    // The peer sends nothing, so only the time limit can end this read. It also aborts the send,
    // though that had no failure of its own.
    EXPECT_EQ(request(started, 10).run(read), (outcome{platform::operation_aborted, 0}));
    EXPECT_EQ(sending.wait().error, platform::operation_aborted);
    for (const std::int32_t longest : {-1, -2, INT32_MAX}) { // none of them exceeds the timer limit
        // The limit can be changed on the open connection, which has survived the timeout: the
        // reads below work without connecting again.
        started.run([&] { EXPECT_EQ(socket->SetSocketParam(longest), S_OK); });
        request next(started, 1);
        EXPECT_EQ(next.start(read), S_OK);
        peer.send("x");
        EXPECT_EQ(next.wait(), (outcome{0, 1}));
    }
}

} // namespace
} // namespace framework
