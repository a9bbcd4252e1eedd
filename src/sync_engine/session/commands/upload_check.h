// The command that asks, before an upload, which content the service already has.
#pragma once

#include "sync_engine/base/block.h"
#include "sync_engine/session/commands/session_commands.h"

namespace halvesta {

// One file. The service lists chunks after every code except `held` and `check_again`.
struct upload_in_sec_item {
    enum codes : std::uint16_t { held = 0, chunks_missing = 10903, check_again = 10906 };

    std::string gcid;
    std::uint64_t size = ~std::uint64_t{0}; // not included in answers
    std::string action_id;
    std::vector<block_base> chunks; // all in a request; in an answer, those that the service lacks
    std::uint16_t code = held;

    auto fields() const { return std::tie(gcid, size, action_id, chunks); }
};

// Serializing a chunk of a request.
inline std::size_t field_length(const block_base& chunk) {
    return field_length(chunk.index) + field_length(chunk.hash);
}
inline void write_field(byte_stream& out, const block_base& chunk) {
    write_field(out, chunk.index);
    write_field(out, chunk.hash);
}

struct upload_in_sec_answer {
    std::uint16_t result = no_result;
    std::vector<upload_in_sec_item> files;

    void read(byte_stream& in);
};
using cmd_halvesta_upload_in_sec_resp = ssr_response<109, upload_in_sec_answer, ssr_command::plain>;

struct upload_in_sec_request {
    std::vector<upload_in_sec_item> files;

    auto fields() const { return std::tie(files); }
};
using cmd_halvesta_upload_in_sec =
    ssr_request<9, upload_in_sec_request, cmd_halvesta_upload_in_sec_resp, ssr_command::compressed>;

} // namespace halvesta
