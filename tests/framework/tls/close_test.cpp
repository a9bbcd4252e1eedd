// Ending a TLS socket at every step of its handshake and first exchange.
#include "framework/tls/tls_client.h"
#include "peers/nginx_server.h"
#include "peers/test_authority.h"

namespace framework {
namespace {

// A limit that cuts the traffic below the TLS socket into small steps, and reports the start and the end of
// each.
class stepping_limit final : public platform::com_object<ISpeedLimit> {
public:
    explicit stepping_limit(std::function<void()> on_step) : on_step_(std::move(on_step)) {}

    HRESULT Request(std::uint32_t wanted, std::uint32_t* granted, std::uint32_t*) override {
        *granted = std::min(wanted, 100u);
        return on_step_(), S_OK;
    }
    HRESULT AddBytes(std::uint32_t) override { return on_step_(), S_OK; }

    HRESULT SetLimit(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT GetLimit(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetSpeed(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT SetParent(ISpeedLimit*) override { return E_NOTIMPL; }
    HRESULT GetParent(ISpeedLimit**) override { return E_NOTIMPL; }

private:
    const std::function<void()> on_step_;
};

class tls_close : public testing::TestWithParam<const char*> {
protected:
    // Connects, asks and reads, with a Close queued at that step; step 0 is the connect itself. Returns true
    // if the answer came first.
    bool answer_comes_before(int closing_step) {
        int step = 0;
        const auto closer = platform::make_object<message_sink>();
        const auto limit = platform::make_object<stepping_limit>([&] {
            if (++step == closing_step) started.frame->PostMessage(closer.get(), 0, 0, 0);
        });
        tls_client client(started, limit.get());
        closer->on_message = [&](auto...) { EXPECT_EQ(client.socket->Close(), S_OK); };
        started.frame->RegisterMessageSink(closer.get());

        request exchange(started, "GET /\r\n");
        const auto succeeds = [&](const std::function<HRESULT(IAsynIoOperation*)>& call) {
            if (exchange.start(call) == E_UNEXPECTED) return false; // closed between two requests
            EXPECT_THAT(exchange.wait().error, testing::AnyOf(0, layer_aborted));
            return exchange.result().error == 0;
        };
        const bool answered = succeeds([&](auto* it) {
                                  const HRESULT result =
                                      client.socket->Connect(it, 9, "127.0.0.1", server.port(), 0);
                                  return closing_step == 0 ? client.socket->Close() : result;
                              }) &&
                              succeeds([&](auto* it) { return client.socket->Write(it); }) &&
                              succeeds([&](auto* it) { return client.socket->Read(it); });

        started.run([&] { closing_step = -1; }); // behind the queued Close
        started.run([] {});                      // behind what that has posted
        EXPECT_FALSE(exchange.has_ended()) << "a request ended twice";
        started.frame->UnregisterMessageSink(closer.get());
        return answered;
    }

    test_authority authority;
    const nginx_server server{{authority.issue(), "", GetParam()}};
    started_frame started{setting_values{{"ssl/ca_file", authority.ca_file()}}};
};

TEST_P(tls_close, ends_the_request_once_at_every_step) {
    int step = 0;
    while (!answer_comes_before(step)) ASSERT_LT(++step, 500);
    EXPECT_GT(step, 20);
}

// The last reference goes on this thread, wherever the frame thread is in the handshake.
TEST_P(tls_close, by_a_release_on_another_thread_ends_the_request_once) {
    for (int releasing_step = 1; releasing_step < 20; ++releasing_step) {
        std::binary_semaphore reached{0};
        int step = 0;
        const auto limit = platform::make_object<stepping_limit>([&] {
            if (++step == releasing_step) reached.release();
        });
        tls_client client(started, limit.get());
        request connecting(started);
        client.start_connect(connecting, server.port());
        reached.acquire();
        client.socket = nullptr;
        EXPECT_THAT(connecting.wait(), testing::AnyOf(established, aborted));
        started.run([&] { client.inner->Close(); });
        started.run([] {});
        EXPECT_FALSE(connecting.has_ended());
    }
}

INSTANTIATE_TEST_SUITE_P(, tls_close, testing::Values("TLSv1.2", "TLSv1.3"));

} // namespace
} // namespace framework
