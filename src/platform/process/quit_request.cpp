/*
 * Turns the signals that ask the program to quit into a flag that can be waited for. The flag is
 * made once and kept, and each new handle clears it before installing the handlers, which
 * dereference it without a check. Closing the handle restores the default actions for the quit
 * signals.
 */
#include "platform/process/quit_request.h"

#include "platform/threads/internal/signal_flag.h"

#include <cerrno>
#include <csignal>

namespace platform {
namespace {

// Never destroyed, because a handler may still run on another thread when the handle is closed.
std::atomic<signal_flag*> requested{nullptr};

// The signal is blocked while its handler runs, so the raised one ends the program only when this
// returns. Any mix counts: SIGTERM after SIGINT is a second request. Restoring errno protects the
// code that was interrupted.
void on_quit_signal(int signal) {
    const int saved_errno = errno;
    signal_flag& flag = *requested;
    if (flag.is_signalled() && signal != SIGHUP) {
        std::signal(signal, SIG_DFL);
        std::raise(signal);
    }
    flag.set();
    errno = saved_errno;
}

void set_handler(int signal, void (*handler)(int)) {
    struct sigaction action{};
    action.sa_handler = handler;
    action.sa_flags = SA_RESTART;
    sigaction(signal, &action, nullptr);
}

// A null new action only queries the current one.
bool is_ignored(int signal) {
    struct sigaction action{};
    return sigaction(signal, nullptr, &action) == 0 && action.sa_handler == SIG_IGN;
}

void set_quit_handler(void (*handler)(int)) {
    set_handler(SIGINT, handler);
    set_handler(SIGTERM, handler);
    if (!is_ignored(SIGHUP)) set_handler(SIGHUP, handler); // as it is under nohup
}

class quit_request final : public waitable {
public:
    quit_request() {
        requested.load()->clear();
        set_quit_handler(on_quit_signal);
        set_handler(SIGPIPE, [](int) {}); // unlike SIG_IGN, not inherited by programs that we start
    }

    int descriptor() const override { return requested.load()->descriptor(); }
    bool is_signalled() const override { return requested.load()->is_signalled(); }
    void on_close() override { set_quit_handler(SIG_DFL); }
};

} // namespace

unique_handle create_quit_request() {
    if (!requested) {
        unique_descriptor wake = signal_flag::make_descriptor();
        if (!wake) return {};
        requested = new signal_flag(std::move(wake));
    }
    return unique_handle(add_object(std::make_shared<quit_request>()));
}

} // namespace platform
