// Downloads without a network: plays the pipes and the task engine over the real data file manager.
#pragma once

#include "download/player/played_content.h"
#include "download/player/played_pipe.h"
#include "download/player/played_task.h"
#include "download/player/running_host.h"

#include <deque>
#include <list>
#include <random>

namespace ferrant {

struct download_plan {
    std::string folder; // with its last separator
    std::string name;
    std::uint64_t size = 0;
    std::shared_ptr<const played_content> content;

    bool continued = false;                  // from the progress file
    bool size_known = true;                  // else the size is that of what has come when the sources end
    bool hub_bcids = false;                  // the hub has answered with the right ones
    std::optional<std::uint64_t> wrong_byte; // the first source to deliver this position delivers it wrong
    std::optional<std::uint64_t> stop_after; // the task is stopped when this many bytes were written

    // The missing ranges are cut into stretches. Each source takes one after another, and writes it in
    // pieces.
    std::uint32_t sources = 3;
    std::uint64_t max_stretch = 3'000'000;
    std::uint64_t min_piece = 1;
    std::uint64_t max_piece = 100'000;
    bool in_order = false;  // else the stretches have random lengths, and are shuffled
    std::uint64_t seed = 1; // of these choices, not of the content
};

struct download_result {
    enum class ending { completed, stopped, failed };

    ending end = ending::failed;
    file_operation failed_operation = file_operation::create_file;
    std::int32_t error = no_task_error;
    std::uint64_t bytes_written = 0;
    std::string wrong_source;         // the one that delivered the wrong byte
    block_check_record failed_blocks; // as they were reported

    // Of a completed download.
    std::string path;
    content_id cid{};
    content_id gcid{};
    bcids_info bcids;
};

// One download, from its construction to the end that it reports. Create and destroy it on the frame thread.
class download_player {
public:
    // Called once, when the files are closed. It must not destroy the player.
    using end_callback = std::function<void(const download_result&)>;

    download_player(download_plan plan, end_callback on_end);

private:
    // A source with its one pipe, and what that has still to write of its stretch.
    struct source {
        std::string url;
        range stretch{0, 0};
        std::optional<played_pipe> pipe;
    };

    bool open_files();
    void plan_stretches();
    bool write_next(source& from);
    void write(const source& from, range piece);
    void on_sources_idle();

    void on_message(const engine_message& message);
    void repair(const block_check& check);
    void complete();
    void end(download_result::ending how);

    download_plan plan_;
    const end_callback on_end_;
    std::mt19937_64 random_{plan_.seed};
    played_task task_{plan_.folder, plan_.name, [this](const engine_message& m) { on_message(m); }};
    std::deque<range> stretches_; // that no source has taken yet
    std::list<source> sources_;
    download_result result_;
    enum class state { running, stopping, ended } state_ = state::running;
};

// Plays the downloads at the same time, and returns their results in the same order when all have ended.
std::vector<download_result> play_all(const running_host& host, const std::vector<download_plan>& plans);

inline download_result play(const running_host& host, const download_plan& plan) {
    return play_all(host, {plan}).front();
}

} // namespace ferrant
