#pragma once

#include "framework/devices/socket_device.h"
#include "framework/frame/asyn_io_handler.h"
#include "interfaces/frame/asyn_frame.h"
#include "plugin_support/url/proxy_info.h"

#include <functional>

namespace framework {

// The base of the classes that try one kind of proxy over a connection of their own. A verifier lives on the
// frame thread and reports once; destroying it ends the test and closes the connection.
class proxy_verifier : private asyn_io_handler {
public:
    // May destroy the verifier.
    using result_callback = std::function<void(proxy_test_result result)>;

    // Returns the verifier for the proxy's type, not yet started. Throws std::bad_alloc.
    static std::unique_ptr<proxy_verifier> create(singleton_instance& engine,
                                                  const plugin_support::proxy_info& proxy);

    virtual ~proxy_verifier() = default;

    void start(result_callback on_result);

protected:
    proxy_verifier(singleton_instance& engine, const plugin_support::proxy_info& proxy,
                   std::uint32_t buffer_size);

    // Starts the first request on record_; by default a plain connect to the proxy.
    virtual void connect();
    // Starts the next request on record_, or finishes.
    virtual void on_request_complete(std::int32_t error) = 0;
    // Reports the result. The object may be gone when this returns.
    void finish(proxy_test_result result) { std::exchange(on_result_, {})(result); }

    const plugin_support::proxy_info proxy_;
    asyn_socket_device device_;
    asyn_io_operation* const record_; // never null

private:
    void on_io_complete(asyn_io_operation& record) override { on_request_complete(record.result_error()); }

    result_callback on_result_;
};

} // namespace framework
