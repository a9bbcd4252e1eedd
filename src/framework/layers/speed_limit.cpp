#include "framework/layers/speed_limit.h"

#include "platform/threads/clock.h"

#include <algorithm>

namespace framework {
namespace {

constexpr std::uint32_t quarter_ms = 250;

// How long a refused caller should wait. A quarter's budget goes to whoever asks first, and with one fixed
// wait that would be the same caller every time.
constexpr std::uint32_t min_retry_ms = 50, max_retry_ms = 200;

std::uint64_t current_quarter() {
    return platform::tick64() / quarter_ms;
}

} // namespace

CSpeedLimit::CSpeedLimit() : meter_(10, quarter_ms) {}

std::uint32_t CSpeedLimit::budget_for_a_quarter() {
    const std::uint64_t speed = meter_.get_speed();
    const std::uint64_t shortfall = speed < limit_ ? limit_ - speed : 0;
    return static_cast<std::uint32_t>((limit_ + shortfall) / 4);
}

HRESULT CSpeedLimit::SetLimit(std::uint32_t limit) {
    const std::scoped_lock guard(lock_);
    limit_ = limit;
    return S_OK;
}

HRESULT CSpeedLimit::GetLimit(std::uint32_t* limit) {
    const std::scoped_lock guard(lock_);
    *limit = limit_;
    return S_OK;
}

// The parent is asked first. Its grant stays charged to it even if less is granted here.
HRESULT CSpeedLimit::Request(std::uint32_t wanted, std::uint32_t* granted, std::uint32_t* wait) {
    std::uint32_t offered = wanted;
    if (const com_ptr<ISpeedLimit> parent = this->parent()) {
        const HRESULT result = parent->Request(wanted, &offered, wait);
        if (offered == 0) {
            *granted = 0;
            return result;
        }
    }
    const std::scoped_lock guard(lock_);
    if (limit_ == unlimited) {
        *granted = offered;
        *wait = 0;
        return S_OK;
    }
    if (const std::uint64_t now = current_quarter(); now != quarter_) {
        quarter_ = now;
        budget_ = budget_for_a_quarter();
    }
    *granted = std::min({offered, wanted, budget_});
    budget_ -= *granted;
    if (*granted == 0) *wait = std::uniform_int_distribution(min_retry_ms, max_retry_ms)(random_);
    return S_OK;
}

HRESULT CSpeedLimit::AddBytes(std::uint32_t bytes) {
    {
        const std::scoped_lock guard(lock_);
        meter_.add_bytes(bytes);
    }
    const com_ptr<ISpeedLimit> parent = this->parent();
    return parent ? parent->AddBytes(bytes) : S_OK;
}

HRESULT CSpeedLimit::GetSpeed(std::uint32_t* speed) {
    const std::scoped_lock guard(lock_);
    *speed = static_cast<std::uint32_t>(std::min<std::uint64_t>(meter_.get_speed(), UINT32_MAX));
    return S_OK;
}

HRESULT CSpeedLimit::SetParent(ISpeedLimit* parent) {
    com_ptr<ISpeedLimit> changed = parent; // the old one is released outside the lock
    const std::scoped_lock guard(lock_);
    std::swap(parent_, changed);
    return S_OK;
}

HRESULT CSpeedLimit::GetParent(ISpeedLimit** parent) {
    *parent = this->parent().detach();
    return *parent ? S_OK : E_NOINTERFACE;
}

com_ptr<ISpeedLimit> CSpeedLimit::parent() const {
    const std::scoped_lock guard(lock_);
    return parent_;
}

} // namespace framework
