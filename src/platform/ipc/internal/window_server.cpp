/*
 * Lets the user's other processes find a window by class name or title and deliver a message to
 * it. On the receiving side, open() reserves a window number, creates the pipe named after it and
 * takes both names under that same number; a thread then passes each accepted request to the
 * window and replies with a short text. On the sending side, send_window_message() finds a holder
 * of the name, derives the pipe's path from the holder's number and waits for that text. Both
 * sides share the request layout and the check on what may be sent.
 */
#include "platform/ipc/internal/window_server.h"

#include "platform/error.h"
#include "platform/files/file.h"
#include "platform/files/internal/program_folder.h"
#include "platform/ipc/message_pipe.h"
#include "platform/threads/wait.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace platform {
namespace {

constexpr std::uint32_t max_wait = 5000; // for a message to be handled
constexpr std::size_t max_record_size = 64 * 1024;
constexpr std::string_view handled = "handled";
constexpr std::string_view not_handled = "not handled";

// A request begins with this header; the record's bytes follow.
struct request_header {
    name_id receiver; // as the sender found it: another window may have taken over the pipe
    std::uint64_t number;
    std::int64_t first;
};
// Three fields of 8 bytes leave no padding, so the raw copies in encode() and answer() carry
// nothing but the fields.
static_assert(sizeof(request_header) == 24);

// Returns false for messages that no process takes from another.
bool may_be_sent(std::uint64_t number, std::size_t record_size) {
    // Both encode() and decode() ask this, so the receiver does not rely on the sender's check.
    // The limit is for the record alone: 65536 bytes pass, and the header's 24 come on top.
    return (number == copy_data || number == program_started_again) && record_size <= max_record_size;
}

// Returns nullopt if the message must not leave the process.
std::optional<std::string> encode(name_id receiver, const window_message& message) {
    // Null if the record holds anything but a string, since other types have no meaning as bytes
    // in another process.
    const auto* const bytes = std::any_cast<std::string>(&message.record);
    if (!bytes || !may_be_sent(message.number, bytes->size())) return std::nullopt;
    const request_header header{receiver, message.number, message.first};
    std::string request(sizeof header, '\0');
    std::memcpy(request.data(), &header, sizeof header);
    return request + *bytes;
}

std::optional<window_message> decode(const request_header& header, std::string_view bytes) {
    // The number is compared at its full 64 bits before it is narrowed below, so dropped high bits
    // cannot turn it into a permitted one.
    if (!may_be_sent(header.number, bytes.size())) return std::nullopt;
    return window_message{.number = static_cast<std::uint32_t>(header.number),
                          .first = header.first,
                          .record = std::string(bytes)};
}

// Returns the path of the message pipe of the window with this number.
std::optional<std::string> pipe_path(std::int64_t number) {
    const auto folder = program_folder();
    return folder ? std::optional(*folder + "\\window-" + std::to_string(number)) : std::nullopt;
}

name_kind kind_of(window_name kind) {
    return kind == window_name::class_name ? name_kind::window_class : name_kind::window_title;
}

} // namespace

std::unique_ptr<window_server> window_server::open(std::string_view class_name, std::string_view title,
                                                   post_function post) {
    for (std::int64_t i = 0; i < max_holders; ++i) {
        auto number = held_name::take(name_kind::window_number, {}, i);
        if (!number && last_error() == already_exists) continue;
        // After a failed step the later ones are skipped, so last_error() still tells the reason
        // below.
        const auto path = number ? pipe_path(i) : std::nullopt;
        unique_handle pipe = path ? create_message_pipe(*path) : unique_handle();
        // A child that a dead process has forked may still have its pipe.
        if (!pipe && last_error() == socket_address_in_use) continue;
        if (!pipe) return nullptr;
        std::unique_ptr<window_server> made(
            new window_server(std::move(*number), std::move(pipe), std::move(post)));
        const bool is_open = made->take_name(name_kind::window_class, class_name) &&
                             made->take_name(name_kind::window_title, title) && made->start();
        if (is_open) return made;
        // Destroying the half-open server makes further system calls, which may overwrite the
        // reason.
        const std::uint32_t reason = last_error();
        made.reset();
        set_last_error(reason);
        return nullptr;
    }
    return nullptr;
}

window_server::window_server(held_name number, unique_handle pipe, post_function post)
    : number_(std::move(number)), pipe_(std::move(pipe)), post_(std::move(post)),
      closing_(create_event(reset::manual)) {}

window_server::~window_server() {
    names_.clear(); // first, so that no sender finds a window that does not answer
    // The event is manual-reset, so it ends both the thread's loop and a wait inside answer(). The
    // thread uses this object's members and must have ended before they go.
    set_event(closing_.get());
    wait(thread_.get());
    // number_ is still held here, so no other window can have made a pipe of this name yet.
    if (const auto path = pipe_path(number_.id() % max_holders)) delete_file(*path);
}

bool window_server::take_name(name_kind kind, std::string_view name) {
    if (name.empty()) return true;
    // The names get the window's own number, so windows may share a class name and a sender can
    // tell the pipe from the id: an id with remainder 3 by 4096 leads to "window-3".
    auto taken = held_name::take(kind, name, number_.id() % max_holders);
    if (!taken) return false;
    ids_.push_back(taken->id());
    names_.push_back(std::move(*taken));
    return true;
}

bool window_server::start() {
    if (!closing_) return false;
    thread_ = start_thread([this] {
        const std::array events{closing_.get(), pipe_.get()};
        // Index 1 is the pipe; closing_, at index 0, ends the loop.
        while (wait_any(events).index == 1)
            answer_client(pipe_.get(), [this](std::string_view request) { return answer(request); });
    });
    return static_cast<bool>(thread_);
}

std::string window_server::answer(std::string_view request) const {
    request_header header;
    if (request.size() < sizeof header) return std::string(not_handled);
    // Copied, because the text need not be aligned for a request_header.
    std::memcpy(&header, request.data(), sizeof header);
    auto message = decode(header, request.substr(sizeof header));
    const bool is_ours = std::ranges::find(ids_, header.receiver) != ids_.end();
    const unique_handle done = create_event(reset::manual);
    if (!message || !is_ours || !post_(std::move(*message), done.get())) return std::string(not_handled);
    const std::array events{closing_.get(), done.get()};
    // After a timeout the message may still be handled later. Its event is closed by then, but as
    // ids are never reused, setting it late affects no other object.
    const auto [status, index] = wait_any(events, max_wait);
    return std::string(status == wait_status::signalled && index == 1 ? handled : not_handled);
}

bool is_window_open(window_name kind, std::string_view name) {
    return find_holder(kind_of(kind), name).has_value();
}

std::int32_t owner_of_window(window_name kind, std::string_view name) {
    return find_other_process(kind_of(kind), name);
}

send_status send_window_message(window_name kind, std::string_view name, const window_message& message) {
    const auto receiver = find_holder(kind_of(kind), name);
    if (!receiver) return send_status::no_window;
    const auto request = encode(*receiver, message);
    const auto path = pipe_path(*receiver % max_holders);
    if (!request || !path) return send_status::not_handled;
    const unique_handle pipe = connect_message_pipe(*path);
    if (!pipe || !send_message(pipe.get(), *request)) return send_status::not_handled;
    // A timeout or a lost connection gives nullopt, which never equals the expected text and so
    // counts as not handled.
    return receive_message(pipe.get(), max_wait) == handled ? send_status::handled : send_status::not_handled;
}

} // namespace platform
