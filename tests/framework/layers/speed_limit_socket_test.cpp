/*
 * Runs the socket that CreateSpeedLimitSocket puts around a plain one over a real loopback
 * connection, with a scripted limit for each direction. The fixture connects through the wrapper
 * and keeps the other end as the peer. Tests script the grants before they start a request, and
 * then compare its outcome with what the limit has counted: charged adds up what was granted, and
 * moved what the socket reported as transferred.
 */
#include "framework/plain_peer.h"
#include "framework/request.h"
#include "interfaces/frame/asyn_tcp_socket.h"
#include "interfaces/frame/speed_limit.h"

#include <deque>

namespace framework {
namespace {

// Grants the scripted amounts, and then everything.
struct scripted_limit final : platform::com_object<ISpeedLimit> {
    HRESULT Request(std::uint32_t wanted, std::uint32_t* granted, std::uint32_t* wait) override {
        *granted = wanted;
        if (!grants.empty()) *granted = grants.front(), grants.pop_front();
        *wait = pause;
        charged += *granted;
        return S_OK;
    }
    HRESULT AddBytes(std::uint32_t bytes) override { return moved += bytes, S_OK; }

    HRESULT SetLimit(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT GetLimit(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetSpeed(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT SetParent(ISpeedLimit*) override { return E_NOTIMPL; }
    HRESULT GetParent(ISpeedLimit**) override { return E_NOTIMPL; }

    std::deque<std::uint32_t> grants;
    std::uint32_t pause = 0;
    std::uint32_t charged = 0;
    std::uint32_t moved = 0;
};

class speed_limit_socket : public testing::Test {
protected:
    speed_limit_socket() {
        started.run([&] {
            com_ptr<IAsynTcpSocket> inner;
            started.frame->CreateTcpSocket(inner.out());
            EXPECT_EQ(
                started.frame->CreateSpeedLimitSocket(inner.get(), read.get(), write.get(), socket.out()),
                S_OK);
        });
        request connect(started);
        EXPECT_EQ(
            connect.run([&](auto* it) { return socket->Connect(it, 9, "127.0.0.1", listener.port(), 0); }),
            (outcome{0, 0}));
        peer = listener.accept();
    }

    // Declared first and so destroyed last: the socket and its limits are released while the frame
    // still exists.
    started_frame started;
    const plain_listener listener;
    const com_ptr<scripted_limit> read = platform::make_object<scripted_limit>();
    const com_ptr<scripted_limit> write = platform::make_object<scripted_limit>();
    com_ptr<IAsynTcpSocket> socket;
    plain_socket peer;
};

TEST_F(speed_limit_socket, transfers_what_is_granted_and_waits_for_more) {
    // The read gets 3 bytes, is put off twice, gets 4, and takes the last 3 after the script has
    // run out: 3 + 4 + 3 = 10.
    read->grants = {3, 0, 0, 4};
    peer.send("0123456789");
    request whole(started, 10);
    EXPECT_EQ(whole.run([&](auto* it) { return socket->ReadComplete(it); }), (outcome{0, 10}));
    EXPECT_EQ(whole.text(10), "0123456789");
    EXPECT_EQ(read->moved, 10u);

    write->grants = {4};
    request some(started, "0123456789");
    EXPECT_EQ(some.run([&](auto* it) { return socket->Write(it); }), (outcome{0, 4}));
    std::uint32_t length = 0;
    some->GetOpBufferRange(nullptr, &length);
    // A write cut to its grant of 4 must still leave the caller's range at its full 10 bytes.
    EXPECT_EQ(length, 10u);
    EXPECT_EQ(write->moved, 4u);
    EXPECT_EQ(peer.receive(4), "0123");
}

// Otherwise a stream of short reads, as TLS gives them, would stay far below its limit.
TEST_F(speed_limit_socket, keeps_what_a_short_read_has_left_of_its_grant) {
    // The first read is charged 100 and uses 1. The next two find 99 left and are charged 1 each,
    // and the last fits into the 99 that remain: 100 + 1 + 1 + 0 = 102.
    for (const std::uint32_t window : {100, 100, 100, 10}) {
        peer.send("x");
        request some(started, window);
        EXPECT_EQ(some.run([&](auto* it) { return socket->Read(it); }), (outcome{0, 1}));
    }
    EXPECT_EQ(read->charged, 102u);
}

TEST_F(speed_limit_socket, drops_what_waits_when_it_is_closed) {
    read->grants = {0};
    // Long enough that the wait cannot run out during the test.
    read->pause = 1'000'000;
    request waiting(started, 10), second(started, 10);
    EXPECT_EQ(waiting.start([&](auto* it) { return socket->Read(it); }), S_OK);
    EXPECT_EQ(second.start([&](auto* it) { return socket->Read(it); }), E_UNEXPECTED);
    started.run([&] { EXPECT_EQ(socket->Close(), S_OK); });
    // The close does not complete the waiting request; it is just dropped.
    EXPECT_FALSE(waiting.has_ended());
    socket->AddRef();
    EXPECT_EQ(socket->Release(), 1u); // no timer holds it
}

TEST_F(speed_limit_socket, ends_a_request_that_is_refused_after_its_wait) {
    read->grants = {0};
    request waiting(started, 10);
    started.run([&] {
        EXPECT_EQ(socket->Read(waiting.get()), S_OK);
        // Done in the same action as the read, so the retry cannot come in between. When it comes,
        // the refusal can no longer be returned from Read and has to end the request instead.
        waiting->NewOpBuffer(5); // the window does not fit any more
    });
    waiting.wait();
    EXPECT_EQ(waiting.result(), (outcome{-1, 0}));
}

} // namespace
} // namespace framework
