#pragma once

#include "interfaces/speed_limit.h"
#include "platform/com/com_object.h"
#include "plugin_support/base/speed_calculator.h"

#include <optional>

namespace framework {

// A byte budget for every quarter of a second: a quarter of the limit, and a quarter of what the traffic of
// the last two and a half seconds fell short of it. Any thread may ask.
class CSpeedLimit final : public platform::com_object<ISpeedLimit> {
public:
    CSpeedLimit();

    HRESULT SetLimit(std::uint32_t limit) override; // holds from the next quarter on
    HRESULT GetLimit(std::uint32_t* limit) override;
    HRESULT Request(std::uint32_t wanted, std::uint32_t* granted, std::uint32_t* wait) override;
    HRESULT AddBytes(std::uint32_t bytes) override;
    HRESULT GetSpeed(std::uint32_t* speed) override;
    HRESULT SetParent(ISpeedLimit* parent) override;
    HRESULT GetParent(ISpeedLimit** parent) override;

private:
    std::uint32_t budget_for_a_quarter();
    com_ptr<ISpeedLimit> parent() const;

    com_ptr<ISpeedLimit> parent_;
    plugin_support::speed_calculator meter_;
    std::uint32_t limit_ = unlimited;
    std::optional<std::uint64_t> quarter_; // the one that the budget is for; none before a limited request
    std::uint32_t budget_ = 0;
};

} // namespace framework
