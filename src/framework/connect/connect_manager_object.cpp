#include "framework/connect/connect_manager_object.h"

#include "framework/devices/asyn_io_operation.h"
#include "plugin_support/com/string_ex.h"

namespace framework {
namespace {

IAsynIoOperation* client_of(const asyn_io_operation& record) {
    return record.handler() ? record.handler()->client_operation() : nullptr;
}

} // namespace

void CConnectManager::on_connect_request(const asyn_io_operation& record, std::string_view host,
                                         std::uint16_t port, std::int32_t priority) {
    const plugin_support::STRING_EX text(host);
    if (IAsynIoOperation* const operation = client_of(record))
        raise(&IConnectManagerEvents::OnConnectRequest, operation, text.length, text.data, port, priority);
}

void CConnectManager::on_resolve_complete(const asyn_io_operation& record, std::int32_t code,
                                          const std::vector<std::string>& addresses) {
    const plugin_support::STRING_ARRAY_EX texts(addresses);
    if (IAsynIoOperation* const operation = client_of(record))
        raise(&IConnectManagerEvents::OnResolveComplete, operation, code, texts);
}

void CConnectManager::on_connect_attempt(const asyn_io_operation& record, std::int32_t error,
                                         std::string_view address) {
    const plugin_support::STRING_EX text(address);
    if (IAsynIoOperation* const operation = client_of(record))
        raise(&IConnectManagerEvents::OnConnectAttempt, operation, error, text.length, text.data);
}

void CConnectManager::on_connect_complete(const asyn_io_operation& record, std::int32_t error) {
    if (IAsynIoOperation* const operation = client_of(record))
        raise(&IConnectManagerEvents::OnConnectComplete, operation, error);
}

} // namespace framework
