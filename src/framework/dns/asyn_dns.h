#pragma once

#include "framework/frame/asyn_io_manager.h"
#include "interfaces/frame/asyn_dns.h"
#include "platform/com/com_object.h"

namespace framework {

// Resolves names for one frame. It keeps no state per look-up, so many can be pending.
class CAsynDns final : public platform::com_object<IAsynDns> {
public:
    explicit CAsynDns(asyn_io_manager& manager) : manager_(manager) {}

    HRESULT Resolve(IAsynIoOperation* operation, std::uint32_t host_length, const char* host) override;

private:
    asyn_io_manager& manager_;
};

} // namespace framework
