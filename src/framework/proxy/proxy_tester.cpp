#include "framework/proxy/proxy_tester.h"

#include "framework/proxy/proxy_verifier.h"
#include "platform/threads/wait.h"

namespace framework {

using plugin_support::proxy_info;

// One test, shared by the caller and the frame thread. The caller starts and cancels it with sent messages,
// which fail when no loop runs. Once it has started, the caller does not leave before `ended_` is set.
class proxy_tester::test final : public platform::com_object<IAsynMessageEvents> {
public:
    test(proxy_tester& owner, proxy_info proxy) : owner_(owner), proxy_(std::move(proxy)) {}

    // Blocks until the test has ended, and returns its result.
    proxy_test_result run(platform::handle cancel_event) {
        if (!ended_) return proxy_test_not_run;
        owner_.messages_.register_sink(this);
        const proxy_test_result result = send(start_message) ? wait(cancel_event) : proxy_test_not_run;
        owner_.messages_.unregister_sink(this);
        return result;
    }

    // Closes the connection and wakes the caller. Frame thread only.
    void finish(proxy_test_result result) {
        const com_ptr<test> kept = this; // the caller may release it as soon as it wakes
        owner_.running_.erase(this);
        verifier_.reset();
        result_ = result;
        platform::set_event(ended_.get());
    }

private:
    enum message : std::uint32_t { start_message, cancel_message };

    bool send(message type) {
        return succeeded(platform::catch_bad_alloc([&] { return owner_.messages_.send({this, type}); }));
    }

    proxy_test_result wait(platform::handle cancel_event) {
        const platform::handle events[] = {cancel_event, ended_.get()};
        const auto [status, index] = platform::wait_any(events);
        const bool signalled = status == platform::wait_status::signalled;
        if (signalled && events[index] == ended_.get()) return result_;
        if (!send(cancel_message)) platform::wait(ended_.get()); // the end of the loop finishes the test
        return signalled ? proxy_test_cancelled : proxy_test_not_run;
    }

    HRESULT OnMessage(std::uint32_t type, std::intptr_t, std::intptr_t) override {
        if (type == cancel_message)
            finish(proxy_test_cancelled);
        else if (failed(platform::catch_bad_alloc([&] { start(); })))
            finish(proxy_test_failed);
        return S_OK;
    }
    HRESULT OnMessageCanceled(std::uint32_t, std::intptr_t, std::intptr_t) override { return S_OK; }

    void start() {
        owner_.running_.insert(this);
        verifier_ = proxy_verifier::create(owner_.engine_, proxy_);
        verifier_->start([this](proxy_test_result result) { finish(result); });
    }

    proxy_tester& owner_;
    const proxy_info proxy_;
    const platform::unique_handle ended_ = platform::create_event(platform::reset::manual);
    std::atomic<proxy_test_result> result_{proxy_test_not_run};
    std::unique_ptr<proxy_verifier> verifier_; // frame thread only
};

HRESULT proxy_tester::verify(proxy_record& record, platform::handle cancel_event, std::uint32_t& result) {
    if (record.host.length == 0) {
        result = proxy_unreachable;
        return E_INVALIDARG;
    }
    std::optional<proxy_info> proxy = proxy_info::from_record(record);
    if (!proxy) return E_INVALIDARG;
    if (record.type != plugin_support::SOCKS5_PROXY && record.type != plugin_support::HTTP_PROXY)
        record.type = proxy->proxy_type = plugin_support::FTP_PROXY;
    result = platform::reset_event(cancel_event)
                 ? platform::make_object<test>(*this, std::move(*proxy))->run(cancel_event)
                 : proxy_test_not_run;
    return S_OK;
}

void proxy_tester::stop() {
    while (!running_.empty()) (*running_.begin())->finish(proxy_test_not_run);
}

} // namespace framework
