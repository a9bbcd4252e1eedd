// What clients see is the same in the frame's three modes, except where a test here names one.
#include "framework/devices/accept_manager.h"
#include "framework/plain_peer.h"
#include "framework/request.h"
#include "interfaces/frame/asyn_file.h"
#include "interfaces/frame/asyn_tcp_listener.h"
#include "interfaces/frame/asyn_tcp_socket.h"
#include "interfaces/frame/asyn_udp_socket.h"
#include "platform/error.h"
#include "platform/files/file.h"
#include "plugin_support/com/string_setter.h"
#include "support/fast_clock.h"
#include "support/scratch_folder.h"

#include <deque>
#include <latch>

namespace framework {
namespace {

using platform::make_object;
using testing::ElementsAre;

// An outcome pairs an error code with a byte count, so {0, 4} elsewhere stands for a transfer of
// four bytes. Connects, accepts and flushes move no data and end with a count of 0.
constexpr outcome succeeded_without_bytes{0, 0};
constexpr outcome aborted{platform::operation_aborted, 0};

// A listener on loopback, with the accepts that were started on it.
class open_listener {
public:
    // Opening on port 0 lets the system pick a free port, so tests that run side by side do not
    // collide. The chosen port has to be read back, because connect() needs it.
    explicit open_listener(started_frame& started) : started_(started) {
        started.run([&] { started.frame->CreateTcpListener2(listener.out()); });
        request(started).run([&](auto* it) { return listener->Open2(htonl(INADDR_LOOPBACK), 0, it); });
        std::string address;
        plugin_support::CStringSetter setter(&address);
        started.run([&] { EXPECT_EQ(listener->GetLocalAddress(&setter, &port_), S_OK); });
    }

    // The returned reference stays good while more accepts are added, since emplace_back on a
    // deque does not move the elements it already has. A vector would break the tests that hold an
    // earlier accept.
    request& accept() {
        request& added = accepts.emplace_back(started_);
        EXPECT_EQ(added.start([&](auto* it) { return listener->Accept(it); }), S_OK);
        return added;
    }
    // This works before any accept was started, because the system completes the handshake for a
    // listening socket by itself.
    plain_socket connect() const {
        plain_socket client = connect_to_loopback(port_);
        EXPECT_NE(client.get(), -1);
        return client;
    }
    void close() {
        started_.run([&] { EXPECT_EQ(listener->Close(), S_OK); });
    }

    // Some tests take only this pointer out of a temporary open_listener. The helper does not
    // close the listener when it goes, so it is still open afterwards.
    com_ptr<IAsynTcpListener2> listener;
    std::deque<request> accepts;

private:
    started_frame& started_;
    std::uint16_t port_ = 0;
};

// Returns as soon as the connection stands, which does not need the server to have called accept()
// yet. Callers fetch the other end afterwards.
com_ptr<IAsynTcpSocket> connect_to(started_frame& started, const plain_listener& server) {
    com_ptr<IAsynTcpSocket> socket;
    started.run([&] { started.frame->CreateTcpSocket(socket.out()); });
    EXPECT_EQ(
        request(started).run([&](auto* it) { return socket->Connect(it, 9, "127.0.0.1", server.port(), 0); }),
        succeeded_without_bytes);
    return socket;
}

struct mode {
    const char* name;
    setting_values settings;
    // Decides which result times_a_receive_out_only_with_a_port expects; the other tests do not
    // look at it.
    bool uses_port;

