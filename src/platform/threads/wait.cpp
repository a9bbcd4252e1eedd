#include "platform/threads/wait.h"

#include "platform/internal/errno_table.h"
#include "platform/internal/object_table.h"
#include "platform/threads/internal/real_duration.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <poll.h>

namespace platform {
namespace {

using steady = std::chrono::steady_clock;
using objects_to_wait_for = std::span<const std::shared_ptr<waitable>>;

constexpr std::size_t max_objects = 64;

// Returns the index of the first signalled object, or objects.size(). After each hit the earlier objects are
// checked again: one may have been signalled before it, just after its own check.
std::size_t find_signalled(objects_to_wait_for objects) {
    std::size_t found = objects.size();
    for (std::size_t i = 0; i < found;) {
        if (objects[i]->is_signalled()) {
            found = i;
            i = 0;
        } else {
            ++i;
        }
    }
    return found;
}

std::size_t take_signalled(objects_to_wait_for objects) {
    for (;;) {
        const std::size_t found = find_signalled(objects);
        if (found == objects.size() || objects[found]->take_signal()) return found;
    }
}

// Sleeps until a descriptor is readable, the deadline passes or a signal interrupts. Returns ppoll's result.
int sleep_on(std::span<pollfd> descriptors, const steady::time_point* end) {
    if (!end) return ::ppoll(descriptors.data(), descriptors.size(), nullptr, nullptr);
    const auto rest = std::max<steady::duration>(*end - steady::now(), steady::duration::zero());
    const auto seconds = std::chrono::floor<std::chrono::seconds>(rest);
    const timespec limit{seconds.count(), std::chrono::nanoseconds(rest - seconds).count()};
    return ::ppoll(descriptors.data(), descriptors.size(), &limit, nullptr);
}

wait_result wait_for(objects_to_wait_for objects, std::uint32_t milliseconds) {
    std::size_t first = take_signalled(objects);
    if (first < objects.size()) return {wait_status::signalled, first};
    if (milliseconds == 0) return {wait_status::timed_out, 0};

    const steady::time_point end = steady::now() + real_duration(milliseconds);
    std::array<pollfd, max_objects> descriptors;
    for (std::size_t i = 0; i < objects.size(); ++i) descriptors[i] = {objects[i]->descriptor(), POLLIN, 0};
    for (;;) {
        const int ready =
            sleep_on({descriptors.data(), objects.size()}, milliseconds == infinite ? nullptr : &end);
        if (ready < 0 && errno != EINTR) {
            fail_with_file_error();
            return {wait_status::failed, 0};
        }
        first = take_signalled(objects);
        if (first < objects.size()) return {wait_status::signalled, first};
        if (ready == 0) return {wait_status::timed_out, 0};
    }
}

} // namespace

bool waitable::is_signalled() const {
    pollfd asked{descriptor(), POLLIN, 0};
    return ::poll(&asked, 1, 0) > 0;
}

wait_result wait_any(std::span<const handle> objects, std::uint32_t milliseconds) {
    std::array<std::shared_ptr<waitable>, max_objects> found;
    if (objects.empty() || objects.size() > found.size()) {
        set_last_error(invalid_parameter);
        return {wait_status::failed, 0};
    }
    for (std::size_t i = 0; i < objects.size(); ++i)
        if (!(found[i] = find<waitable>(objects[i]))) return {wait_status::failed, 0};
    return wait_for({found.data(), objects.size()}, milliseconds);
}

wait_status wait(handle object, std::uint32_t milliseconds) {
    const auto found = find<waitable>(object);
    return found ? wait_for({&found, 1}, milliseconds).status : wait_status::failed;
}

int wait_descriptor(handle object) {
    const auto found = find<waitable>(object);
    return found ? found->descriptor() : -1;
}

} // namespace platform
