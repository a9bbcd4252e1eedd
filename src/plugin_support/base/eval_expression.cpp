#include "plugin_support/base/eval_expression.h"

#include "platform/threads/clock.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <optional>
#include <string_view>

namespace plugin_support {
namespace {

// Returns the low 32 bits of the integer part, or 0 if the value is not a number.
std::uint32_t to_uint32(double value) {
    constexpr double turn = 4294967296.0;
    if (!std::isfinite(value)) return 0;
    return static_cast<std::uint32_t>(static_cast<std::int64_t>(std::fmod(std::trunc(value), turn)));
}

using result = std::optional<double>;

struct function {
    std::string_view name;
    result (*apply)(double a, double b);
};
constexpr function functions[] = {
    {"add", [](double a, double b) -> result { return a + b; }},
    {"sub", [](double a, double b) -> result { return a - b; }},
    {"mul", [](double a, double b) -> result { return a * b; }},
    {"div", [](double a, double b) -> result { return std::trunc(b) == 0 ? result() : a / b; }},
    {"mod",
     [](double a, double b) -> result { return to_uint32(b) == 0 ? result() : to_uint32(a) % to_uint32(b); }},
    {"max", [](double a, double b) -> result { return std::max(a, b); }},
    {"min", [](double a, double b) -> result { return std::min(a, b); }},
    {"and", [](double a, double b) -> result { return a > 0 && b > 0; }},
    {"or", [](double a, double b) -> result { return a > 0 || b > 0; }},
    {"cmp", [](double a, double b) -> result { return (a > b) - (a < b); }},
    {"equal", [](double a, double b) -> result { return a == b; }},
    {"greater", [](double a, double b) -> result { return a > b; }},
    {"less", [](double a, double b) -> result { return a < b; }},
    {"log10", [](double a, double) -> result { return std::log10(std::max(a, 1.0)); }},
    {"pow", [](double a, double b) -> result { return std::pow(a, b); }},
};

// Parses the longest prefix that is a decimal number, whatever the locale.
double leading_number(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    double value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return std::isfinite(value) ? value : 0;
}

bool eval_leaf(const std::map<std::string, double>& variables, const std::string& text, double& value) {
    if (text == "rand") {
        value = std::rand() % 32768;
    } else if (text == "GetTickCount") {
        value = platform::tick();
    } else if (const auto variable = variables.find(text); variable != variables.end()) {
        value = variable->second;
    } else {
        value = leading_number(text);
        return value != 0;
    }
    return true;
}

} // namespace

bool eval_expression(const std::map<std::string, double>& variables, const std::string& text, double& value) {
    if (text.find(' ') != text.npos) return false;
    if (text.find(',') == text.npos) return eval_leaf(variables, text, value);

    // The positions of the call's own parentheses and comma; 0 means not found, as the name comes first.
    std::size_t open = 0, comma = 0, close = 0;
    int depth = 0;
    for (std::size_t i = 1; i < text.size(); ++i) {
        if (text[i] == '(') {
            if (open == 0) open = i;
            ++depth;
        } else if (text[i] == ')') {
            if (depth-- == 1) close = i;
        } else if (text[i] == ',' && depth == 1) {
            comma = i;
        }
    }
    if (open == 0 || open >= comma || comma >= close) return false;

    double a, b;
    if (!eval_expression(variables, text.substr(open + 1, comma - open - 1), a)) return false;
    if (!eval_expression(variables, text.substr(comma + 1, close - comma - 1), b)) return false;
    const auto called =
        std::find_if(std::begin(functions), std::end(functions),
                     [name = text.substr(0, open)](const function& f) { return f.name == name; });
    if (called == std::end(functions)) return false;
    const result computed = called->apply(a, b);
    if (computed) value = *computed;
    return computed.has_value();
}

} // namespace plugin_support
