// A sync folder with everything that finds its changes, and a service that carries them out on demand.
#pragma once

#include "framework/loaded_frame.h"
#include "plugin_support/com/module_frame.h"
#include "support/fast_clock.h"
#include "support/scratch_folder.h"
#include "sync_engine/session/texts/english_texts.h"
#include "sync_engine/state/changes/file_change_transaction.h"

#include <set>

namespace halvesta {

// Acts as the listener of its own engine part: changes_ reports through submit_changes and
// cancel_transfers, which keep in handed_over_ the keys that a service would hold now, and
// commit() plays the service's answer by storing it in state_. The methods for the test thread
// enter the frame thread through frame_.run to reach these members, which have no lock.
class watched_folder : public icon_listener, public change_listener {
public:
    // The folder may lie elsewhere, and need not exist.
    explicit watched_folder(const std::string& root = {}, std::uint32_t clock_rate = 50)
        : clock_(clock_rate), root_(root.empty() ? scratch_.path("root") : root) {
        // The account folder stays in the scratch folder wherever the root lies. A root that the
        // caller names is not created, so that a test can begin without one.
        std::filesystem::create_directories(account());
        if (root.empty()) std::filesystem::create_directories(native());
        // Set before the database is made, and cleared in the destructor after the database has
        // gone.
        plugin_support::module_frame = frame_.frame.get();
        frame_.run([&] { database_.emplace(); });
        EXPECT_TRUE(database_->open(file_path::from_utf8(scratch_.path("account"))));
    }
    // Takes things down in the reverse order: state_ was given a reference to the database, so
    // stop() has to end it before the database goes.
    ~watched_folder() {
        stop();
        frame_.run([&] { database_.reset(); });
        plugin_support::module_frame = nullptr;
    }

    std::filesystem::path native() const { return *platform::native_path(root_); }
    std::filesystem::path account() const { return scratch_.native() / "account"; }

    // Starts the engine's part anew, as after a start of the program.
    void start() {
        // The flag and the two sets are emptied first, or results of the previous run would
        // satisfy wait_for_scan() and settle() at once. The objects follow in the order in which
        // they refer to each other. If the engine's part is running already, stop() must come
        // first, since state_.emplace destroys the state that changes_ was given.
        frame_.run([&] {
            is_scan_done_ = false;
            handed_over_.clear();
            removals_.clear();
            state_.emplace(*database_, *this);
            notices_.emplace(
                folder_, texts_,
                [this](text_id, std::u16string_view text) { shown_.push_back(platform::to_utf8(text)); },
                [](text_id, std::u16string_view) {});
            changes_.emplace(folder_, *database_, *state_, *notices_, *this, scan_period);
        });
    }
    void wait_for_scan() {
        // The end of the scan alone is not enough, as changes_ may still be working on what was
        // found.
        wait_until([&] { return is_scan_done_ && changes_->is_idle(); });
    }
    void stop() {
        frame_.run([&] {
            // changes_ was given a reference to the state, so it goes first. The database stays
            // open for the next start().
            changes_.reset();
            state_.reset();
        });
    }
    // Runs the condition on the frame thread until it holds.
    void wait_until(const std::function<bool()>& condition) {
        // Sleeps on the calling thread, which leaves the frame thread free to work between two
        // looks. There is no time limit: a condition that never holds keeps the test here.
        for (bool holds = false; !holds;) {
            frame_.run([&] { holds = condition(); });
            if (!holds) usleep(1000);
        }
    }
    // Waits until all that has happened in the folder so far is recorded and handed over.
    void settle() {
        // The number goes up with each call and is not reset by start(), so the key cannot be in
        // handed_over_ from an earlier marker.
        const std::string name = "marker" + std::to_string(++markers_);
        // The stream is a temporary, so the file is complete and closed before the wait begins.
        std::ofstream(native() / name) << name;
        const path_key key = make_path_key(u'/' + platform::to_utf16(name));
        wait_until([&] { return handed_over_.contains(key) && changes_->is_idle(); });
    }

    bool is_handed_over(std::u16string_view path) const { // for the frame thread
        return handed_over_.contains(make_path_key(path));
    }

