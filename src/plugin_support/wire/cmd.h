#pragma once

#include "plugin_support/wire/byte_stream.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace plugin_support {

// A command as its transport sees it. Encoding and decoding throw a std::exception on failure; partly decoded
// fields are then invalid.
class cmd {
public:
    virtual ~cmd() = default;

    // Returns the length without compression and encryption. Twice that plus 42 bytes is enough for any form.
    virtual std::size_t encoded_length() const = 0;
    // Encodes the command and returns the number of bytes written.
    virtual std::size_t encode(void* buffer, std::size_t capacity) const = 0;
    virtual void decode(const void* buffer, std::size_t length) = 0;

    // Creates an empty command to decode the response into. Returns null if there is no response.
    virtual std::unique_ptr<cmd> create_response() const { return nullptr; }

    // For logs. Bodies contain tokens and file names, so each class decides what may be logged.
    virtual std::string name() const { return {}; }
    std::string to_string() const {
        std::string text;
        describe(text);
        return text;
    }

    // Returns true if the command is sent inside an HTTP request.
    virtual bool wrap_with_http() const { return true; }

    // Returns the next sequence number, shared by all commands. It starts at 1 and wraps to 0 after
    // INT32_MAX.
    static std::uint32_t next_sequence() { return ++last_sequence & 0x7FFFFFFF; }

protected:
    // For encode: copies the encoded command to the buffer and returns its length. Throws if it does not fit.
    static std::size_t store(std::string_view bytes, void* buffer, std::size_t capacity) {
        byte_stream(buffer, capacity).write_bytes(bytes.data(), bytes.size());
        return bytes.size();
    }

    virtual void describe(std::string& /*out*/) const {} // appends to `out`

    static inline std::atomic<std::uint32_t> last_sequence = 0;
};

} // namespace plugin_support
