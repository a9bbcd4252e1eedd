// The update server's query and answer. Both travel in the packets of packet.h, encrypted. The rest of such a
// packet begins with the command's code, the client's release id and a constant, which are little-endian; all
// other numbers are big-endian.
#pragma once

#include "plugin_support/wire/byte_stream.h"
#include "plugin_support/wire/cmd.h"

#include <map>

namespace quorel {

using plugin_support::byte_stream;

class update_command : public plugin_support::cmd {
public:
    std::size_t encoded_length() const override;
    std::size_t encode(void* buffer, std::size_t capacity) const override;
    // Accepts any command code and sequence number.
    void decode(const void* buffer, std::size_t length) override;
    bool wrap_with_http() const override;

protected:
    update_command(std::uint8_t code, std::uint32_t sequence) : code_(code), sequence_(sequence) {}

    virtual std::size_t body_length() const { return 0; }
    virtual void write_body(byte_stream&) const {}
    virtual void read_body(byte_stream&) {}

private:
    const std::uint8_t code_;
    const std::uint32_t sequence_;
};

// Asks whether there is an update. The sequence number stays the same when the command is sent again.
class cmd_update_commit final : public update_command {
public:
    cmd_update_commit() : update_command(1, next_sequence()) {}

    std::string name() const override { return "cmd_update_commit"; }
    std::unique_ptr<cmd> create_response() const override;

    std::string computer_name;
    std::string peer_id;
    std::uint64_t client_version = 0; // see version_number

private:
    std::size_t body_length() const override;
    void write_body(byte_stream& out) const override;
};

class cmd_update_commit_resp final : public update_command {
public:
    enum : std::uint32_t { has_update = 0, no_update = 1 };

    cmd_update_commit_resp() : update_command(101, 0) {}

    std::string name() const override { return "cmd_update_commit_resp"; }

    std::uint32_t result = no_update;
    std::map<std::string, std::string> values; // empty unless there is an update

private:
    void read_body(byte_stream& in) override;
};

// Returns "a.b.c.d" as four 16-bit numbers, of which the first is the highest. Missing ones are 0.
std::uint64_t version_number(std::string_view version);

} // namespace quorel
