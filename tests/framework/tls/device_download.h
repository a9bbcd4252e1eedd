#pragma once

#include "interfaces/frame/layer_errors.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/file_device.h"
#include "plugin_support/framework_client/socket_device.h"

#include <algorithm>
#include <atomic>
#include <semaphore>

namespace framework {

// Fetches one file from a web server on loopback through the plug-ins' devices. It asks in HTTP/0.9, whose
// answer has no head. It is made and destroyed on the frame thread; any thread may watch it.
class device_download final : private plugin_support::asyn_io_handler {
public:
    // Stores the file at `target`, or nowhere if that is empty.
    device_download(std::unique_ptr<plugin_support::asyn_socket_device> connection, std::uint16_t port,
                    std::string_view name, std::string_view target = {})
        : connection_(std::move(connection)), question_("GET /" + std::string(name) + "\r\n") {
        if (!target.empty()) file_.emplace().create(target);
        connection_->connect("127.0.0.1", port, *create_operation(buffer_size));
    }

    std::uint64_t received() const { return received_; }

    // Waits for the end, and returns the error of the last request.
    std::int32_t wait() {
        ended_.acquire();
        return error_;
    }

private:
    static constexpr std::uint32_t buffer_size = 64 * 1024;

    void on_io_complete(plugin_support::asyn_io_operation* operation) override {
        using plugin_support::io_type;
        std::uint32_t bytes = 0;
        operation->get()->GetIoResult(&error_, &bytes);
        if (error_ != 0 || (operation->type == io_type::receive && bytes == 0)) return ended_.release();
        if (operation->type == io_type::connect) return ask(*operation);
        if (operation->type == io_type::receive) {
            const std::uint64_t position = received_.fetch_add(bytes);
            operation->get()->SetOpPosition(std::uint32_t(position), std::uint32_t(position >> 32));
            if (file_) return file_->write(*operation, bytes, 0);
        }
        connection_->recv(*operation, buffer_size, 0);
    }

    void ask(plugin_support::asyn_io_operation& operation) {
        char* buffer = nullptr;
        operation.get()->GetOpBuffer(&buffer, nullptr);
        std::ranges::copy(question_, buffer);
        connection_->send(operation, static_cast<std::uint32_t>(question_.size()), 0);
    }

    const std::unique_ptr<plugin_support::asyn_socket_device> connection_;
    const std::string question_;
    std::optional<plugin_support::asyn_file_device> file_;
    std::atomic<std::uint64_t> received_{0};
    std::int32_t error_ = 0;
    std::binary_semaphore ended_{0};
};

} // namespace framework
