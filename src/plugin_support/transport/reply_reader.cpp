#include "plugin_support/transport/reply_reader.h"

#include "platform/text/text.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/text/decimal.h"
#include "plugin_support/wire/byte_stream.h"

namespace plugin_support {
namespace {

constexpr std::string_view head_end = "\r\n\r\n";
constexpr std::size_t length_field_size = sizeof(std::uint32_t);

// Returns the body's length, or nothing if the head has none that is acceptable. Like the other functions, it
// takes the head in lower case, because the names of its fields may have any.
std::optional<std::size_t> announced_length(std::string_view head, std::size_t max_length) {
    constexpr std::string_view name = "\r\ncontent-length:";
    const std::size_t field = head.find(name);
    if (field == head.npos) return std::nullopt;
    const std::string_view rest = head.substr(field + name.size());
    const std::int64_t length = string_to_int64(std::string(rest.substr(0, rest.find('\r'))));
    if (length < 0 || static_cast<std::size_t>(length) > max_length) return std::nullopt;
    return static_cast<std::size_t>(length);
}

std::int32_t status_of(std::string_view head) {
    const std::size_t blank = head.find(' ');
    return blank == head.npos ? 0 : string_to_long(std::string(head.substr(blank + 1, 3)));
}

// A match in "Proxy-Connection" counts too.
bool announces_close(std::string head) {
    std::erase(head, ' ');
    if (head.find("connection:close") != head.npos) return true;
    return head.starts_with("http/1.0") && head.find("connection:keep-alive") == head.npos;
}

} // namespace

reply_reader reply_reader::for_bare_command(std::size_t header_length, std::size_t max_length) {
    vorhelm_assert(header_length >= length_field_size && header_length <= max_head_length);
    reply_reader reader(framing::bare_command, max_length);
    reader.bare_header_length_ = header_length;
    return reader;
}

reply_reader reply_reader::for_nothing() {
    reply_reader reader(framing::bare_command, 0);
    reader.content_length_ = 0;
    reader.ends_connection_ = true;
    return reader;
}

std::size_t reply_reader::bytes_wanted() const {
    return is_broken_ ? 0 : content_length_.value_or(max_head_length) - bytes_.size();
}

std::size_t reply_reader::content_received() const {
    return content_length_ || framing_ == framing::bare_command ? bytes_.size() : 0;
}

void reply_reader::feed(std::string_view bytes) {
    vorhelm_assert(!is_complete() && !is_broken_);
    bytes_ += bytes;
    if (!content_length_) {
        if (framing_ == framing::bare_command)
            read_bare_header();
        else
            read_http_head(bytes.size());
    }
    if (content_length_ && bytes_.size() > *content_length_) is_broken_ = true;
}

void reply_reader::read_http_head(std::size_t new_bytes) {
    const std::string_view text = std::string_view(bytes_).substr(0, max_head_length);
    const std::size_t searched = bytes_.size() - new_bytes;
    const std::size_t end = text.find(head_end, searched - std::min(searched, head_end.size()));
    if (end == text.npos) {
        is_broken_ = text.size() == max_head_length;
        return;
    }
    const std::string head = platform::to_lower(text.substr(0, end + head_end.size()));
    content_length_ = announced_length(head, max_length_);
    http_status_ = status_of(head);
    const bool carries_command = content_length_ != 0u && http_status_ == 200;
    is_broken_ = !content_length_ || (framing_ == framing::wrapped_command && !carries_command);
    ends_connection_ = announces_close(head);
    bytes_.erase(0, head.size());
}

void reply_reader::read_bare_header() {
    if (bytes_.size() < bare_header_length_) return;
    byte_stream header(bytes_.data(), bare_header_length_);
    header.skip(bare_header_length_ - length_field_size);
    const std::uint32_t length = network_order(header.read_u32());
    content_length_ = bare_header_length_ + length;
    is_broken_ = length > max_length_;
}

} // namespace plugin_support
