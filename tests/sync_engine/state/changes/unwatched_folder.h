#pragma once

#include "framework/loaded_frame.h"
#include "support/scratch_folder.h"
#include "sync_engine/state/tree/sync_state.h"

namespace halvesta {

// A sync folder whose changes nobody looks for, and the states of its paths. The test plays the frame thread.
class unwatched_folder : icon_listener {
public:
    unwatched_folder() {
        std::filesystem::create_directory(native());
        std::filesystem::create_directory(scratch_.native() / "account");
        EXPECT_TRUE(database_.open(file_path::from_utf8(scratch_.path("account"))));
    }

    std::filesystem::path native() const { return scratch_.native() / "root"; }
    const sync_folder& folder() const { return folder_; }
    SyncDatabase& database() { return database_; }
    sync_state& state() { return state_; }

private:
    void set_states(std::vector<path_state>) override {}
    void remove_states(std::vector<std::u16string>) override {}

    const scratch_folder scratch_;
    const framework::played_frame frame_;
    const sync_folder folder_{file_path::from_utf8(scratch_.path("root"))};
    SyncDatabase database_;
    sync_state state_{database_, *this};
};

} // namespace halvesta
