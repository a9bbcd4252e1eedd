// What the tests and the benchmark of the download manager run on.
#pragma once

#include "download/client/download_client.h"
#include "plugin_support/com/plugin_object.h"
#include "support/fast_clock.h"
#include "support/storage_service.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/session/handlers/stat_counters.h"
#include "sync_engine/state/cache/cleared_folder.h"
#include "sync_engine/state/hashing/content_id.h"
#include "sync_engine/state/preferences/ini_file.h"
#include "sync_engine/state/stores/block_list.h"
#include "sync_engine/transfer/download/download_task_manager.h"

#include <condition_variable>
#include <deque>
#include <gmock/gmock.h>
#include <regex>

namespace halvesta {

inline std::string id_of(std::string_view content) {
    std::vector<std::string> hashes;
    for (; !content.empty(); content.remove_prefix(std::min<std::size_t>(content.size(), file_chunk_size)))
        hashes.push_back(hash_chunk(content.substr(0, file_chunk_size)));
    return make_content_id(hashes);
}

// A download manager that is logged in to a storage service and uses the real download service. Paths are as
// the service names them. The manager's reports become lines such as "downloaded 3 /a".
class download_rig : private fast_clock, private icon_listener, private download_task_manager::listener {
public:
    // Works in the folder, or else in one of its own. The engine's time passes `rate` times as fast.
    explicit download_rig(const std::string& service_options = {}, std::uint32_t rate = 20,
                          const std::string& root = {}, const std::filesystem::path& on_disk = {})
        : fast_clock(rate), service_(service_options),
          folder(root.empty() ? own_root_.path() : root, root.empty() ? own_root_.native() : on_disk) {
        plugin_support::module_host = client_.host().operator->();
        client_.on_started = [this](IP2spTask& task) {
            {
                const std::scoped_lock guard(lock_);
                downloads_.insert(ferrant::path_of(task));
            }
            if (on_download) mailbox_->post(std::exchange(on_download, nullptr));
        };
        run([&] {
            download_counters.clear();
            mailbox_.emplace();
            database_.emplace();
            database_->open(file_path::from_utf8(account_.path("")));
            state_.emplace(*database_, static_cast<icon_listener&>(*this));
            manager_.reset(new download_task_manager(
                {http_, *database_, *state_, folder.root, folder.cache, folder.clearer, *this}, *this));
        });
    }
    ~download_rig() {
        run([&] {
            mailbox_.reset();
            manager_.reset();
            state_.reset();
            database_.reset();
        });
        plugin_support::module_host = nullptr;
    }

    void run(const std::function<void()>& action) { client_.host().run(action); }

    // Uploads contents to the service, and goes on in the session of the last upload.
    void store(const std::vector<std::string>& contents) {
        const scratch_folder files;
        for (std::size_t i = 0; i < contents.size(); ++i) files.write(std::to_string(i), contents[i]);
        store_files(files.native());
    }
    void store_files(const std::filesystem::path& files) {
        const std::string url = service_.store_files(files.string() + "/*");
        std::smatch part;
        std::regex_match(url, part, std::regex("(.*)gcid=.*&userid=(.*)&sessionid=(.*)"));
        run([&] {
            url_index_ = database_->index_of_url(part[1].str());
            manager_->set_session(std::stoull(part[2]), hex_decode(part[3].str()), part[1].str());
        });
    }

    // Sets the file server of what is announced next.
    void use_server(const std::string& url) {
        run([&] { url_index_ = database_->index_of_url(url); });
    }

    // A version on the service: a file, or a folder if it has no content.
    struct version {
        std::string path;
        std::optional<std::string> content;
    };
    // Tells the manager that the service has these versions now.
    void announce(const std::vector<version>& versions) {
        run([&] {
            std::vector<server_entry> entries;
            std::vector<path_key> keys;
            for (const auto& [path, content] : versions) {
                const server_entry& entry = entries.emplace_back(
                    server_entry{.path = platform::to_utf16(path),
                                 .dir = content ? dir_flag::file : dir_flag::directory,
                                 .size = content ? static_cast<std::int64_t>(content->size()) : 0,
                                 .gcid = content ? id_of(*content) : no_content_id,
                                 .url_index = url_index_});
                keys.push_back(make_path_key(entry.path));
            }
            state_->store_server_changes(entries, 1);
            is_left_over ? manager_->add_left_over(keys) : manager_->add_path(keys);
        });
    }
    void start() {
        run([&] { manager_->start(); });
    }
    // Brings the versions into the folder.
    void download(const std::vector<version>& versions) {
        announce(versions);
        start();
        next("downloaded");
    }

