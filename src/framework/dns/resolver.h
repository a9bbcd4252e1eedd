// The one name service of the process. Every frame holds it while it runs.
#pragma once

#include "framework/dns/dns_request.h"

namespace framework {

bool acquire_resolver(); // false when the system has no thread or event to give

// Ends the look-ups of the frame. With the last frame the service stops and all others end, too.
void release_resolver(const asyn_io_manager& frame);

// Both from any thread. An IPv4 address, or a name that is known here, ends before dns_submit returns; one
// submitted while nothing runs waits for the next start. A cancelled request does not end.
void dns_submit(dns_request& request);
void dns_cancel(const dns_request& request);

} // namespace framework
