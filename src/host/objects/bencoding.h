// Values that records are made of, and bencode, the form in which they are sent and stored.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace pindrel::bencoding {

// Nothing, a number, a text, or a list or dictionary of such values.
class var {
public:
    using list = std::vector<var>;
    using dictionary = std::map<std::string, var, std::less<>>;

    // The value, if it is of this type.
    template <class T>
    const T* get_if() const {
        return std::get_if<T>(&value_);
    }

    // The value as one of this type. Any other is replaced by an empty one.
    template <class T>
    T& as() {
        if (!get_if<T>()) value_.emplace<T>();
        return *std::get_if<T>(&value_);
    }

private:
    std::variant<std::monostate, std::int64_t, std::string, list, dictionary> value_;
};

// A value that holds nothing gives an empty text.
std::string encode(const var& value);

// Reads one value and ignores what follows it. White space may stand between its parts. Nothing for a text
// that is malformed or cut short, or that nests lists and dictionaries deeper than 100 levels.
std::optional<var> decode(std::string_view text);

} // namespace pindrel::bencoding
