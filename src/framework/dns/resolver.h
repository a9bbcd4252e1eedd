// The process's one name service. Every frame holds a reference to it while it runs.
#pragma once

#include "framework/dns/dns_request.h"

namespace framework {

bool acquire_resolver(); // returns false if its thread or event cannot be created

// Aborts the frame's look-ups. The last release stops the service and aborts all others too.
void release_resolver(const asyn_io_manager& frame);

// Both are thread-safe. An IPv4 address or a locally known name completes before dns_submit returns; a
// look-up submitted while the service is stopped waits for the next start. A cancelled request never
// completes.
void dns_submit(dns_request& request);
void dns_cancel(const dns_request& request);

} // namespace framework
