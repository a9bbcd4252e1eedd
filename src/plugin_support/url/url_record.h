// URLs of downloads, taken apart leniently: what servers, pages and people write is not always well-formed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

// Stored, and known to peers, by these numbers.
enum url_protocol : int {
    protocol_http = 0,
    protocol_ftp = 1,
    protocol_mms = 2,
    protocol_https = 3,
    protocol_mmst = 4,
    protocol_peer = 5,
    protocol_rtsp = 6,
    protocol_rtspt = 7,
    protocol_ftps = 8,
    protocol_other = 10,
};

int get_url_protocol(std::string_view scheme); // with "://", in either case
std::uint32_t default_port_of_protocol(int protocol);

// The parts of a URL as they were written, except that user and password are decoded.
struct url_record {
    std::string scheme; // with "://"
    std::string user;
    std::string password;
    std::string host;
    std::uint32_t port = 0; // 0: there is no URL here
    std::string path;       // with the query, without the fragment; "/" when the URL ends before it
    std::string full_text;  // a cache for others to keep; copies begin without it

    url_record() = default;
    url_record(const url_record& other) { *this = other; }
    url_record& operator=(const url_record& other);
    bool operator==(const url_record& other) const; // of the parts

    bool is_empty() const { return port == 0; }
    int protocol() const { return get_url_protocol(scheme); }
    std::uint32_t default_port() const { return default_port_of_protocol(protocol()); }

    // The URL's text, empty without a URL. A normalized one has no escapes in its path but those of reserved
    // characters.
    std::string to_string() const;
    std::string to_string_no_user() const;
    std::string to_normalized_string() const;
    std::string to_normalized_string_no_user() const;

    std::string file_part() const;         // behind the path's last separator
    std::string path_without_file() const; // before it
    url_record without_file() const;

    // The host's last two labels, or three when the one before the last is generic: "example.com",
    // "example.com.cn".
    std::string domain() const;
};

// False for what is no URL; `out` then stays as it was. An empty text is an empty record.
bool parse_url(std::string_view text, url_record& out);

// Where the last separator stands, of either kind, before any query; npos when there is none. In a text with
// "url=" the query counts too: it holds the URL that matters.
std::size_t find_last_path_separator(std::string_view text);

// Removes blanks and tabs.
void trim_left_blanks(std::string& text);
void trim_right_blanks(std::string& text);

} // namespace plugin_support
