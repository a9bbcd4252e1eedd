#pragma once

#include "plugin_support/com/waiter_list.h"
#include "plugin_support/framework_client/asyn_message_handler.h"

namespace brundle {

// The writers that wait for room in the cache.
class space_waiters : public plugin_support::waiter_list, private plugin_support::asyn_message_handler {
public:
    // Notifies from a callback of its own, for callers that cannot be re-entered.
    void notify_later() {
        if (!empty()) post_message(room_message, 0, 0);
    }

private:
    static constexpr std::uint32_t room_message = 1;

    void on_message(std::uint32_t, std::intptr_t, std::intptr_t) override { notify(); }
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}
};

} // namespace brundle
