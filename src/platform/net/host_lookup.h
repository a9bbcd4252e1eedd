#pragma once

#include "platform/handle.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform {

// Asks the system itself for the IPv4 addresses of a host. That takes as long as it takes, on a thread of its
// own that nobody can end; whoever does not care any more destroys the look-up and may be unloaded.
class host_lookup {
public:
    host_lookup(const std::string& host, handle event); // sets the event when it has ended

    bool has_ended() const;
    std::vector<std::string> addresses() const; // dotted; none before the end, or when there are none

private:
    struct outcome;

    std::shared_ptr<outcome> outcome_;
};

// For tests: what later look-ups ask instead of the system, until the call is made with nothing.
void replace_host_lookup(std::function<std::vector<std::string>(const std::string& host)> resolve);

} // namespace platform