    // Returns the changes that wait, each with + or -, once all are handed over. The removal of what the
    // service never had does not count: whether a short-lived name was noticed is a matter of luck.
    std::vector<std::string> waiting() {
        // The set also sorts the result. As + comes before - in ASCII, "+/b" stands before "-/a".
        std::set<std::string> found;
        wait_until([&] { // a scan may be looking at some of them again
            bool are_handed_over = true;
            // The condition may run many times, and what an earlier look found may no longer wait.
            found.clear();
            for_each_waiting([&](const file_node& node) {
                // Comes before the markers are skipped: they are left out of the result, but must
                // be handed over as well.
                are_handed_over &= handed_over_.contains(node.key);
                if (node.path.starts_with(u"/marker")) return;
                const bool is_removed = node.local.state == local_state::removed;
                if (is_removed && node.local.details->old_gcid.empty()) return;
                found.insert((is_removed ? "-" : "+") + platform::to_utf8(node.path));
            });
            return are_handed_over;
        });
        return {found.begin(), found.end()};
    }
    // Carries out all changes that wait.
    void commit() {
        // Collects first and stores afterwards, so the tree does not change while it is being
        // visited.
        frame_.run([&] {
            std::vector<hash_entry> hashes;
            std::vector<accepted_change> accepted;
            for_each_waiting([&](const file_node& node) {
                const local_record& local = node.local;
                // A record that has no hash yet gets a made-up one of 20 characters. The hash
                // result and the accepted change then carry the same value.
                const std::string gcid = local.gcid.empty() ? std::string(20, 'c') : local.gcid;
                if (local.is_pending()) hashes.push_back({node.key, local.action_id, gcid, {}});
                accepted.push_back({node.key, local.action_id, {gcid, local.dir}});
            });
            // The hashes go first, so that a pending record has its hash by the time its action is
            // accepted under the same action id.
            EXPECT_TRUE(state_->store_hash_results(hashes));
            EXPECT_TRUE(state_->store_local_actions(accepted, ++version_));
            // A later change of the same path must be submitted anew before waiting() takes it as
            // handed over.
            handed_over_.clear();
        });
    }
    void wait_for_text(std::string_view part) {
        // Looks at whatever has been shown since the last take_texts(), so a text that came before
        // this call counts too.
        wait_until([&] {
            return std::ranges::any_of(shown_,
                                       [&](const auto& text) { return text.find(part) != text.npos; });
        });
    }
    std::vector<std::string> take_texts() {
        std::vector<std::string> shown;
        frame_.run([&] { shown.swap(shown_); });
        return shown;
    }

    const sync_folder& folder() const { return folder_; }
    file_change_transaction& changes() { return *changes_; } // for the frame thread
    SyncDatabase& database() { return *database_; }
    void run(const std::function<void()>& action) { frame_.run(action); }

private:
    static constexpr std::uint32_t scan_period = 5000;

    // Needs a running state_ and a tree that contains the root, as both are dereferenced
    // unchecked.
    void for_each_waiting(const std::function<void(const file_node&)>& visit) const {
        const file_tree& tree = state_->tree();
        for (const path_key& key : tree.collect_subtree(*tree.find(make_path_key(u"/"))))
            if (const file_node* const node = tree.find(key); node->local.is_waiting()) visit(*node);
    }

    void set_states(std::vector<path_state>) override {}
    void remove_states(std::vector<std::u16string>) override {}
    void submit_changes(std::vector<path_key> keys) override {
        // While the root is missing nothing may be submitted, or its absence would pass for the
        // removal of its content.
        EXPECT_TRUE(changes_->is_root_present());
        for (const path_key& key : keys) {
            const file_node& node = *state_->tree().find(key);
            if (node.local.state == local_state::removed) {
                // Runs before the key itself is noted, and keys of the same batch count once the
                // loop has passed them. If "/d" and "/d/a" both wait, "/d/a" has to come before
                // the removal of "/d".
                expect_content_handed_over(node);
                // cancel_transfers does not take the id out again, so a removal that is submitted
                // once more after a cancellation needs a new action id.
                EXPECT_TRUE(removals_.insert(node.local.action_id).second) << "twice";
            }
            handed_over_.insert(key);
        }
    }
    void expect_content_handed_over(const file_node& folder) const {
        for (const path_key& key : state_->tree().collect_subtree(folder)) {
            const file_node& below = *state_->tree().find(key);
            EXPECT_TRUE(!below.local.is_waiting() || handed_over_.contains(key))
                << platform::to_utf8(below.path);
        }
    }
    void cancel_transfers(const std::vector<path_key>& keys) override {
        for (const path_key& key : keys) handed_over_.erase(key);
    }
    void on_scan_done() override { is_scan_done_ = true; }
    void on_root_changed() override {}

    const fast_clock clock_;
    // The order of these members matters: root_ may be made from scratch_, and folder_ is made
    // from root_.
    const scratch_folder scratch_;
    const std::string root_;
    const sync_folder folder_{file_path::from_utf8(root_)};
    const english_texts texts_;
    framework::loaded_frame frame_;
    std::optional<SyncDatabase> database_;
    std::optional<sync_state> state_;
    std::optional<problem_notices> notices_;
    std::optional<file_change_transaction> changes_;

    // Rises with each commit(), the first storing 1. start() leaves it alone, because the database
    // outlives a restart.
    std::int32_t version_ = 0;
    int markers_ = 0;
    bool is_scan_done_ = false;
    std::set<path_key> handed_over_;
    std::set<std::string> removals_; // the action ids of those that were handed over
    std::vector<std::string> shown_;
};

} // namespace halvesta
