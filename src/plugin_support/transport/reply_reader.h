#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace plugin_support {

// Assembles one reply from the bytes of a connection, however they are split. It does no I/O, and its memory
// grows with the bytes that arrive, not with the length that they announce.
class reply_reader {
public:
    static constexpr std::size_t max_head_length = 8192;
    static constexpr std::size_t max_announced_length = 256 * 1024 * 1024;

    // An HTTP reply of any status, with "Content-Length". The content is its body.
    static reply_reader for_http(std::size_t max_length = max_announced_length) {
        return reply_reader(framing::http, max_length);
    }
    // The same, but its status must be 200, and it must have a body.
    static reply_reader for_wrapped_command(std::size_t max_length = max_announced_length) {
        return reply_reader(framing::wrapped_command, max_length);
    }
    // A header that ends with the big-endian 32-bit length of what follows. The content includes the header.
    static reply_reader for_bare_command(std::size_t header_length,
                                         std::size_t max_length = max_announced_length);
    // For a request without a reply: it is complete from the start, and the connection ends.
    static reply_reader for_nothing();

    // Returns how many bytes to read at most: up to the reply's end, once that is known.
    std::size_t bytes_wanted() const;
    // Takes the next bytes of a reply that is neither complete nor broken. Bytes beyond its end break it.
    void feed(std::string_view bytes);

    bool is_complete() const { return !is_broken_ && content_length_ == bytes_.size(); }
    bool is_broken() const { return is_broken_; }

    // Returns the status code of the HTTP head, or 0 if there is none yet.
    std::int32_t http_status() const { return http_status_; }
    // Returns true if no other request may follow on this connection, as an HTTP head can say.
    bool ends_connection() const { return ends_connection_; }

    // Returns the number of bytes that have arrived, without an HTTP head.
    std::size_t content_received() const;
    // Returns the content of a complete reply.
    std::string take_content() && { return std::move(bytes_); }

private:
    enum class framing { http, wrapped_command, bare_command };

    reply_reader(framing kind, std::size_t max_length) : framing_(kind), max_length_(max_length) {}

    void read_http_head(std::size_t new_bytes);
    void read_bare_header();

    framing framing_;
    std::size_t max_length_; // that a head may announce
    std::size_t bare_header_length_ = 0;
    std::string bytes_; // an HTTP head is removed when it is complete
    std::optional<std::size_t> content_length_;
    std::int32_t http_status_ = 0;
    bool is_broken_ = false;
    bool ends_connection_ = false;
};

} // namespace plugin_support
