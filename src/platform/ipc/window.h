// Windows: receivers of numbered messages, which other threads post to and the user's other processes can
// find.
#pragma once

#include "platform/handle.h"

#include <any>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace platform {

// A message to a window. It owns its record, which is destroyed with it, also when the message never arrives.
struct window_message {
    std::uint32_t number = 0;
    std::intptr_t first = 0, second = 0;
    std::any record;
};

// The messages that other processes may send, or that any library may post to the program's main window.
inline constexpr std::uint32_t close_window = 0x10;
inline constexpr std::uint32_t copy_data = 0x4A; // `first` is the sender's type
inline constexpr std::uint32_t program_started_again = 1134;

// Runs on the window's thread, when that dispatches its message queue.
using window_procedure = std::function<void(const window_message&)>;

// Creates a window of the calling thread. With a class name or a title, the user's other processes can find
// it. After the handle is closed the procedure is not called any more, and no process finds the window.
unique_handle create_window(std::string_view class_name, std::string_view title, window_procedure procedure);

// Queues a message for the window's thread. Returns false if there is no such window.
bool post_window_message(handle window, window_message message);

// Each finds a window of any of this user's processes that share the data folder, but never that of a process
// that has ended.
enum class window_name { class_name, title };
bool is_window_open(window_name kind, std::string_view name); // cheap enough to ask for every file
// Returns the id of the other process whose window this is, or 0.
std::int32_t owner_of_window(window_name kind, std::string_view name);

enum class send_status { handled, no_window, not_handled }; // not handled within 5 s, or not accepted

// Sends a message and waits until it is handled, so not to a window of the calling thread. Only copy_data and
// program_started_again are accepted, with a std::string of bytes as their record.
send_status send_window_message(window_name kind, std::string_view name, const window_message& message);

} // namespace platform
