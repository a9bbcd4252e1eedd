#include "platform/ipc/window.h"

#include "platform/internal/object_table.h"
#include "platform/ipc/internal/window_server.h"
#include "platform/threads/message_queue.h"

#include <atomic>

namespace platform {
namespace {

// Queued messages keep their window alive. Once its handle is closed it receives no more of them.
class window final : public object, public std::enable_shared_from_this<window> {
public:
    window(handle queue, window_procedure procedure) : queue_(queue), procedure_(std::move(procedure)) {}

    // Returns false, with the reason in last_error(), if the names cannot be made known.
    bool open_to_processes(std::string_view class_name, std::string_view title) {
        server_ = window_server::open(class_name, title, [this](window_message message, handle handled) {
            return post(std::move(message), handled);
        });
        return server_ != nullptr;
    }

    // The event, if any, is set when the message has been handled.
    bool post(window_message message, handle handled = handle::none) {
        const auto posted = std::make_shared<window_message>(std::move(message));
        return post_message(queue_, this, [self = shared_from_this(), posted, handled] {
            if (!self->is_open_) return;
            self->procedure_(*posted);
            if (handled != handle::none) set_event(handled);
        });
    }

    void on_close() override {
        is_open_ = false;
        server_.reset();
        discard_messages(this);
    }

private:
    const handle queue_;
    const window_procedure procedure_;
    std::atomic<bool> is_open_{true};
    std::unique_ptr<window_server> server_;
};

} // namespace

unique_handle create_window(std::string_view class_name, std::string_view title, window_procedure procedure) {
    const handle queue = current_message_queue();
    if (queue == handle::none) return {};
    const auto made = std::make_shared<window>(queue, std::move(procedure));
    unique_handle id(add_object(made));
    const bool has_name = !class_name.empty() || !title.empty();
    return has_name && !made->open_to_processes(class_name, title) ? unique_handle() : std::move(id);
}

bool post_window_message(handle id, window_message message) {
    const auto found = find<window>(id);
    return found && found->post(std::move(message));
}

} // namespace platform
