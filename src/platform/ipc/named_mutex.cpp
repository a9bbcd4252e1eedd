#include "platform/ipc/named_mutex.h"

#include "platform/internal/object_table.h"
#include "platform/ipc/internal/held_name.h"

namespace platform {
namespace {

class claim final : public object {
public:
    explicit claim(held_name name) : name_(std::move(name)) {}

private:
    const held_name name_;
};

} // namespace

unique_handle claim_name(std::string_view name) {
    auto held = held_name::take(name_kind::mutex, name);
    return held ? unique_handle(add_object(std::make_shared<claim>(std::move(*held)))) : unique_handle();
}

std::int32_t owner_of_name(std::string_view name) {
    return find_other_process(name_kind::mutex, name);
}

} // namespace platform
