#include "host/objects/msg_pool.h"

#include "host/stores/profile_entry.h"
#include "platform/settings/profile.h"
#include "plugin_support/text/decimal.h"

#include <algorithm>

namespace pindrel {

using plugin_support::scoped_lock;

void msg_pool::set_file(std::string_view path) {
    const scoped_lock guard(lock_);
    file_ = path;
}

std::string msg_pool::get(std::int32_t number) {
    const scoped_lock guard(lock_);
    if (!loaded_) load();
    const auto found = templates_.find(number);
    return found == templates_.end() ? std::string() : found->second;
}

// Reads the templates. A line whose number is out of order gets the previous number plus one.
void msg_pool::load() {
    std::int64_t next = 1;
    for (const std::string& line : platform::profile_section(file_, "download")) {
        const profile_entry entry(line);
        next = std::max<std::int64_t>(next, plugin_support::string_to_long(std::string(entry.key)));
        templates_[next++] = entry.value;
    }
    loaded_ = true;
}

} // namespace pindrel
