/*
 * Starts waiting downloads up to a limit, watches them and tells the owner how they end.
 * `start_next` takes items from the queue and gives each a `download_task`, which reports back
 * through `on_download_ended`; `check` looks for a changed proxy or a stall meanwhile. An item's
 * `asks_session_server` carries the choice of server from one attempt to the next.
 */
#include "sync_engine/transfer/download/running_downloads.h"

#include "sync_engine/state/paths/server_path.h"

namespace halvesta {
namespace {

constexpr std::uint64_t small_file = 2 << 20;
constexpr std::size_t max_small_downloads = 5;
constexpr std::size_t max_large_downloads = 2;

} // namespace

void running_downloads::set_session(std::uint64_t user_id, std::string session_id, std::string server_url) {
    user_id_ = user_id;
    session_id_ = std::move(session_id);
    if (server_url == server_url_) return;
    server_url_ = std::move(server_url);
    using enum download_state;
    // Items in `downloading` are left out, since their flag tells which server the running task
    // asks.
    for (download_item* const item :
         items_.select(items_.all, queued, local_change, failed, duplicate, remote, remote_again))
        item->asks_session_server = true;
}

void running_downloads::start_next() {
    using enum download_state;
    if (session_id_.empty()) return;
    // Each turn must take an item out of the two waiting states or return, or the loop would not
    // end.
    while (items_.any(remote, remote_again) && items_.count(downloading) < max_count()) {
        if (!spares_.prepare()) return;
        download_item* const item = queue_.next_download();
        const file_node* const node = queue_.find_node(*item);
        if (!node) {
            queue_.set_state(*item, queued); // outdated: its examination removes it
        } else if (!start(*item, *node)) {
            owner_.on_download_given_up(*item, "the download service refuses it");
            return; // it probably refuses all others too
        }
    }
}

std::size_t running_downloads::max_count() const {
    using enum download_state;
    // One item decides for all: at 2 << 20 = 2,097,152 bytes or less five may run, at one byte
    // more only two. If the limit falls below the number running, none is stopped.
    const std::vector<download_item*> smallest = items_.select(1, remote, remote_again, downloading);
    const bool is_small = !smallest.empty() && smallest.front()->size() <= small_file;
    return is_small ? max_small_downloads : max_large_downloads;
}

bool running_downloads::start(download_item& item, const file_node& node) {
    download_request request{.base_url = choose_server(item, node),
                             .content_id = item.gcid,
                             .size = item.size(),
                             .file_name = std::u16string(last_name(node.path)),
                             .user_id = user_id_,
                             .session_id = session_id_,
                             .target = spares_.download_path(item.gcid),
                             .proxy = http_.proxy.load()};
    // The base is private, so the conversion has to happen here; inside `make_unique` it would not
    // compile.
    download_listener& ended = *this;
    item.task = std::make_unique<download_task>(std::move(request), ended);
    queue_.set_state(item, download_state::downloading);
    return item.task->start();
}

// Returns the URL of the file server to ask, and notes in the item whether it is the session's.
std::string running_downloads::choose_server(download_item& item, const file_node& node) const {
    const std::string named = database_.url_of_index(static_cast<std::uint8_t>(node.server.url_index));
    // If neither line applies, the flag stays as the last attempt left it. The second line wins:
    // without a session server, the named one is asked.
    if (named.empty() || named == server_url_) item.asks_session_server = true;
    if (server_url_.empty()) item.asks_session_server = false;
    return item.asks_session_server ? server_url_ : named;
}

// Has the next attempt ask the other server, if there is one, if the session's one lacks the content.
void running_downloads::ask_reason(const download_item& item) {
    // The item may be gone or changed when the answer comes, so the key is looked up again, and
    // the copied flag tells which server this refusal concerns.
    const auto on_answer = [this, key = item.key(),
                            is_session_server = item.asks_session_server](download_refusal reason) {
        if (!is_session_server) return;
        if (reason == download_refusal::unreachable) return owner_.on_file_server_lost();
        download_item* const refused = queue_.find(key);
        if (refused && reason == download_refusal::missing) refused->asks_session_server = false;
    };
    reports_.ask_reason(*item.task, on_answer);
}

void running_downloads::on_download_ended(download_task& task, const download_result& result) {
    download_item* const item = queue_.find_fetcher(task.content_id());
    vorhelm_assert(item && item->task.get() == &task);
    if (!result.is_complete) {
        reports_.count_failure(item->gcid, result.error);
        if (item->asks_session_server) ask_reason(*item);
    }
    // `task` refers to a destroyed object from here on, so this comes after `ask_reason`, which
    // reads it.
    item->task.reset();
    owner_.on_download_ended(*item, result);
}

void running_downloads::check() {
    const proxy_info proxy = http_.proxy.load();
    for (download_item* const item : items_.select(items_.all, download_state::downloading)) {
        if (item->task->proxy() != proxy) { // a running download keeps the one it began with
            item->task.reset();
            queue_.hold(*item, download_state::failed);
        } else if (!item->task->check_alive()) {
            // Asked while the item still has its task, before the owner takes over.
            ask_reason(*item);
            owner_.on_download_given_up(*item, "no progress");
        } else if (item->task->figures().speed > 0) {
            owner_.on_download_progress(*item);
        }
    }
}

void running_downloads::stop() {
    for (download_item* const item : items_.select(items_.all, download_state::downloading)) {
        item->task.reset();
        queue_.add_download(*item);
    }
}

std::uint64_t running_downloads::total_speed() const {
    std::uint64_t total = 0;
    // Relies on each `downloading` item having a task, as `check` does. After `on_download_ended`
    // has reset one, the owner must change the state before either runs.
    for (const download_item* const item : items_.select(items_.all, download_state::downloading))
        total += item->task->figures().speed;
    return total;
}

} // namespace halvesta
