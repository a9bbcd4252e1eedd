#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_dns.h"

#include <string>
#include <string_view>
#include <vector>

namespace plugin_support {

class asyn_io_operation;

// Resolves host names. A look-up that was started completes at the handler of its operation. Frame thread
// only.
class asyn_dns {
public:
    asyn_dns();

    HRESULT resolve(std::string_view host, asyn_io_operation& operation);

private:
    com_ptr<IAsynDns> resolver_;
};

struct asyn_dns_result {
    std::int32_t error = -1; // 0 on success
    std::string host;
    std::vector<std::string> addresses; // dotted IPv4 addresses
};

// Reads the result of a completed look-up. Returns false, with `result` cleared, if the operation holds none.
bool read_dns_result(const asyn_io_operation& operation, asyn_dns_result& result);

} // namespace plugin_support
