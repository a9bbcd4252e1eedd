// Assertions. A failed one aborts the process with its expression and location. It means a mistake in the
// code, and never stands where outside input, a full disk or a late callback can break the condition.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string_view>

// Is always on, for conditions that cost next to nothing to check or without which a file could be lost.
#define vorhelm_assert(expression)                                                                           \
    ((expression) ? void()                                                                                   \
                  : ::plugin_support::assert_failed(#expression, "vorhelm_assert", __FILE__, __LINE__))

// Is on in all builds but `release`, which only compiles the expression. It may be costly to check.
#ifdef NDEBUG
#define debug_assert(expression) static_cast<void>(sizeof(!(expression)))
#else
#define debug_assert(expression) vorhelm_assert(expression)
#endif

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
