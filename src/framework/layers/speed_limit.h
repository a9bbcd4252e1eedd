#pragma once

#include "interfaces/frame/speed_limit.h"
#include "platform/com/com_object.h"
#include "plugin_support/base/speed_calculator.h"

#include <optional>
#include <random>

namespace framework {

// Grants a byte budget per quarter of a second: a quarter of the limit, plus a quarter of the amount by which
// the speed over the last 2.5 seconds fell short of the limit. Refused callers get waits of varying length,
// so that all have their turn. Thread-safe.
class CSpeedLimit final : public platform::com_object<ISpeedLimit> {
public:
    CSpeedLimit();

    HRESULT SetLimit(std::uint32_t limit) override; // takes effect in the next quarter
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
    std::optional<std::uint64_t> quarter_; // that budget_ is for; none before the first limited request
    std::uint32_t budget_ = 0;
    std::minstd_rand random_;
};

} // namespace framework
