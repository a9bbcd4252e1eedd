/*
 * Plays the engine's end of the icon pipe with fixed replies. A thread waits for clients, notes
 * each request and answers it by its first byte: one reply for the question about the root, the
 * other for the rest. The test fetches the noted requests from its own thread, so a lock guards
 * them. Destroying the object signals an event that ends the thread.
 */
#pragma once

#include "interfaces/sync/icon_pipe.h"
#include "platform/files/directory.h"
#include "platform/files/path.h"
#include "platform/ipc/message_pipe.h"
#include "platform/threads/wait.h"

#include <array>
#include <gmock/gmock.h>
#include <thread>

namespace olbrisk {

// Gives the four bytes of the value as they lie in memory, so 2 becomes 2, 0, 0, 0 on a
// little-endian machine.
inline std::string number(std::uint32_t value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

inline platform::unique_handle serve_icon_pipe() {
    const std::string path =
        *platform::find_folder(platform::known_folder::user_data) + std::string(icon_pipe::path);
    // The folder that holds the pipe has to exist before the pipe can be created.
    platform::create_directory_tree(path.substr(0, path.rfind('\\')), platform::folder_access::owner_only);
    return platform::create_message_pipe(path);
}

// Gives every request of a kind the same reply.
class scripted_engine {
public:
    scripted_engine(std::string root_reply, std::string state_reply)
        : root_reply_(std::move(root_reply)), state_reply_(std::move(state_reply)) {}
    ~scripted_engine() { platform::set_event(ending_.get()); }

    // Returns the requests since the last call.
    std::vector<std::string> take_requests() {
        const std::lock_guard hold(lock_);
        return std::exchange(requests_, {});
    }

private:
    void run() {
        const std::array objects{ending_.get(), pipe_.get()};
        // Index 1 is the pipe, by the order of the array above; the ending event has index 0 and
        // stops the loop.
        while (platform::wait_any(objects).index == 1)
            platform::answer_client(pipe_.get(), [this](std::string_view request) {
                const std::lock_guard hold(lock_);
                // Noted before the reply is sent, so a client that has its answer finds its
                // request in the list.
                requests_.emplace_back(request);
                return request.front() == icon_pipe::ask_root ? root_reply_ : state_reply_;
            });
    }

    const std::string root_reply_, state_reply_;
    std::mutex lock_;
    std::vector<std::string> requests_;
    const platform::unique_handle pipe_ = serve_icon_pipe();
    const platform::unique_handle ending_ = platform::create_event(platform::reset::manual);
    // Declared last, so the thread starts when all that it uses exists, and is joined before any
    // of it is destroyed.
    const std::jthread thread_{[this] { run(); }};
};

} // namespace olbrisk
