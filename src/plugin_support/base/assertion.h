// Assertions that are always on. A failed one aborts the process with its expression and location.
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

// Aborts like assert_failed, without the detail text.
[[noreturn]] void assert_failed_short(std::string_view expression, std::string_view file, std::int32_t line);

// Reports that something optional is missing; it is caught close to where it is thrown.
class assert_exception : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

} // namespace plugin_support