    // Records what is on the disk as the user's change, hashed if the content is given.
    void record(const std::string& path, const std::optional<std::string>& content = {}) {
        run([&] {
            const std::u16string name = platform::to_utf16(path);
            const disk_view::sight now = look(name);
            const bool is_folder = now.what == presence::folder;
            const local_entry entry{name, is_folder ? dir_flag::directory : dir_flag::file,
                                    is_folder ? 0 : static_cast<std::int64_t>(now.info.size),
                                    now.info.last_modified, now.info.birth_time};
            state_->store_local_changes({&entry, 1});
            if (content) {
                const path_key key = make_path_key(name);
                const hash_entry hashed{key, node(path)->local.action_id, id_of(*content), {}};
                state_->store_hash_results({&hashed, 1});
            }
            manager_->on_local_change(make_path_key(name));
        });
    }
    // Records what is on the disk as synced with the service.
    void record_synced(const std::string& path, const std::optional<std::string>& content = {}) {
        record(path, content);
        run([&] {
            const file_node& changed = *node(path);
            const accepted_change accepted{changed.key, changed.local.action_id, {}};
            state_->store_local_actions({&accepted, 1}, 1);
        });
    }

    // Waits for the next line that begins with the text, passing over all others, and returns it.
    std::string next(std::string_view start) {
        std::unique_lock guard(lock_);
        for (;;) {
            added_.wait(guard, [&] { return !lines_.empty(); });
            const std::string line = std::move(lines_.front());
            lines_.pop_front();
            if (line.starts_with(start)) return line;
        }
    }
    std::vector<std::string> lines() {
        const std::scoped_lock guard(lock_);
        return {lines_.begin(), lines_.end()};
    }
    // Waits until the engine's time has passed.
    void pass(std::uint32_t milliseconds) {
        const std::uint64_t end = platform::tick64() + milliseconds;
        while (platform::tick64() < end) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    void wait_until(const std::function<bool()>& condition) { client_.host().wait_until(condition); }

    // Returns the number of contents whose download was started.
    std::size_t downloads() {
        const std::scoped_lock guard(lock_);
        return downloads_.size();
    }
    // Returns a path's content, "/" for a folder, or "-" if nothing is there.
    std::string on_disk(const std::string& path) const {
        const std::filesystem::path file = folder.disk / path.substr(1);
        if (!exists(symlink_status(file))) return "-";
        return is_directory(file) ? "/" : content_on_disk(file);
    }
    // Returns true if the path is recorded as synced, and the disk shows just that, so that the change
    // detection finds nothing new.
    bool is_synced(const std::string& path) {
        bool result = false;
        run([&] {
            const file_node* const found = node(path);
            if (!found || found->local.state != local_state::synced ||
                found->server.state != server_state::none)
                return;
            const disk_view::sight now = look(found->path);
            result = found->local.dir == dir_flag::directory ? now.what == presence::folder
                                                             : is_synced_version(*found, now);
        });
        return result;
    }
    file_state icon(const std::string& path) {
        file_state state{};
        run([&] { state = icons_[platform::to_utf16(path)]; });
        return state;
    }

    std::function<void()> on_download; // runs once, on the frame thread, right after a download has started

    // For `run`.
    bool is_left_over = false; // whether an earlier run has heard of what is announced next
    download_task_manager& manager() { return *manager_; }
    proxy_settings& proxy() { return proxy_; }
    sync_state& state() { return *state_; }
    const file_node* node(const std::string& path) {
        return state_->tree().find(make_path_key(platform::to_utf16(path)));
    }

private:
    const storage_service service_;
    const scratch_folder account_;
    const scratch_folder own_root_;

public:
    cleared_folder folder;

private:
    disk_view::sight look(std::u16string_view path) const { return disk_view(folder.folder).look(path); }

    void cancel_transfers(const std::vector<path_key>& keys) override {
        for (const path_key& key : keys) add_line("cancelled", key);
    }
    void look_at(const path_key& key) override { add_line("look", key); }
    void notify_downloaded(const path_key& last, std::uint64_t count) override {
        add_line("downloaded " + std::to_string(count), last);
    }
    void notify_disk_full() override { add_line("full", {}); }
    void notify_disk_has_room() override { add_line("cleared", {}); }
    void notify_problem(const std::u16string& path) override { add_line("problem", make_path_key(path)); }
    void on_file_server_lost() override { add_line("server lost", {}); }

    void add_line(std::string line, const path_key& key) {
        if (const file_node* const found = state_->tree().find(key))
            line += ' ' + platform::to_utf8(found->path);
        const std::scoped_lock guard(lock_);
        lines_.push_back(std::move(line));
        added_.notify_all();
    }

    void set_states(std::vector<path_state> states) override {
        for (auto& [path, state] : states) icons_[path] = state;
    }
    void remove_states(std::vector<std::u16string>) override {}

    ferrant::download_client client_;
    ini_file account_settings_;
    proxy_settings proxy_{account_settings_};
    const http_context http_{proxy_};
    std::map<std::u16string, file_state> icons_;
    std::optional<plugin_support::frame_mailbox> mailbox_;
    std::optional<SyncDatabase> database_;
    std::optional<sync_state> state_;
    std::int32_t url_index_ = 0;
    std::unique_ptr<download_task_manager> manager_;

    std::mutex lock_;
    std::condition_variable added_;
    std::deque<std::string> lines_;
    std::set<std::string> downloads_; // their files
};

} // namespace halvesta
