/*
 * Keeps the states that other threads set, answers the file manager's questions about them over a
 * pipe, and tells the frame thread which paths have changed. Setters only append to updates_ under
 * the lock and set an event; the thread in run moves these into states_, which it alone uses, and
 * collects changed paths until a report is due. An answer combines the stored state with a look at
 * the disk, since what lies there may no longer be what was synced.
 */
#include "sync_engine/state/icons/file_icon.h"

#include "interfaces/sync/icon_pipe.h"
#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/path.h"
#include "platform/threads/clock.h"
#include "plugin_support/wire/byte_stream.h"
#include "sync_engine/base/files/file_util.h"

#include <algorithm>

namespace halvesta {
namespace {

using plugin_support::byte_stream;

using icon_pipe::ask_root;
using icon_pipe::ask_state;
using icon_pipe::error_reply;

// In bytes, like the size that a request states, so a path has at most 2047 UTF-16 units.
constexpr std::uint32_t max_path_size = 4095;

// In milliseconds.
constexpr std::uint32_t report_delay = 500;
constexpr std::uint32_t view_lifetime = 20;

constexpr std::size_t max_reported = 1000; // more icons than a user sees at once
constexpr const char16_t* everything = u"/";

std::optional<file_path> read_path(byte_stream& in) {
    if (in.bytes_left() < sizeof(std::uint32_t)) return std::nullopt;
    const std::uint32_t size = in.read_u32();
    if (size == 0 || size > max_path_size) return std::nullopt;
    // The stated size is capped by what has really arrived: a stated 10 with 7 bytes left gives 3
    // units, and nothing beyond the message is read.
    std::u16string path(std::min<std::size_t>(size, in.bytes_left()) / sizeof(char16_t), u'\0');
    in.read_bytes(path.data(), path.size() * sizeof(char16_t));
    return file_path(std::move(path));
}

// The kind comes first, then the number, then the text without a terminator. The number is the
// state for ask_state, and the size of the text in bytes for ask_root: 20 for a root of 10 units.
std::string make_reply(icon_pipe::request_kind kind, std::uint32_t number, std::u16string_view text = {}) {
    const std::size_t text_size = text.size() * sizeof(char16_t);
    std::string reply(sizeof kind + sizeof number + text_size, '\0');
    byte_stream out(reply.data(), reply.size());
    out.write_u8(kind);
    out.write_u32(number);
    out.write_bytes(text.data(), text_size);
    return reply;
}

// The added separator keeps `c:\sync2` from counting as below `c:\sync`. The folder itself is not
// below either, since its path lacks the separator.
bool is_below(std::u16string folder, std::u16string_view path) {
    if (!folder.ends_with(u'\\')) folder += u'\\';
    return paths_equal_ignore_case(path.substr(0, folder.size()), folder);
}

platform::unique_handle create_pipe() {
    platform::unique_handle pipe;
    if (const auto data_folder = platform::find_folder(platform::known_folder::user_data)) {
        const std::string path = *data_folder + std::string(icon_pipe::path);
        if (platform::create_directory_tree(path.substr(0, path.rfind('\\')),
                                            platform::folder_access::owner_only))
            pipe = platform::create_message_pipe(path);
    }
    // Without a pipe no icons can be served, but the object still works: run leaves the pipe out
    // and goes on reporting changes.
    if (!pipe)
        platform::write_debug_text("cannot serve the file manager's icons: error " +
                                   std::to_string(platform::last_error()));
    return pipe;
}

} // namespace

FileIcon::FileIcon(const SyncDatabase& database, path_callback on_paths_changed)
    : database_(database), on_paths_changed_(std::move(on_paths_changed)), pipe_(create_pipe()) {
    // The thread starts last, when all members that it uses exist.
    if (!updated_ || !start()) throw std::bad_alloc();
}

FileIcon::~FileIcon() {
    stop_and_wait();
}

void FileIcon::set_states(std::vector<path_state> states) {
    {
        const std::lock_guard hold(lock_);
        // Appended in order, so if a path is set twice before the thread gets to it, the later
        // state wins.
        std::ranges::move(states, std::back_inserter(updates_));
    }
    platform::set_event(updated_.get());
}

void FileIcon::remove_states(std::vector<std::u16string> paths) {
    std::vector<path_state> states;
    // overlay_table::set takes `unknown` as a removal, so removals share the queue with new states
    // and keep their order among them.
    for (std::u16string& path : paths) states.emplace_back(std::move(path), file_state::unknown);
    set_states(std::move(states));
}

void FileIcon::run() {
    std::vector<platform::handle> objects{stop_event(), updated_.get()};
    if (pipe_) objects.push_back(pipe_.get());
    for (;;) {
        // A timeout is neither of the two cases below and falls through, so that a due report is
        // sent without any event.
        const auto [status, index] = platform::wait_any(objects, time_to_report());
        if (status == platform::wait_status::failed) return;
        if (status == platform::wait_status::signalled && objects[index] == stop_event()) return;
        // Each turn does a share of everything, so that nothing is held up.
        apply_updates();
        if (pipe_ && !platform::answer_client(pipe_.get(), [this](auto request) { return answer(request); }))
            add_changed(everything); // while this process hung, others may not even have reached the pipe
        if (time_to_report() == 0) report();
    }
}

void FileIcon::apply_updates() {
    std::vector<path_state> updates;
    {
        const std::lock_guard hold(lock_);
        // Swapping keeps the lock short: setters do not have to wait while the table is being
        // changed.
        updates.swap(updates_);
    }
    for (auto& [path, state] : updates) {
        if (states_.set(path, state)) add_changed(std::move(path));
    }
}

void FileIcon::add_changed(std::u16string path) {
    // Only the first change sets the time. Later ones do not put it off, so a steady stream of
    // changes is still reported every 500 ticks or so.
    if (changed_.empty()) report_due_ = platform::tick64() + report_delay;
    // The set may grow to 1001 paths and no further. That one path too many is the mark by which
    // report knows that the list is incomplete.
    if (changed_.size() <= max_reported) changed_.insert(std::move(path));
}

std::uint32_t FileIcon::time_to_report() const {
    if (changed_.empty()) return platform::infinite;
    const std::uint64_t now = platform::tick64();
    return now < report_due_ ? static_cast<std::uint32_t>(report_due_ - now) : 0;
}

void FileIcon::report() {
    std::vector<std::u16string> paths{everything};
    // With 1000 paths they are listed; with 1001, or with "/" among them, "/" is sent alone.
    if (changed_.size() <= max_reported && !changed_.contains(everything))
        paths.assign(changed_.begin(), changed_.end());
    changed_.clear();
    mailbox_.post([this, paths = std::move(paths)] { on_paths_changed_(paths); });
}

std::string FileIcon::answer(std::string_view request) {
    // The event for an update may still be waiting when a request is answered, so the updates are
    // fetched here as well.
    apply_updates(); // so that the reply takes account of all that was set before the request
    // An empty request must be refused before its first byte is read as the kind.
    if (request.empty() || request.size() > icon_pipe::max_message) return std::string(error_reply);
    byte_stream in(request.data(), request.size());
    const std::uint8_t kind = in.read_u8();
    if (kind == ask_state) {
        if (const auto path = read_path(in))
            return make_reply(ask_state, static_cast<std::uint32_t>(state_of(*path)));
    } else if (kind == ask_root) {
        if (const auto root = database_.get_norvek_path()) {
            const std::u16string text = file_path(*root).to_lower().text();
            return make_reply(ask_root, static_cast<std::uint32_t>(text.size() * sizeof(char16_t)), text);
        }
    }
    return std::string(error_reply);
}

// A file manager asks for all files of a folder, one after the other.
FileIcon::view& FileIcon::current_view() {
    const file_path root(database_.get_norvek_path().value_or(u""));
    const std::uint64_t now = platform::tick64();
    // A view made at tick 1000 serves requests up to tick 1019, so a burst shares what it has seen
    // of the disk. Another root replaces it at once, because its paths would be resolved against
    // the old folder.
    if (!view_ || now >= view_->end || view_->root != root)
        view_ = std::make_unique<view>(root, now + view_lifetime);
    return *view_;
}

file_state FileIcon::state_of(const file_path& path) {
    view& seen = current_view();
    if (!is_below(seen.folder.root().text(), path.text())) return file_state::unknown;
    const std::u16string asked = seen.folder.to_server_path(path);
    const file_state own = states_.find(asked);
    // Returned before the disk is touched, so unknown paths cost no look at it.
    if (own == file_state::unknown) return own;

    // The disk may have something else there by now, such as a link, and none of that is synced.
    const std::u16string synced = states_.spell(asked);
    const disk_view::sight& now = seen.disk.look(synced);
    if (now.what == presence::ignored || now.what == presence::left_out) return file_state::unknown;
    // Of two names that differ only in case, one is synced. A file that got another case is still the same.
    if (asked != synced && seen.disk.look(asked).info.creation_time != now.info.creation_time)
        return file_state::unknown;

    // A folder that is not itself syncing takes the state of the first unsynced path below it: a
    // synced `/docs` with a syncing `/docs/a.txt` shows as syncing. With none below, its own state
    // stands.
    if (own == file_state::syncing || now.what != presence::folder) return own;
    return states_.find_unsynced_below(asked).value_or(own);
}

} // namespace halvesta
