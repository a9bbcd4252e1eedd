#include "framework/connect/connect_manager_object.h"

#include "framework/devices/asyn_io_operation.h"
#include "plugin_support/com/string_ex.h"

namespace framework {
namespace {

IAsynIoOperation* client_of(const asyn_io_operation& record) {
    return record.handler() ? record.handler()->client_operation() : nullptr;
}

} // namespace

template <class Event, class... Arguments>
void CConnectManager::report(const asyn_io_operation& record, Event event, const Arguments&... arguments) {
    IAsynIoOperation* const operation = client_of(record);
    if (!operation) return;
    is_reporting_ = true;
    raise(event, operation, arguments...);
    is_reporting_ = false;
}

void CConnectManager::on_connect_request(const asyn_io_operation& record, std::string_view host,
                                         std::uint16_t port, std::int32_t priority) {
    const plugin_support::STRING_EX text(host);
    report(record, &IConnectManagerEvents::OnConnectRequest, text.length, text.data, port, priority);
}

void CConnectManager::on_resolve_complete(const asyn_io_operation& record, std::int32_t code,
                                          const std::vector<std::string>& addresses) {
    const plugin_support::STRING_ARRAY_EX texts(addresses);
    report(record, &IConnectManagerEvents::OnResolveComplete, code, texts);
}

void CConnectManager::on_connect_attempt(const asyn_io_operation& record, std::int32_t error,
                                         std::string_view address) {
    const plugin_support::STRING_EX text(address);
    report(record, &IConnectManagerEvents::OnConnectAttempt, error, text.length, text.data);
}

void CConnectManager::on_connect_complete(const asyn_io_operation& record, std::int32_t error) {
    report(record, &IConnectManagerEvents::OnConnectComplete, error);
}

} // namespace framework
