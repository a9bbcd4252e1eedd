#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace ferrant {

struct ftp_reply {
    std::uint32_t code = 0; // from 100 to 599
    std::string text;       // of its last line

    // Returns the code's first digit: 1 for a reply that another will follow, 2 for a success, 3 for a
    // question, 4 for a passing refusal and 5 for a final one.
    std::uint32_t kind() const { return code / 100; }

    bool operator==(const ftp_reply&) const = default;
};

// Splits what a server says to one command into replies, each of one or several lines.
class ftp_reply_reader {
public:
    static constexpr std::size_t max_size = 64 * 1024; // of all replies to the command

    struct progress {
        std::size_t consumed = 0; // of the input; the rest has to be passed again
        std::optional<ftp_reply> reply;
    };

    // Reads up to the end of the next reply. If it finds none and is not broken, it needs more input.
    progress read(std::string_view input);
    bool is_broken() const { return is_broken_; }

private:
    std::optional<ftp_reply> read_line(std::string_view line);

    std::string open_code_;    // of a reply whose last line has not come, or empty
    std::size_t consumed_ = 0; // in all
    bool is_broken_ = false;
};

} // namespace ferrant
