#include "input_lines.h"

#include <cerrno>
#include <csignal>
#include <poll.h>
#include <sys/eventfd.h>
#include <system_error>
#include <unistd.h>
#include <utility>

namespace sync_driver {

input_lines::input_lines(std::function<void(std::string)> on_line) : stop_(eventfd(0, EFD_CLOEXEC)) {
    if (stop_ < 0) throw std::system_error(errno, std::system_category(), "cannot watch the input");
    std::signal(SIGTTIN, SIG_IGN); // in a shell's background, reading then fails instead of suspending us
    reader_ = std::thread(&input_lines::read_lines, this, std::move(on_line));
}

input_lines::~input_lines() {
    eventfd_write(stop_, 1);
    reader_.join();
    close(stop_);
}

void input_lines::read_lines(const std::function<void(std::string)>& on_line) const {
    std::string line;
    for (;;) {
        pollfd watched[] = {{stop_, POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
        if (poll(watched, 2, -1) < 0 && errno == EINTR) continue;
        if (watched[0].revents) return;
        char character;
        if (read(STDIN_FILENO, &character, 1) != 1) break;
        if (character == '\n')
            on_line(std::exchange(line, {}));
        else
            line += character;
    }
    if (!line.empty()) on_line(line);
}

} // namespace sync_driver