    // GoogleTest finds this by argument-dependent lookup, and PrintToStringParamName makes the
    // printed text the suffix of the test's name. So each name must be unique and consist of
    // letters, digits and underscores.
    friend void PrintTo(const mode& it, std::ostream* out) { *out << it.name; }
};

class every_mode : public testing::TestWithParam<mode> {
protected:
    // Members are built in this order and destroyed in reverse: the clock is in place before the
    // frame starts and stays until the frame is gone.
    const fast_clock fast{100};
    started_frame started{GetParam().settings};
    IAsynFrame3& frame = *started.frame;
};

// The last mode passes the first setting of both lists, and expects what UI mode alone gives.
INSTANTIATE_TEST_SUITE_P(
    , every_mode,
    testing::Values(mode{"port", {}, true}, mode{"port_less", port_less_mode, false},
                    mode{"ui", ui_mode, true},
                    mode{"ui_wins_over_port_less", {*ui_mode.begin(), *port_less_mode.begin()}, true}),
    testing::PrintToStringParamName());

TEST_P(every_mode, fires_timers_in_order) {
    enum timer : std::uint32_t { first, second, killed, repeating };
    const auto sink = make_object<timer_sink>();
    std::vector<std::uint32_t> fired;
    std::latch done(1);
    sink->on_timer = [&](std::uint32_t id) {
        EXPECT_EQ(frame.IsInAsynFrameThread(), S_OK);
        fired.push_back(id);
        if (id == second) frame.SetTimer(sink.get(), repeating, 50, true);
        // The third repeat is the last: the timers are killed within its callback, before the
        // latch opens, so a fourth id in the list would mean that KillTimers came too late.
        if (std::ranges::count(fired, repeating) < 3) return;
        frame.KillTimers(sink.get());
        done.count_down();
    };
    // All calls are made in one action on the frame thread. No timer can fire between them, so the
    // kill surely comes before the 10 ms of its timer are handled.
    started.run([&] {
        frame.SetTimer(sink.get(), first, 0, false);
        frame.SetTimer(sink.get(), killed, 10, false);
        frame.SetTimer(sink.get(), second, 200, false);
        frame.KillTimer(sink.get(), killed);
    });
    done.wait();
    // Comparing on the frame thread puts this after the callback that opened the latch has
    // returned. That callback uses locals of this test, which must not go away under it.
    started.run([&] { EXPECT_THAT(fired, ElementsAre(first, second, repeating, repeating, repeating)); });
}

TEST_P(every_mode, delivers_the_messages_of_many_threads_in_order) {
    constexpr int posters = 4, messages_each = 2000;
    const auto sink = make_object<message_sink>();
    // Holds for each poster the number that must come next. A lost, doubled or overtaken message
    // makes the comparison in the sink fail.
    std::vector<std::intptr_t> next(posters);
    sink->on_message = [&](auto, std::intptr_t poster, std::intptr_t number) {
        EXPECT_EQ(number, next[poster]++);
    };
    frame.RegisterMessageSink(sink.get());
    std::vector<std::jthread> threads;
    for (int poster = 0; poster < posters; ++poster)
        threads.emplace_back([&, poster] {
            for (int i = 0; i < messages_each - 1; ++i) frame.PostMessage(sink.get(), 0, poster, i);
            // The last number is sent and not posted. SendMessage must return only after the sink
            // has handled it, and with it the 1999 messages posted before it, or the counts read
            // below would be too low.
            EXPECT_EQ(frame.SendMessage(sink.get(), 0, poster, messages_each - 1), S_OK);
        });
    // Destroying a jthread joins it, so all four posters have finished before the counts are
    // checked.
    threads.clear();
    EXPECT_THAT(next, testing::Each(messages_each));
    frame.UnregisterMessageSink(sink.get());
}

TEST_P(every_mode, fires_a_timer_while_messages_never_end) {
    const auto messages = make_object<message_sink>();
    const auto timer = make_object<timer_sink>();
    std::latch fired(1);
    // Every message posts its successor, so the queue never runs dry. A loop that looked at its
    // timers only when idle would never fire this one.
    messages->on_message = [&](auto...) { frame.PostMessage(messages.get(), 0, 0, 0); };
    timer->on_timer = [&](auto) { fired.count_down(); };
    frame.RegisterMessageSink(messages.get());
    frame.PostMessage(messages.get(), 0, 0, 0);
    started.run([&] { frame.SetTimer(timer.get(), 1, 100, false); });
    fired.wait();
    // On the frame thread this cannot fall into the middle of a callback, which uses the sink and
    // the frame.
    started.run([&] { frame.UnregisterMessageSink(messages.get()); });
}

TEST_P(every_mode, connects_sends_and_receives) {
    const plain_listener server;
    const auto socket = connect_to(started, server);
    const plain_socket peer = server.accept();
    started.run([&] { socket->SetSocketParam(-1); });
    EXPECT_EQ(request(started, "ping").run([&](auto* it) { return socket->WriteComplete(it); }),
              (outcome{0, 4}));
    EXPECT_EQ(peer.receive(4), "ping");

    request read(started, 4);
    // Started before the peer sends anything. The two bytes of the first send must not end it, as
    // ReadComplete has to fill the whole range of four.
    read.start([&](auto* it) { return socket->ReadComplete(it); });
    peer.send("po");
    peer.send("ng");
    EXPECT_EQ(read.wait(), (outcome{0, 4}));
    EXPECT_EQ(read.text(4), "pong");

    // Nothing is left to receive, so this read is still pending when the socket is closed, and the
    // close has to end it.
    read.start([&](auto* it) { return socket->Read(it); });
    started.run([&] { socket->Close(); });
    EXPECT_EQ(read.wait(), aborted);
}

TEST_P(every_mode, times_a_receive_out_only_with_a_port) {
    const plain_listener server;
    const auto socket = connect_to(started, server);
    const plain_socket peer = server.accept();
    const auto later = make_object<timer_sink>();
    // The data comes at 200 ms, after the limit of 100 ms set below. With a port the read has been
    // aborted by then; without one it is still pending and gets these four bytes.
    later->on_timer = [&](auto) { peer.send("late"); };
    request read(started, 4);
    const outcome result = read.run([&](auto* it) {
        socket->SetSocketParam(100);
        const HRESULT reading = socket->Read(it);
        frame.SetTimer(later.get(), 1, 200, false);
        return reading;
    });
    EXPECT_EQ(result, GetParam().uses_port ? aborted : (outcome{0, 4}));
    // Where the read was aborted, the timer is still to fire. Its callback uses the peer, so it
    // has to be killed before the locals go.
    started.run([&] { frame.KillTimers(later.get()); });
}

TEST_P(every_mode, moves_a_datagram) {
    com_ptr<IAsynUdpSocket> socket;
    std::uint16_t port = 0;
    started.run([&] {
        frame.CreateUdpSocket(socket.out());
        // Port 0 asks for a free one, which is then read back as the destination: the socket sends
        // the datagram to itself.
        socket->Bind(0);
        socket->GetLocalAddress(nullptr, &port);
    });
    request read(started, 16), write(started, "echo");
    write->SetPeerAddress(htonl(INADDR_LOOPBACK), port);
    // The read is pending while the same socket writes, so both directions must work at once. It
    // has room for 16 bytes and ends with the 4 of the datagram.
    read.start([&](auto* it) { return socket->Read(it); });
    EXPECT_EQ(write.run([&](auto* it) { return socket->Write(it); }), (outcome{0, 4}));
    EXPECT_EQ(read.wait(), (outcome{0, 4}));
    EXPECT_EQ(read.text(4), "echo");
}

TEST_P(every_mode, accepts_connections_that_come_before_and_after_the_request) {
    open_listener server(started);
    const auto expect_connection = [&](request& accept, const plain_socket& client) {
        // A failed ASSERT leaves just this lambda, before it asks for the object of an accept that
        // brought none.
        ASSERT_EQ(accept.wait(), succeeded_without_bytes);
        com_ptr<IUnknown> accepted;
        accept->GetOpObject(accepted.out());
        request(started, "hi").run([&](auto* it) { return accepted.as<IAsynTcpSocket>()->Write(it); });
        EXPECT_EQ(client.receive(2), "hi");
    };
    const plain_socket early = server.connect();
    expect_connection(server.accept(), early);
    // Here the accept is started first and the client connects after it, the reverse of the case
    // above.
    request& waiting = server.accept();
    expect_connection(waiting, server.connect());
}

TEST_P(every_mode, aborts_the_accepts_of_a_closed_listener) {
    open_listener server(started);
    // Two more than the manager admits at a time, so that in port-less mode the close meets
    // admitted accepts and queued ones. Both kinds have to end as aborted.
    for (std::size_t i = 0; i < accept_manager::max_accepting + 2; ++i) server.accept();
    server.close();
    for (request& accept : server.accepts) EXPECT_EQ(accept.wait(), aborted);
}

TEST_P(every_mode, creates_writes_flushes_and_reads_a_file) {
    const scratch_folder folder;
    const std::string path = folder.path("file");
    const auto path_length = static_cast<std::uint32_t>(path.size());
    EXPECT_EQ(request(started).run(
                  [&](auto* it) { return frame.CreateFileWithSize(it, 6, 0, path_length, path.data()); }),
              succeeded_without_bytes);
    com_ptr<IAsynFile> file;
    started.run([&] {
        frame.CreateFile(file.out());
        file->Open(path_length, path.data(), platform::access_read | platform::access_write,
                   platform::share_read, platform::open_existing, 0);
    });

    request write(started, "data"), read(started, 6);
    // Four bytes at position 2 fill the file exactly to its size of 6 and leave the first two
    // bytes zero, which the read then has to show.
    write->SetOpPosition(2, 0);
    EXPECT_EQ(write.run([&](auto* it) { return file->Write(it); }), (outcome{0, 4}));
    EXPECT_EQ(request(started).run([&](auto* it) { return file->Flush(it); }), succeeded_without_bytes);
    EXPECT_EQ(read.run([&](auto* it) { return file->Read(it); }), (outcome{0, 6}));
    // The length must be given, because the text starts with a zero byte and would otherwise be
    // taken as empty.
    EXPECT_EQ(read.text(6), std::string("\0\0data", 6));
    EXPECT_EQ(content_on_disk(folder.native() / "file"), read.text(6));
}

TEST_P(every_mode, stops_on_the_frame_thread_without_delivering_what_is_pending) {
    com_ptr<IAsynIoOperation> accept;
    const auto sink = make_object<operation_sink>();
    sink->on_complete = [](auto) { ADD_FAILURE(); };
    com_ptr<IAsynTcpListener2> listener = open_listener(started).listener;
    started.run([&] {
        frame.CreateAsynIoOperation(sink.get(), accept.out());
        accept->SetOpParam(0);
        EXPECT_EQ(listener->Accept(accept.get()), S_OK);
    });
    // The close aborts the accept during the stop. Its outcome is recorded in the operation, but
    // the sink is not called any more, or on_complete would report a failure.
    started.stop([&] { EXPECT_EQ(listener->Close(), S_OK); });
    EXPECT_EQ(outcome_of(accept.get()), aborted);
    // The count goes from 2 to 1. The test gives back the operation's reference by hand, and the
    // last one belongs to the com_ptr.
    EXPECT_EQ(sink->Release(), 1u); // the frame drops its reference without touching the sink
}

// ---- Port-less mode ----

TEST(port_less_mode, wakes_only_the_last_accept_of_a_listener) {
    started_frame started(port_less_mode);
    open_listener server(started);
    // Declarators are evaluated from left to right, so the second accept is the newer one. The
    // single connection must end that one and leave the older pending until the close.
    request &first = server.accept(), &last = server.accept();
    const plain_socket client = server.connect();
    EXPECT_EQ(last.wait(), succeeded_without_bytes);
    server.close();
    EXPECT_EQ(first.wait(), aborted);
}

TEST(port_less_mode, admits_a_queued_accept_when_there_is_room) {
    const std::function<void(open_listener&)> ways_to_make_room[] = {
        [](open_listener& full) { full.connect(); },
        [](open_listener& full) {
            // This way never calls Close(). It drops the requests and the test's own reference to
            // the listener, and that alone must free their places.
            full.accepts.clear();
            full.listener = nullptr;
        },
    };
    for (const auto& make_room : ways_to_make_room) {
        started_frame started(port_less_mode);
        // Two listeners of one frame share the limit: the accepts of the full one keep the accept
        // of the other waiting.
        open_listener full(started), server(started);
        for (std::size_t i = 0; i < accept_manager::max_accepting; ++i) full.accept();
        const plain_socket client = server.connect();
        request& queued = server.accept();
        // An empty action makes the test wait for the frame thread. The client is connected
        // already, so an accept admitted by mistake would have had its chance to end before the
        // check.
        started.run([] {});
        EXPECT_FALSE(queued.has_ended());

        make_room(full);
        EXPECT_EQ(queued.wait(), succeeded_without_bytes);
    }
}

TEST(port_less_mode, aborts_and_releases_the_accepts_of_an_open_listener_at_the_stop) {
    started_frame started(port_less_mode);
    const com_ptr<IAsynTcpListener2> listener = open_listener(started).listener;
    com_ptr<IAsynIoOperation> accept;
    started.run([&] {
        started.frame->CreateAsynIoOperation(make_object<operation_sink>().get(), accept.out());
        accept->SetOpParam(0);
        EXPECT_EQ(listener->Accept(accept.get()), S_OK);
        accept->Detach();
    });
    started.stop();
    EXPECT_EQ(outcome_of(accept.get()), aborted);
    // detach() takes the reference from the com_ptr without releasing it, so a count of 0 shows
    // that the frame keeps none. The outcome has to be read before this, as the operation is gone
    // afterwards.
    EXPECT_EQ(accept.detach()->Release(), 0u);
}

// ---- UI mode ----

// A frame whose frame thread is the test's own.
class in_ui_thread : public testing::Test {
protected:
    in_ui_thread() {
        EXPECT_EQ(plugin->Init(true, nullptr, nullptr, 0), S_OK);
        frame->RegisterMessageSink(sink.get());
    }
    // A test may have stopped the frame already, so this Uninit can be the second in a row. The
    // sink is taken out only after the stop.
    ~in_ui_thread() override {
        plugin->Uninit();
        frame->UnregisterMessageSink(sink.get());
    }

