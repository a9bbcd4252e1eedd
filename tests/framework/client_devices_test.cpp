// Connections as plug-ins use them, on a real frame.
#include "framework/started_frame.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/server_socket.h"
#include "plugin_support/framework_client/socket_device.h"
#include "plugin_support/machine/address_text.h"

#include <semaphore>

namespace framework {
namespace {

using plugin_support::asyn_io_operation;
using plugin_support::io_type;

// Sends a greeting on every accepted connection, and connects to itself.
class greeter : public plugin_support::asyn_io_handler {
public:
    // Written on the frame thread before the semaphore is released and read by the test after it
    // is acquired, so it needs no lock.
    std::string greeting;
    std::binary_semaphore greeted{0};

    // Port 0 lets the system choose a free port, which is read back once the listen has completed.
    void begin() { listener_.listen(0, *create_operation(0)); }

private:
    // Each completed step starts the next. The listen operation is used again for the accept and
    // the connect operation for the receive, while the send gets a new one.
    void on_io_complete(asyn_io_operation* operation) override {
        // Begins with a value that is not success, so a result that was never filled in fails the
        // check.
        std::int32_t error = -1;
        std::uint32_t bytes = 0;
        operation->get()->GetIoResult(&error, &bytes);
        EXPECT_EQ(error, 0);
        switch (operation->type) {
        case io_type::listen: {
            std::string address;
            EXPECT_EQ(listener_.get_local_address(address, port_), S_OK);
            EXPECT_EQ(address, "0.0.0.0");
            listener_.accept(*operation);
            // The 100 bytes of buffer are for the receive that later uses this operation: it takes
            // up to 50 bytes from offset 10.
            EXPECT_EQ(guest_.connect("127.0.0.1", port_, *create_operation(100)), S_OK);
            break;
        }
        case io_type::accept: {
            host_ = operation->take_accepted_socket();
            sockaddr_in near{}, far{};
            EXPECT_TRUE(host_->get_remote_address(far));
            EXPECT_TRUE(guest_.get_local_address(near));
            // The far end of the accepted socket must be the near end of guest_, which proves that
            // both belong to the same connection.
            EXPECT_EQ(plugin_support::sockaddr_to_string(far), plugin_support::sockaddr_to_string(near));
            asyn_io_operation* const hello = create_operation(7);
            char* text;
            hello->get()->GetOpBuffer(&text, nullptr);
            // Fills the seven bytes exactly, without a closing zero. The send then takes 5 bytes
            // from offset 2, which leaves out the dashes and sends "hello".
            std::ranges::copy(std::string_view("--hello"), text);
            host_->send(*hello, 5, 2);
            break;
        }
        case io_type::connect: guest_.recv(*operation, 50, 10); break;
        case io_type::receive: {
            char* text;
            operation->get()->GetOpBuffer(&text, nullptr);
            // The data begins at offset 10, where the receive was told to put it, and has no
            // closing zero, so its length comes from the result.
            greeting.assign(text + 10, bytes);
            greeted.release();
            break;
        }
        // The completed send arrives here, and nothing follows it.
        default: delete_operation(operation);
        }
    }

    plugin_support::asyn_server_socket listener_;
    plugin_support::asyn_socket_device_imp guest_;
    std::unique_ptr<plugin_support::asyn_socket_device> host_;
    std::uint16_t port_ = 0;
};

TEST(client_devices, listen_accept_connect_and_talk) {
    started_frame started;
    plugin_support::module_frame = started.frame.get();
    // Optional, so that the greeter can be created and destroyed on the frame thread while the
    // test waits on its own.
    std::optional<greeter> tested;
    started.run([&] { tested.emplace().begin(); });
    tested->greeted.acquire();
    EXPECT_EQ(tested->greeting, "hello");
    // The greeter and its sockets go while the frame pointer is still set.
    started.stop([&] { tested.reset(); });
    plugin_support::module_frame = nullptr;
}

TEST(client_devices, return_the_socket_below_a_speed_limit) {
    started_frame started;
    plugin_support::module_frame = started.frame.get();
    started.run([] {
        com_ptr<ISpeedLimit> limit;
        plugin_support::module_frame->CreateSpeedLimit(limit.out());
        auto plain = std::make_unique<plugin_support::asyn_socket_device_imp>();
        // Keeps the plain socket for comparison, since the device itself moves into the limited
        // one.
        const com_ptr<IAsynTcpSocket> socket = plain->get_socket();
        auto limited =
            std::make_unique<plugin_support::limit_asyn_socket_device>(std::move(plain), limit.get());
        EXPECT_NE(limited->get_socket(), socket.get());
        // The inner device is taken out before its wrapper is destroyed, and must still return the
        // same socket afterwards.
        const std::unique_ptr<plugin_support::asyn_socket_device> inner = limited->detach_inner();
        limited = nullptr;
        EXPECT_EQ(inner->get_socket(), socket.get());
    });
    plugin_support::module_frame = nullptr;
}

} // namespace
} // namespace framework
