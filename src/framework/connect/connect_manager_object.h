#pragma once

#include "interfaces/frame/connect_manager.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/events_raiser.h"

#include <string>
#include <vector>

namespace framework {

class asyn_io_operation;

// Notifies its sinks of the progress of the frame's connects. Connects without a client's operation are not
// reported.
class CConnectManager final : public platform::com_object<IConnectManager>,
                              private plugin_support::CEventsRaiser<IConnectManagerEvents> {
public:
    HRESULT Advise(IConnectManagerEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IConnectManagerEvents* sink) override { return CEventsRaiser::Unadvise(sink); }

    void on_connect_request(const asyn_io_operation& record, std::string_view host, std::uint16_t port,
                            std::int32_t priority);
    void on_resolve_complete(const asyn_io_operation& record, std::int32_t code,
                             const std::vector<std::string>& addresses);
    void on_connect_attempt(const asyn_io_operation& record, std::int32_t error, std::string_view address);
    void on_connect_complete(const asyn_io_operation& record, std::int32_t error);

    // Returns true while sinks are called. They must not change the frame's connects then.
    bool is_reporting() const { return is_reporting_; }

private:
    template <class Event, class... Arguments>
    void report(const asyn_io_operation& record, Event event, const Arguments&... arguments);

    bool is_reporting_ = false; // frame thread only
};

} // namespace framework
