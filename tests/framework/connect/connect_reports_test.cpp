// The notifications and statistics that the frame's connects produce.
#include "framework/devices/tcp_socket.h"
#include "framework/dns/resolver.h"
#include "framework/frame_thread.h"
#include "framework/own_names.h"
#include "framework/plain_peer.h"
#include "framework/started_frame.h"
#include "support/stored_numbers.h"

#include <sstream>

namespace framework {
namespace {

using platform::make_object;
using testing::ElementsAre;
using testing::Pair;

// Each callback turns its arguments into one line of text, so a test can compare the whole
// sequence of notifications at once, order included.
struct listener final : platform::com_object<IConnectManagerEvents> {
    HRESULT OnConnectRequest(IAsynIoOperation*, std::uint32_t length, const char* host, std::uint32_t,
                             std::int32_t priority) override {
        return note("request", std::string_view(host, length), priority);
    }
    HRESULT OnResolveComplete(IAsynIoOperation*, std::int32_t code, tagSTRING_ARRAY found) override {
        // Takes the second address found, so the lookup must yield at least two.
        return note("resolved", code, found.count, found.items[1].view());
    }
    HRESULT OnConnectAttempt(IAsynIoOperation*, std::int32_t error, std::uint32_t length,
                             const char* address) override {
        return note("attempt", error, std::string_view(address, length));
    }
    HRESULT OnConnectComplete(IAsynIoOperation* operation, std::int32_t error) override {
        ended = operation;
        return note("complete", error);
    }

    template <class... Parts>
    HRESULT note(const Parts&... parts) {
        // A space follows every part, the last one too, which is why the expected lines end in
        // one: note("complete", 0) gives "complete 0 ".
        std::ostringstream text;
        ((text << parts << ' '), ...);
        lines.push_back(text.str());
        return S_OK;
    }

    std::vector<std::string> lines;
    IAsynIoOperation* ended = nullptr;
};

TEST(connect_reports, report_every_step_and_keep_the_averages) {
    const plain_listener second("127.1.0.2");
    const own_names names;
    platform::replace_host_lookup(
        [](const std::string&) { return std::vector<std::string>{"127.1.0.1", "127.1.0.2"}; });
    ASSERT_TRUE(acquire_resolver());
    const auto statistics = make_object<stored_numbers>();
    // A stored average to start from, so the test can see that a new measurement is combined with
    // it and does not replace it.
    statistics->values["connect_manager/connect_time_average"] = 1000;
    const auto log = make_object<listener>();
    std::binary_semaphore ended(0);
    const auto sink = make_object<operation_sink>();
    sink->on_complete = [&](auto) { ended.release(); };
    {
        frame_thread frame(statistics.get());
        frame.engine.connects->reports().Advise(log.get());
        const auto operation = make_object<CAsynIoOperation>(
            frame.engine.io_manager, std::make_shared<CAsynIoOperationObjects>(), sink.get());
        operation->SetOpParam(0);
        const auto socket = make_object<CAsynTcpSocket>(frame.engine);
        // 8 is the length of "two.test" and 7 the priority; both come back in the request line.
        frame.run([&] { socket->Connect(operation.get(), 8, "two.test", second.port(), 7); });
        ended.acquire();
        EXPECT_EQ(log->ended, operation.get());
        frame.run([&] { socket->Close(); });
        // Pairs with acquire_resolver() and needs the frame's io_manager, so it has to happen
        // before the frame leaves this block.
        release_resolver(frame.engine.io_manager);
    }
    // The failed first attempt is reported on its own, while the connect as a whole still
    // completes with 0.
    EXPECT_THAT(log->lines, ElementsAre("request two.test 7 ", "resolved 0 2 127.1.0.2 ",
                                        "attempt 10061 127.1.0.1 ", "attempt 0 127.1.0.2 ", "complete 0 "));
    // The duration differs from run to run, so the single measurement is the reference: had it
    // been 20, the average would be (1000 + 20) / 2 = 510.
    const std::int64_t once = statistics->values["connect_manager_once/connect_time_average"];
    EXPECT_EQ(statistics->values["connect_manager/connect_time_average"], (1000 + once) / 2);
    // Uses count(), because operator[] would itself create the missing entry.
    EXPECT_EQ(statistics->values.count("connect_manager/dns_time_average"), 1u);
}

} // namespace
} // namespace framework
