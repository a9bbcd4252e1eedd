// Parsing download URLs, leniently: URLs from servers, pages and users are not always well-formed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

// These numbers are stored and known to peers, so their values are fixed.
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

// The components of a URL as written, except that user and password are decoded.
struct url_record {
    std::string scheme; // with "://"
    std::string user;
    std::string password;
    std::string host;
    std::uint32_t port = 0; // 0 means that the record is empty
    std::string path;       // with the query, without the fragment; "/" if the URL has no path
    std::string full_text;  // a cache that callers maintain; not copied

    url_record() = default;
    url_record(const url_record& other) { *this = other; }
    url_record& operator=(const url_record& other);
    bool operator==(const url_record& other) const; // compares the components

    bool is_empty() const { return port == 0; }
    int protocol() const { return get_url_protocol(scheme); }
    std::uint32_t default_port() const { return default_port_of_protocol(protocol()); }

    // Each formats the URL, or returns an empty string for an empty record. In a normalized URL's path only
    // reserved characters stay escaped.
    std::string to_string() const;
    std::string to_string_no_user() const;
    std::string to_normalized_string() const;
    std::string to_normalized_string_no_user() const;

    std::string file_part() const;         // the path after its last separator
    std::string path_without_file() const; // the path before its last separator
    url_record without_file() const;

    // Returns the host's last two labels, or three if the second-last is generic: "example.com",
    // "example.com.cn".
    std::string domain() const;
};

// Parses a URL. Returns false, leaving `out` unchanged, if the text is not one. An empty text gives an empty
// record.
bool parse_url(std::string_view text, url_record& out);

// Returns the position of the last slash or backslash before the query, or npos. If the text contains "url=",
// the query is searched too, because it holds the real URL.
std::size_t find_last_path_separator(std::string_view text);

// Removes blanks and tabs.
void trim_left_blanks(std::string& text);
void trim_right_blanks(std::string& text);

} // namespace plugin_support
