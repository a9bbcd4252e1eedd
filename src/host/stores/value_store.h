#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pindrel {

// Stores strings by section and key; a number is parsed from the start of its string. Thread-safe.
class value_store {
public:
    // Each returns nullopt if there is no such value.
    virtual std::optional<std::string> find_string(std::string_view section, std::string_view key) const = 0;
    std::optional<std::int32_t> find_int(std::string_view section, std::string_view key) const;
    std::optional<std::int64_t> find_int64(std::string_view section, std::string_view key) const;
    std::optional<bool> find_bool(std::string_view section, std::string_view key) const; // true unless 0

    std::string get_string(std::string_view section, std::string_view key, std::string_view fallback) const;
    std::int32_t get_int(std::string_view section, std::string_view key, std::int32_t fallback) const;
    bool get_bool(std::string_view section, std::string_view key, bool fallback) const;

    virtual void set_string(std::string_view section, std::string_view key, std::string_view value) = 0;
    void set_int(std::string_view section, std::string_view key, std::int32_t value);
    void set_int64(std::string_view section, std::string_view key, std::int64_t value);

protected:
    ~value_store() = default;
};

} // namespace pindrel
