// The values that records consist of, and bencode, the format in which they are sent and stored.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace pindrel::bencoding {

// An empty value, a number, a string, or a list or dictionary of such values.
class var {
public:
    using list = std::vector<var>;
    using dictionary = std::map<std::string, var, std::less<>>;

    // Returns the value if it has this type, or null.
    template <class T>
    const T* get_if() const {
        return std::get_if<T>(&value_);
    }

    // Returns the value as a T, first replacing a value of any other type by an empty T.
    template <class T>
    T& as() {
        if (!get_if<T>()) value_.emplace<T>();
        return *std::get_if<T>(&value_);
    }

private:
    std::variant<std::monostate, std::int64_t, std::string, list, dictionary> value_;
};

// Returns the value's bencode; an empty value gives an empty string.
std::string encode(const var& value);

// Parses one value and ignores what follows it. White space is allowed between its parts. Returns nullopt if
// the text is malformed or truncated, or nests lists and dictionaries deeper than 100 levels.
std::optional<var> decode(std::string_view text);

} // namespace pindrel::bencoding
