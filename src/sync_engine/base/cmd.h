// Commands: the messages that the engine exchanges with the service.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace halvesta {

// What commands tell of this client, and how they travel. The plug-in fills it in at its start, before it
// makes the first command.
struct client_record {
    std::string peer_id; // 16 characters
    std::uint32_t product_release_id = 0;
    bool wrap_with_http = true;
};
inline client_record this_client;

// One command as its transport knows it. Encoding and decoding throw a std::exception; what was decoded
// before is of no use then.
class cmd {
public:
    virtual ~cmd() = default;

    // Without compression and encryption. A buffer of twice that and 42 bytes holds the command in any form.
    virtual std::size_t encoded_length() const = 0;
    // Returns how much of the buffer was filled.
    virtual std::size_t encode(void* buffer, std::size_t capacity) const = 0;
    virtual void decode(const void* buffer, std::size_t length) = 0;

    // An empty command to decode the answer into. Null when no answer comes.
    virtual std::unique_ptr<cmd> create_response() const { return nullptr; }

    // For logs. Bodies hold tokens and the names of files, so a class says itself what may be told of them.
    virtual std::string name() const { return {}; }
    std::string to_string() const {
        std::string text;
        describe(text);
        return text;
    }

    // Whether it travels inside an HTTP request.
    bool wrap_with_http() const { return this_client.wrap_with_http; }

    // Numbers from 1 on, shared by all commands; 0 follows the largest 32-bit signed one.
    static std::uint32_t next_sequence() { return ++last_sequence & 0x7FFFFFFF; }

protected:
    virtual void describe(std::string& /*out*/) const {} // appends to it

    static inline std::atomic<std::uint32_t> last_sequence = 0;
};

} // namespace halvesta
