// Names that the user's processes hold, for all of them to see. The system releases a name when its process
// ends or is replaced by another program, and children do not inherit it. Private to the platform layer.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>

namespace platform {

enum class name_kind : char { mutex, window_class, window_title, window_number };

// A name may have several holders, each with a number below this.
inline constexpr std::int64_t max_holders = 4096;

// Identifies a name and one of its holders, whose number is the remainder by max_holders.
using name_id = std::int64_t;

// Holds a name until it is destroyed.
class held_name {
public:
    // Takes a name. Fails with already_exists if it has a holder of that number.
    static std::optional<held_name> take(name_kind kind, std::string_view name, std::int64_t number = 0);

    held_name(held_name&& other) noexcept : id_(std::exchange(other.id_, none)) {}
    held_name& operator=(held_name&& other) noexcept {
        std::swap(id_, other.id_);
        return *this;
    }
    ~held_name();

    name_id id() const { return id_; }

private:
    static constexpr name_id none = -1;

    explicit held_name(name_id id) : id_(id) {}

    name_id id_;
};

// Returns one of the name's holders, if it has any.
std::optional<name_id> find_holder(name_kind kind, std::string_view name);

// Returns the id of another process that holds the name, or 0 if there is none that this one can see.
std::int32_t find_other_process(name_kind kind, std::string_view name);

} // namespace platform
