// What the tests and the benchmark of uploads run on.
#pragma once

#include "support/scratch_folder.h"
#include "support/storage_service.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/session/handlers/handler_rig.h"
#include "sync_engine/state/hashing/content_id.h"
#include "sync_engine/transfer/upload/upload_dispatcher.h"

namespace halvesta {

// An upload dispatcher that is logged in to a storage service. Files are given by their names in the sync
// folder, and the dispatcher's reports become lines such as "uploaded a".
class upload_rig : private icon_listener, private upload_listener {
public:
    explicit upload_rig(const std::string& service_options = {}) : service_(service_options) {
        if (rig_.register_and_log_in("anna") != "login ok") throw std::runtime_error("no log-in");
        run([&] {
            upload_counters.clear();
            database_.emplace();
            database_->open(file_path::from_utf8(account_.path("")));
            state_.emplace(*database_, static_cast<icon_listener&>(*this));
            uploads_.reset(new upload_dispatcher(rig_.context(), *state_, folder_,
                                                 static_cast<upload_listener&>(*this)));
            log_in(rig_.outcomes.session.download_url);
        });
    }
    ~upload_rig() {
        run([&] {
            uploads_.reset();
            state_.reset();
            database_.reset();
        });
    }

    void run(const std::function<void()>& action) { rig_.run(action); }
    void skip(std::uint32_t milliseconds) { rig_.skip(milliseconds); }
    void use_proxy(const proxy_info& proxy) { rig_.proxy.apply(proxy, 0); }
    void log_in(const std::string& url) {
        uploads_->set_session(user_id(), rig_.outcomes.session.session_id, url);
    }
    const std::string& server_url() const { return rig_.outcomes.session.download_url; }
    std::uint64_t user_id() const { return rig_.outcomes.user_id; }
    std::string session_id() const { return hex_encode(rig_.outcomes.session.session_id); }

    // Writes a file and records its change, hashed.
    void save(const std::string& name, const std::string& content) {
        root_.write(name, content);
        record(name);
    }
    void record(const std::string& name, const std::string& wrong_gcid = {}) {
        const std::u16string path = u'/' + platform::to_utf16(name);
        const std::uint64_t size = std::filesystem::file_size(root_.native() / name);
        std::ifstream file(root_.native() / name, std::ios::binary);
        hash_entry hashed{.key = make_path_key(path)};
        std::vector<std::string> hashes;
        for (std::int32_t index = 0; hashes.size() * file_chunk_size < size; ++index) {
            std::string chunk(file_chunk_range(index, size).length(), '\0');
            file.read(chunk.data(), static_cast<std::streamsize>(chunk.size()));
            hashes.push_back(hash_chunk(chunk));
            hashed.block_list.push_back({.index = index, .hash = hashes.back()});
        }
        hashed.gcid = wrong_gcid.empty() ? make_content_id(hashes) : wrong_gcid;
        run([&] {
            const local_entry entry{path, dir_flag::file, static_cast<std::int64_t>(size), 1, 1};
            state_->store_local_changes({&entry, 1});
            hashed.action_id = state_->tree().find(hashed.key)->local.action_id;
            state_->store_hash_results({&hashed, 1});
        });
    }
    void submit(const std::vector<std::string>& names) {
        std::vector<path_key> keys;
        for (const std::string& name : names) keys.push_back(key_of(name));
        run([&] { uploads_->check_upload_in_sec(keys); });
    }
    void remove(const std::string& name) {
        run([&] { uploads_->remove_file(key_of(name)); });
    }

    // Waits for the next line that begins with the text, passing over all others, and returns it. The
    // engine's time passes quickly meanwhile, since its pauses are long.
    std::string next(std::string_view start = {}) {
        for (;;) {
            wait_until([&] {
                const std::scoped_lock guard(lock_);
                return !lines_.empty();
            });
            const std::scoped_lock guard(lock_);
            const std::string line = std::move(lines_.front());
            lines_.pop_front();
            if (line.starts_with(start)) return line;
        }
    }
    void wait_until(const std::function<bool()>& condition) {
        while (!condition()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            rig_.skip(200);
        }
    }
    // Waits until bytes of a file are on their way to the service.
    void wait_for_sending() {
        wait_until([&] {
            return std::ranges::any_of(transfers(), [](const auto& entry) {
                return entry.second.kind == transfer_kind::uploading && entry.second.done > 0;
            });
        });
    }
    std::uint64_t queue_size() { return figure(&upload_dispatcher::queue_size); }
    std::uint64_t count_held() { return figure(&upload_dispatcher::count_held); }
    // Returns the number of chunks that the service has stored.
    std::uint64_t stored_chunks() {
        std::uint64_t sum = 0;
        run([&] {
            for (const auto& [key, count] : upload_counters)
                if (key.ends_with("-33001")) sum += count;
        });
        return sum;
    }
    // Returns how often the service has proved that it is there.
    std::uint64_t proofs() {
        std::uint64_t count = 0;
        run([&] { count = event_counters["32501"]; });
        return count;
    }
    file_state icon(const std::string& name) {
        file_state state{};
        run([&] { state = icons_[u'/' + platform::to_utf16(name)]; });
        return state;
    }
    transfer_list transfers(std::size_t limit = 50) {
        transfer_list list;
        run([&] { uploads_->append_transfers(list, limit); });
        return list;
    }
    upload_dispatcher& uploads() { return *uploads_; } // for `run`
    // Returns a file's node, whose content stays as long as nothing is recorded.
    const file_node& node(const std::string& name) { return *state_->tree().find(key_of(name)); }
    const scratch_folder& root() const { return root_; }
    const storage_service& service() const { return service_; }

private:
    std::uint64_t figure(auto getter) {
        std::uint64_t value = 0;
        run([&] { value = (*uploads_.*getter)(); });
        return value;
    }
    static path_key key_of(const std::string& name) { return make_path_key(u'/' + platform::to_utf16(name)); }

    void add_uploaded(std::vector<uploaded_file> files) override {
        for (const uploaded_file& file : files) add_line("uploaded", file.key);
    }
    void on_space_short(const uploaded_file& file) override { add_line("short", file.key); }
    void notify_quota_cleared() override { add_line("cleared", {}); }
    void on_file_changed(const path_key& key) override { add_line("changed", key); }
    void on_session_in_doubt() override { add_line("in doubt", {}); }
    void on_file_server_lost() override { add_line("server lost", {}); }

    void add_line(std::string line, const path_key& key) {
        if (const file_node* const node = state_->tree().find(key))
            line += ' ' + platform::to_utf8(node->path).substr(1);
        const std::scoped_lock guard(lock_);
        lines_.push_back(std::move(line));
    }

    void set_states(std::vector<path_state> states) override {
        for (auto& [path, state] : states) icons_[path] = state;
    }
    void remove_states(std::vector<std::u16string>) override {}

    const storage_service service_;
    const scratch_folder account_;
    const scratch_folder root_;
    const sync_folder folder_{file_path::from_utf8(root_.path())};
    handler_rig rig_{service_.port()};
    std::map<std::u16string, file_state> icons_;
    std::optional<SyncDatabase> database_;
    std::optional<sync_state> state_;
    std::unique_ptr<upload_dispatcher> uploads_;

    std::mutex lock_;
    std::deque<std::string> lines_;
};

} // namespace halvesta
