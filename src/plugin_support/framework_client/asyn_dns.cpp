#include "plugin_support/framework_client/asyn_dns.h"

#include "plugin_support/com/string_setter.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/frame_thread.h"
#include "plugin_support/machine/address_text.h"

namespace plugin_support {

asyn_dns::asyn_dns() {
    module_frame->CreateDns(resolver_.out());
    vorhelm_assert(resolver_); // the frame makes resolvers on its own thread only
}

HRESULT asyn_dns::resolve(std::string_view host, asyn_io_operation& operation) {
    debug_assert(in_frame_thread());
    return resolver_->Resolve(operation.get(), static_cast<std::uint32_t>(host.size()), host.data());
}

bool read_dns_result(const asyn_io_operation& operation, asyn_dns_result& result) {
    result = {};
    com_ptr<IUnknown> object;
    operation.get()->GetOpObject(object.out());
    const com_ptr<IAsynDnsResult> answer = object.as<IAsynDnsResult>();
    if (!answer) return false;

    CStringSetter host(&result.host);
    answer->GetHostName(&host);
    std::int32_t count = 0;
    answer->GetResult(&result.error, &count);
    for (std::int32_t index = 0; index < count; ++index) {
        std::uint32_t address = 0;
        if (succeeded(answer->GetAddress(static_cast<std::uint32_t>(index), &address)))
            result.addresses.push_back(ip_to_string(address));
    }
    return true;
}

} // namespace plugin_support
