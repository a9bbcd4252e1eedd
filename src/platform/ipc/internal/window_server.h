// How the user's other processes find a window and send messages to it. Private to the platform layer.
#pragma once

#include "platform/ipc/internal/held_name.h"
#include "platform/ipc/window.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// Makes a window known under its names until it is destroyed. Its thread, which sleeps while there are no
// senders, takes their messages from a message pipe and waits until each is handled.
class window_server {
public:
    // Queues a message for the window's thread; the event is set when the window has handled it. Returns
    // false if that thread has ended.
    using post_function = std::function<bool(window_message message, handle handled)>;

    // Returns null, with the reason in last_error(), on failure. An empty text is no name.
    static std::unique_ptr<window_server> open(std::string_view class_name, std::string_view title,
                                               post_function post);
    ~window_server();

private:
    window_server(held_name number, unique_handle pipe, post_function post);

    bool take_name(name_kind kind, std::string_view name);
    bool start();
    std::string answer(std::string_view request) const;

    const held_name number_; // no other window of the user has it; the pipe is named after it
    const unique_handle pipe_;
    const post_function post_;
    const unique_handle closing_;
    std::vector<held_name> names_;
    std::vector<name_id> ids_; // of its names, for the thread
    unique_handle thread_;
};

} // namespace platform