    // Callbacks come on the test's own thread, and only while it dispatches. A test that blocked
    // in a plain wait for the event would never see it set.
    void dispatch_until_done() { platform::dispatch_messages_until(done.get()); }

    const com_ptr<IAsynFramePlugin> plugin = make_frame();
    const com_ptr<IAsynFrame3> frame = plugin.as<IAsynFrame3>();
    const com_ptr<message_sink> sink = make_object<message_sink>();
    const platform::unique_handle done = platform::create_event(platform::reset::automatic);
};

TEST_F(in_ui_thread, fires_a_timer_that_was_set_outside_a_callback) {
    const auto timer = make_object<timer_sink>();
    timer->on_timer = [&](auto) { platform::set_event(done.get()); };
    // Allowed without started.run, since the test's thread is the frame thread. No callback is
    // running whose end could make the frame look at its timers, so the call itself must see to
    // the wake-up.
    EXPECT_EQ(frame->SetTimer(timer.get(), 1, 1, false), S_OK);
    dispatch_until_done();
}

// As when a callback opens a dialog.
TEST_F(in_ui_thread, does_not_nest_callbacks_when_one_dispatches) {
    std::vector<std::uint32_t> returned;
    sink->on_message = [&](std::uint32_t type, auto...) {
        if (type == 1) {
            frame->PostMessage(sink.get(), 2, 0, 0);
            platform::dispatch_messages_until(platform::create_timer(20).get());
        }
        // Recorded when a callback is about to return, not when it starts. If message 2 were
        // delivered inside the dispatching callback of message 1, the list would read 2, 1.
        returned.push_back(type);
        if (returned.size() == 2) platform::set_event(done.get());
    };
    frame->PostMessage(sink.get(), 1, 0, 0);
    dispatch_until_done();
    EXPECT_THAT(returned, ElementsAre(1, 2));
}

TEST_F(in_ui_thread, releases_an_operation_that_was_forwarded_at_the_stop) {
    com_ptr<IAsynIoOperation> operation;
    frame->CreateAsynIoOperation(make_object<operation_sink>().get(), operation.out());
    operation->SetOpParam(0);
    ASSERT_EQ(frame->PostCompletion(operation.get()), S_OK);
    operation->Detach();
    // Returns once something is in the thread's message queue. The completion has then been
    // forwarded but not dispatched, which is the state in which the stop must find it.
    platform::wait(platform::current_message_queue());
    EXPECT_EQ(plugin->Uninit(), S_OK);
    EXPECT_EQ(operation.detach()->Release(), 0u);
}

TEST_F(in_ui_thread, abandons_what_was_forwarded_at_the_stop_and_starts_again) {
    std::vector<std::uint32_t> delivered;
    sink->on_message = [&](std::uint32_t type, auto...) {
        delivered.push_back(type);
        platform::set_event(done.get());
    };
    frame->PostMessage(sink.get(), 1, 0, 0);
    platform::wait(platform::current_message_queue());
    EXPECT_EQ(plugin->Uninit(), S_OK);
    EXPECT_EQ(frame->IsInAsynFrameThread(), S_FALSE);
    // A zero timeout only looks: the stop must leave nothing of message 1 in the queue, where the
    // next run could pick it up.
    EXPECT_EQ(platform::wait(platform::current_message_queue(), 0), platform::wait_status::timed_out);

    EXPECT_EQ(plugin->Init(true, nullptr, nullptr, 0), S_OK);
    frame->PostMessage(sink.get(), 2, 0, 0);
    dispatch_until_done();
    EXPECT_THAT(delivered, ElementsAre(2));
}

} // namespace
} // namespace framework
