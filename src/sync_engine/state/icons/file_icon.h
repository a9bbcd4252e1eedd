#pragma once

#include "platform/ipc/message_pipe.h"
#include "plugin_support/base/thread.h"
#include "plugin_support/framework_client/frame_mailbox.h"
#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/icons/overlay_table.h"
#include "sync_engine/state/tree/sync_state.h"

namespace halvesta {

// Tells the file manager's extension which icon to draw on a file of the sync folder. The extension asks over
// a pipe in the user's data folder, which a thread of its own serves.
//
// It knows only what it has been told, so each account needs a new one. It is created and destroyed on the
// frame thread; any thread may set states.
class FileIcon final : public icon_listener, private plugin_support::thread {
public:
    // `on_paths_changed` is called on the frame thread, at most twice a second, with the paths whose state
    // has changed since its last call. If there are more than 1000, or a client has given up before it was
    // answered, it gets "/" alone, which stands for all.
    using path_callback = std::function<void(std::vector<std::u16string> paths)>;
    FileIcon(const SyncDatabase& database, path_callback on_paths_changed);
    ~FileIcon() override;

    // Both return at once. Every request that is made afterwards sees the change.
    void set_states(std::vector<path_state> states) override;
    void remove_states(std::vector<std::u16string> paths) override;

private:
    void run() override;
    void apply_updates();
    void add_changed(std::u16string path);
    std::uint32_t time_to_report() const; // in ticks; infinite while there is nothing to report
    void report();

    std::string answer(std::string_view request);
    file_state state_of(const file_path& path);

    // What the disk shows, for a burst of requests.
    struct view {
        view(const file_path& path, std::uint64_t end_tick) : root(path), folder(path), end(end_tick) {}

        const file_path root;
        const sync_folder folder;
        disk_view disk{folder};
        const std::uint64_t end;
    };
    view& current_view();

    const SyncDatabase& database_;
    const path_callback on_paths_changed_;
    const plugin_support::frame_mailbox mailbox_;
    const platform::unique_handle pipe_;
    const platform::unique_handle updated_ = platform::create_event(platform::reset::automatic);

    // These belong to the thread.
    overlay_table states_;
    std::unordered_set<std::u16string> changed_; // and not reported yet
    std::uint64_t report_due_ = 0;               // in ticks; only counts while there are changes
    std::unique_ptr<view> view_;

    std::mutex lock_;
    std::vector<path_state> updates_; // not applied yet
};

} // namespace halvesta
