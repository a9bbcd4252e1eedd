// The library's exception types.
#pragma once

#include <cstdint>
#include <exception>
#include <stdexcept>
#include <string>

namespace plugin_support {

// Thrown for malformed input.
class format_exception : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

class io_exception : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

// Returns the text with a system error code appended: "open error, error code: 2".
std::string with_error_code(const std::string& text, std::int32_t code);

class file_exception : public io_exception {
public:
    explicit file_exception(const std::string& text, std::int32_t code = 0)
        : io_exception(text), code_(code), message_(with_error_code(text, code)) {}

    std::int32_t code() const { return code_; }
    const char* what() const noexcept override { return message_.c_str(); }

private:
    std::int32_t code_;
    std::string message_;
};

class socket_exception : public std::exception {
public:
    socket_exception(const std::string& text, std::int32_t code)
        : code_(code), message_(with_error_code(text, code)) {}

    std::int32_t code() const { return code_; }
    const char* what() const noexcept override { return message_.c_str(); }

private:
    std::int32_t code_;
    std::string message_;
};

} // namespace plugin_support
