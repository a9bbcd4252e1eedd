// Watching folders with inotify. Private to the platform layer.
#pragma once

#include <cstdint>
#include <fcntl.h>
#include <string>
#include <sys/inotify.h>
#include <unistd.h>

namespace platform {

// Like inotify_add_watch, for a folder given as for openat; an empty path means the descriptor itself. If the
// folder is watched already, the events are added to its watch: the kernel could replace them instead, but
// loses what happens at that moment.
inline int add_watch(int queue, int folder, const std::string& path, std::uint32_t events) {
    const std::string start = folder == AT_FDCWD ? "" : "/proc/self/fd/" + std::to_string(folder) + '/';
    return inotify_add_watch(queue, (start + path).c_str(), events | IN_MASK_ADD);
}

inline constexpr std::size_t event_buffer_size = 16 * 1024;

// Reads some of the events that wait in a non-blocking queue, and calls visit(event) for each. Returns their
// size in bytes; 0 if there are none.
template <class Visit>
std::size_t read_events(int queue, Visit visit) {
    alignas(inotify_event) char buffer[event_buffer_size];
    const ssize_t filled = read(queue, buffer, sizeof buffer);
    for (ssize_t at = 0; at < filled;) {
        const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
        visit(*event);
        at += sizeof *event + event->len;
    }
    return filled > 0 ? static_cast<std::size_t>(filled) : 0;
}

} // namespace platform
