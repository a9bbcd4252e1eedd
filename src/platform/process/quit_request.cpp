#include "platform/process/quit_request.h"

#include "platform/internal/descriptor.h"
#include "platform/internal/errno_table.h"
#include "platform/internal/object_table.h"

#include <csignal>
#include <sys/signalfd.h>

namespace platform {
namespace {

sigset_t quit_signals() {
    sigset_t set;
    sigemptyset(&set);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&set, signal);
    return set;
}

class quit_request final : public waitable {
public:
    explicit quit_request(unique_descriptor signals) : signals_(std::move(signals)) {}

    int descriptor() const override { return signals_.get(); }
    bool take_signal() override {
        signalfd_siginfo request;
        return ::read(signals_.get(), &request, sizeof request) == sizeof request;
    }
    void on_close() override {
        const sigset_t set = quit_signals();
        pthread_sigmask(SIG_UNBLOCK, &set, nullptr);
    }

private:
    unique_descriptor signals_;
};

} // namespace

unique_handle create_quit_request() {
    const sigset_t set = quit_signals();
    unique_descriptor signals(::signalfd(-1, &set, SFD_CLOEXEC | SFD_NONBLOCK));
    if (!signals) {
        fail_with_file_error();
        return {};
    }
    pthread_sigmask(SIG_BLOCK, &set, nullptr); // the threads to come inherit it
    std::signal(SIGPIPE, [](int) {});          // programs that we start do not inherit a handler
    return unique_handle(add_object(std::make_shared<quit_request>(std::move(signals))));
}

} // namespace platform
