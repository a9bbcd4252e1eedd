#include "platform/threads/internal/signal_flag.h"

#include "platform/internal/errno_table.h"

#include <sys/eventfd.h>
#include <thread>

namespace platform {

unique_descriptor signal_flag::make_descriptor() {
    unique_descriptor made(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
    if (!made) fail_with_file_error();
    return made;
}

void signal_flag::set() {
    if (!set_.exchange(true)) ::eventfd_write(wake_.get(), 1);
}

bool signal_flag::clear() {
    while (set_) {
        eventfd_t count;
        if (::eventfd_read(wake_.get(), &count) == 0) {
            set_.exchange(false); // an exchange, to acquire all writes made before the flag was set again
            return true;
        }
        std::this_thread::yield(); // another thread has updated only one of flag and descriptor so far
    }
    return false;
}

} // namespace platform
