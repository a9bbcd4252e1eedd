#include "framework/dns/sync_dns.h"

#include "framework/dns/resolver.h"
#include "platform/threads/wait.h"

#include <cstring>
#include <map>
#include <memory>
#include <mutex>

namespace framework {
namespace {

class event_lookup final : public dns_request {
public:
    event_lookup(const char* host, platform::handle event) : dns_request(host), event_(event) {}

private:
    void on_end() override { platform::set_event(event_); }

    const platform::handle event_;
};

std::mutex table_lock;
std::map<std::intptr_t, std::unique_ptr<event_lookup>> table;
std::intptr_t last_handle = 0; // handles are never reused

// Returns the look-up, or null if there is no such handle. Requires the lock.
const dns_request* find(std::intptr_t handle) {
    const auto found = table.find(handle);
    return found == table.end() ? nullptr : found->second.get();
}

} // namespace
} // namespace framework

using namespace framework;

std::intptr_t sync_dns_request(const char* host, platform::handle event, std::uint32_t guard) {
    if (guard != sync_dns_guard) return 0;
    const std::scoped_lock hold(table_lock);
    const auto& lookup = table[++last_handle] = std::make_unique<event_lookup>(host, event);
    dns_submit(*lookup);
    return last_handle;
}

std::int32_t sync_dns_result(std::intptr_t handle) {
    const std::scoped_lock hold(table_lock);
    const dns_request* const lookup = find(handle);
    return lookup ? static_cast<std::int32_t>(lookup->result()) : -1;
}

std::uint32_t sync_dns_count(std::intptr_t handle) {
    const std::scoped_lock hold(table_lock);
    const dns_request* const lookup = find(handle);
    return lookup ? static_cast<std::uint32_t>(lookup->addresses().size()) : 0;
}

std::int32_t sync_dns_address(std::intptr_t handle, std::uint32_t index, char* buffer, std::uint32_t size) {
    const std::scoped_lock hold(table_lock);
    const dns_request* const lookup = find(handle);
    if (size != 0) *buffer = '\0';
    if (!lookup || index >= lookup->addresses().size()) return -1;
    const std::string& address = lookup->addresses()[index];
    if (address.size() >= size) return -1;
    std::memcpy(buffer, address.c_str(), address.size() + 1);
    return 0;
}

std::int32_t sync_dns_cancel(std::intptr_t handle) {
    const std::scoped_lock hold(table_lock);
    const dns_request* const lookup = find(handle);
    if (!lookup) return -1;
    dns_cancel(*lookup);
    table.erase(handle);
    return 0;
}
