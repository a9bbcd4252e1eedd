#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace halvesta {

// The named values with which the file server answers an upload: their count, then each name and value with
// its length. Counts and lengths have 32 bits and are little-endian.
class http_response_parse {
public:
    // Returns nothing if the body ends too early. Bytes after the last pair are ignored.
    static std::optional<http_response_parse> parse(std::string_view body);

    // Returns the first value with exactly this name.
    std::optional<std::string> value(std::string_view name) const;

private:
    struct pair {
        std::string name;
        std::string value;
    };

    std::vector<pair> pairs_;
};

} // namespace halvesta
