#include "options.h"

#include <charconv>
#include <string_view>

namespace sync_driver {
namespace {

bool parse_rate(std::string_view text, std::uint32_t& rate) {
    const auto [end, error] = std::from_chars(text.begin(), text.end(), rate);
    return error == std::errc() && end == text.end() && rate >= 1;
}

} // namespace

std::optional<options> parse_options(std::span<char*> arguments) {
    if (arguments.size() < 3) return std::nullopt;
    const auto words = arguments.last(3);
    options parsed{.account = words[0], .password = words[1], .folder = words[2]};
    if (parsed.account.starts_with("--")) return std::nullopt; // an option, so a word is missing

    const auto flags = arguments.first(arguments.size() - 3);
    for (auto flag = flags.begin(); flag != flags.end(); ++flag) {
        const std::string_view name = *flag;
        if (name == "--register")
            parsed.registers = true;
        else if (name != "--clock-rate" || ++flag == flags.end() || !parse_rate(*flag, parsed.clock_rate))
            return std::nullopt;
    }
    return parsed;
}

} // namespace sync_driver
