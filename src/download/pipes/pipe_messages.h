// The messages by which server pipes reach the owner of their resource store.
#pragma once

#include "download/pipes/server_pipe.h"
#include "plugin_support/url/url_record.h"

#include <string>
#include <vector>

namespace ferrant {

// A posted message owns its object, and with it a reference to its pipe, until free_pipe_message. A sent one
// only lends it. "Pipe" means a server_pipe*.
enum pipe_message : std::uint32_t {
    message_pipe_size = 2,         // posted; a pipe_size_record. The pipe waits for the answer.
    message_end_of_stream = 3,     // posted; a pipe. A body without a length, or an empty one, is complete.
    message_redirect = 4,          // posted; a redirect_record. The pipe waits to be removed.
    message_pipe_closed = 6,       // posted; a pipe that has failed for good and waits to be removed
    message_resource_failed = 7,   // posted; no object. Also if nobody but the dispatcher knows why.
    message_get_limiter = 8,       // sent; an out-pointer
    message_get_channel = 9,       // sent; an out-pointer
    message_get_connect_info = 16, // sent; an IConnectInfo**, which gets a reference
    message_bytes_received = 17,   // sent; a pipe. Argument: the count, which its resource has added already.
    message_get_speed_limit = 18,  // sent; an ISpeedLimit**, which gets a reference
    message_get_output = 19,       // sent; an IDataOutput**, which gets a reference
};

struct pipe_size_record {
    com_ptr<server_pipe> pipe;
    std::uint64_t size = 0; // 0: unknown, or an empty file
};

struct redirect_record {
    com_ptr<server_pipe> pipe;
    plugin_support::url_record url;
    std::vector<std::string> further_urls; // none from an HTTP pipe
    std::int32_t depth = 1;                // how many redirects lead from the resource's own URL to `url`
};

// Frees the object of a posted pipe message, handled or cancelled. Does nothing for any other message.
inline void free_pipe_message(std::uint32_t type, std::intptr_t object) {
    switch (type) {
    case message_pipe_size: delete reinterpret_cast<pipe_size_record*>(object); break;
    case message_redirect: delete reinterpret_cast<redirect_record*>(object); break;
    case message_end_of_stream:
    case message_pipe_closed:
        if (object != 0) reinterpret_cast<server_pipe*>(object)->Release();
        break;
    }
}

} // namespace ferrant
