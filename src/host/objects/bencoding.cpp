#include "host/objects/bencoding.h"

#include <algorithm>
#include <charconv>

namespace pindrel::bencoding {
namespace {

constexpr int max_depth = 100; // the input comes from servers, and each level uses stack

class reader {
public:
    explicit reader(std::string_view text) : rest_(text) {}

    bool read(var& out, int levels) {
        switch (peek()) {
        case 'i': return read_number(out.as<std::int64_t>());
        case 'l': return levels > 0 && read_list(out.as<var::list>(), levels - 1);
        case 'd': return levels > 0 && read_dictionary(out.as<var::dictionary>(), levels - 1);
        default: return read_text(out.as<std::string>());
        }
    }

private:
    // Skips white space and returns the next character, or 0, which starts no value, at the end.
    char peek() {
        rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n\v\f"), rest_.size()));
        return rest_.empty() ? '\0' : rest_.front();
    }

    bool take(char expected) {
        if (peek() != expected) return false;
        rest_.remove_prefix(1);
        return true;
    }

    template <class Number>
    bool read_digits(Number& out) {
        const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), out);
        rest_.remove_prefix(static_cast<std::size_t>(end - rest_.data()));
        return error == std::errc{};
    }

    bool read_number(std::int64_t& out) {
        take('i');
        if (take('+') && peek() == '-') return false;
        peek();
        return read_digits(out) && take('e');
    }

    bool read_text(std::string& out) {
        std::uint32_t length = 0;
        peek();
        if (!read_digits(length) || !take(':') || length > rest_.size()) return false;
        out = rest_.substr(0, length);
        rest_.remove_prefix(length);
        return true;
    }

    bool read_list(var::list& out, int levels) {
        take('l');
        while (!take('e'))
            if (!read(out.emplace_back(), levels)) return false;
        return true;
    }

    bool read_dictionary(var::dictionary& out, int levels) {
        take('d');
        while (!take('e')) {
            std::string name;
            var value;
            if (!read_text(name) || !read(value, levels)) return false;
            out.try_emplace(std::move(name), std::move(value)); // the first of two equal names wins
        }
        return true;
    }

    std::string_view rest_;
};

void write(const std::string& text, std::string& out) {
    out += std::to_string(text.size()) + ':' + text;
}

void write(const var& value, std::string& out) {
    if (const auto* number = value.get_if<std::int64_t>()) {
        out += 'i' + std::to_string(*number) + 'e';
    } else if (const auto* text = value.get_if<std::string>()) {
        write(*text, out);
    } else if (const auto* list = value.get_if<var::list>()) {
        out += 'l';
        for (const var& item : *list) write(item, out);
        out += 'e';
    } else if (const auto* dictionary = value.get_if<var::dictionary>()) {
        out += 'd';
        for (const auto& [name, member] : *dictionary) {
            write(name, out);
            write(member, out);
        }
        out += 'e';
    }
}

} // namespace

std::string encode(const var& value) {
    std::string text;
    write(value, text);
    return text;
}

std::optional<var> decode(std::string_view text) {
    std::optional<var> value(std::in_place);
    if (!reader(text).read(*value, max_depth)) value.reset();
    return value;
}

} // namespace pindrel::bencoding
