// Checks that must hold. One that fails ends the process, with a text that tells which and where.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string_view>

#define vorhelm_assert(expression)                                                                           \
    ((expression) ? void()                                                                                   \
                  : ::plugin_support::assert_failed(#expression, "vorhelm_assert", __FILE__, __LINE__))

namespace plugin_support {

[[noreturn]] void assert_failed(std::string_view expression, std::string_view detail, std::string_view file,
                                std::int32_t line);

// The same without a detail.
[[noreturn]] void assert_failed_short(std::string_view expression, std::string_view file, std::int32_t line);

// Something is missing that its thrower can do without: it is caught near by.
class assert_exception : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

} // namespace plugin_support
