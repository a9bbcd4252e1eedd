#include "shell/overlay/remote_cache_client.h"

#include "interfaces/sync/icon_pipe.h"
#include "platform/error.h"
#include "platform/files/path.h"
#include "platform/ipc/message_pipe.h"
#include "platform/threads/wait.h"
#include "shell/overlay/trace.h"

#include <cstring>

namespace olbrisk {
namespace {

constexpr std::uint32_t busy_timeout = 100, reply_timeout = 500;

// The position of a path, in requests and replies. Its size comes before it.
constexpr std::size_t path_start = sizeof(icon_pipe::request_kind) + sizeof(std::uint32_t);

platform::unique_handle connect() {
    const auto data_folder = platform::find_folder(platform::known_folder::user_data);
    if (!data_folder) return {};
    return platform::connect_message_pipe(*data_folder + std::string(icon_pipe::path), busy_timeout);
}

} // namespace

// What the trace says of a query.
struct RemoteCacheClient::query {
    std::string_view name;
    std::string_view error_label;
    std::string_view expected_reply;
};

std::optional<std::uint8_t> RemoteCacheClient::GetStatusFromRemoteCache(std::u16string_view path) const {
    static constexpr query state_query{"GetStatusFromRemoteCache", "LastError:", "QMCOMMOND_RES_FILE"};
    std::string request(icon_pipe::max_message, '\0');
    const std::size_t size = path.size() * sizeof(char16_t);
    if (size > request.size() - path_start) return std::nullopt;
    const auto written_size = static_cast<std::uint32_t>(size);
    request[0] = icon_pipe::ask_state;
    std::memcpy(&request[1], &written_size, sizeof written_size);
    std::memcpy(&request[path_start], path.data(), size);

    const auto reply = ask(state_query, request);
    if (!reply) return std::nullopt;
    return reply->size() > 1 ? static_cast<std::uint8_t>((*reply)[1]) : 0;
}

std::optional<std::u16string> RemoteCacheClient::GetRootPath() const {
    static constexpr query root_query{"GetRootPath", "LastError: ", "QMCOMMOND_RES_ROOT"};
    const auto reply = ask(root_query, std::string(1, icon_pipe::ask_root));
    if (!reply || reply->size() < path_start) return std::nullopt;
    std::uint32_t size;
    std::memcpy(&size, &(*reply)[1], sizeof size);
    if (size == 0 || size > reply->size() - path_start) return std::nullopt;
    std::u16string root(size / sizeof(char16_t), u'\0');
    std::memcpy(root.data(), &(*reply)[path_start], root.size() * sizeof(char16_t));
    return root;
}

std::optional<std::string> RemoteCacheClient::ask(const query& asked, std::string_view request) const {
    const auto fail = [&](std::string_view reason) {
        if (is_tracing())
            trace(std::to_string(platform::current_thread_id()) + ' ' + address_of(this) +
                  std::string(asked.name) + ' ' + std::string(reason));
        return std::nullopt;
    };
    const platform::unique_handle pipe = connect();
    if (!pipe) return fail("in EnsurePipeOpen failed");

    std::optional<std::string> reply;
    if (platform::send_message(pipe.get(), request))
        reply = platform::receive_message(pipe.get(), reply_timeout);
    if (reply && reply->size() > icon_pipe::max_message) {
        reply.reset();
        platform::set_last_error(platform::insufficient_buffer);
    }
    if (!reply) {
        const std::uint32_t error = platform::last_error();
        if (error == platform::socket_timed_out) return fail("WaitForSingleObject timeout");
        return fail("TransactNamedPipe failed(not ERROR_IO_PENDING), " + std::string(asked.error_label) +
                    std::to_string(error));
    }
    if (reply->front() != request.front())
        return fail("resp command is not " + std::string(asked.expected_reply));
    return reply;
}

} // namespace olbrisk
