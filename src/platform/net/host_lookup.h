#pragma once

#include "platform/handle.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform {

// Resolves a host's IPv4 addresses with the system resolver, on a thread of its own that has no timeout and
// cannot be cancelled. To abandon the look-up, destroy this object; the caller's library may then be
// unloaded.
class host_lookup {
public:
    host_lookup(const std::string& host, handle event); // sets the event when it finishes

    bool is_finished() const;
    std::vector<std::string> addresses() const; // dotted; empty until it has finished, or if none was found

private:
    struct outcome;

    std::shared_ptr<outcome> outcome_;
};

// Replaces the system resolver for later look-ups, for tests. An empty function restores it.
void replace_host_lookup(std::function<std::vector<std::string>(const std::string& host)> resolve);

} // namespace platform
