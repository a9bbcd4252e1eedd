#include "framework/dns/dns_local_repository.h"

#include "platform/threads/clock.h"

namespace framework {

void dns_local_repository::store(const std::string& name, std::span<const rrecord> addresses) {
    const std::uint64_t now = platform::tick64();
    std::vector<entry> entries;
    for (const rrecord& record : addresses)
        if (record.ttl != 0) entries.push_back({record.address, now + std::uint64_t{record.ttl} * 1000});
    if (!entries.empty()) names_[name] = std::move(entries);
}

std::vector<std::string> dns_local_repository::lookup(const std::string& name) {
    const auto found = names_.find(name);
    if (found == names_.end()) return {};
    std::vector<std::string> fresh;
    for (const entry& known : found->second)
        if (platform::tick64() < known.stale_at) fresh.push_back(known.address);
    if (fresh.empty()) names_.erase(found);
    return fresh;
}

} // namespace framework
