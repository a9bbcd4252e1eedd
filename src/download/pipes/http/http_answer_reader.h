#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace ferrant {

// What a download needs of an answer's head. A field that is missing is empty.
struct http_head {
    std::uint32_t status = 0;
    std::optional<std::uint64_t> content_length;
    std::string content_range;
    std::string content_type;
    std::string content_disposition;
    std::string last_modified;
    std::string location;
    std::string content_encoding;  // the list of all such fields
    std::string transfer_encoding; // likewise

    bool operator==(const http_head&) const = default;
};

// Splits the bytes of one HTTP answer into its head and the pieces of its body, without copying the body.
// Interim answers (1xx) are skipped.
class http_answer_reader {
public:
    // Of the head with all interim answers, and of what stands between two pieces of a body.
    static constexpr std::size_t max_head_size = 64 * 1024;

    struct progress {
        std::size_t consumed = 0; // of the input; the rest has to be passed again
        std::string_view body;    // a part of what was consumed
    };

    http_answer_reader();
    ~http_answer_reader();

    // Reads up to the end of the head, of the next piece of the body, or of the answer. If it reaches none of
    // them and the answer is not broken, it needs more input.
    progress read(std::string_view input);
    // Notes that the stream has ended cleanly, which completes a body that has neither a length nor chunks.
    void read_end();

    bool has_head() const;
    const http_head& head() const;
    bool is_complete() const;
    bool is_broken() const;
    // Returns true if the answer is complete and the server will take another request.
    bool keeps_connection() const;

private:
    class parser;

    std::unique_ptr<parser> parser_;
    std::size_t overhead_ = 0; // consumed since the start, the head or the last piece of the body
    bool is_broken_ = false;
};

} // namespace ferrant
