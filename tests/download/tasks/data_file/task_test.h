#pragma once

#include "download/player/played_content.h"
#include "download/player/played_task.h"
#include "download/player/running_host.h"
#include "download/tasks/data_file/recording_channel.h"
#include "support/scratch_folder.h"

#include <deque>
#include <gmock/gmock.h>

namespace ferrant {

inline constexpr std::uint64_t block = min_block_size;

// One task over the real frame, cache and disk, which the test drives step by step as the engine would.
class task_test : public testing::Test {
protected:
    static constexpr std::string_view origin = played_task::origin_url;

    explicit task_test(const std::vector<setting_value>& settings = {}) : host(settings) { new_task(); }
    ~task_test() override {
        run([&] { task.reset(); });
    }

    // For the test's thread.

    void run(const std::function<void()>& action) const { host.run(action); }
    void wait_until(const std::function<bool()>& condition) const { host.wait_until(condition); }
    // Lets everything happen that needs no disk.
    void settle() const {
        for (int turn = 0; turn < 8; ++turn) run([] {});
    }

    // Ends the present task as it is, and makes another of the same name.
    void new_task() {
        run([&] {
            task.emplace(folder.path(""), "file", [&](const engine_message& m) { messages.push_back(m); });
            task->info.channel = connect_info(channel.get());
            messages.clear();
        });
    }
    task_error continue_task() {
        new_task();
        task_error result = no_task_error;
        run([&] {
            task->parameters.is_continued_task = true;
            result = files().open_continued_task();
        });
        return result;
    }

    // Waits for a message of this type, and takes it out of the list.
    engine_message take(file_message type) {
        engine_message found;
        wait_until([&] {
            const auto message = std::ranges::find(messages, std::uint32_t{type}, &engine_message::type);
            if (message == messages.end()) return false;
            found = *message;
            messages.erase(message);
            return true;
        });
        return found;
    }
    // Waits for a block check with a result.
    block_check_record take_checks() {
        block_check_record checks;
        while (checks.empty()) checks = take(message_blocks_checked).checks;
        return checks;
    }
    bool has_come(file_message type) {
        settle();
        bool found = false;
        run([&] { found = std::ranges::count(messages, std::uint32_t{type}, &engine_message::type) != 0; });
        return found;
    }
    void expect_file_result(file_operation operation, task_error error) {
        const engine_message message = take(message_file_result);
        EXPECT_EQ(static_cast<file_operation>(message.object), operation);
        EXPECT_EQ(message.argument, error);
    }

    // Has the files created, for an unknown size with 0.
    void create(std::uint64_t size) {
        run([&] {
            files().set_known_size(size);
            write({0, 0});
        });
        expect_file_result(file_operation::create_file, no_task_error);
    }
    // Waits until all that was written is on the disk.
    void drain() {
        run([&] { files().request_completion(); });
        take(message_writes_done);
    }
    // Waits for the completion and finishes the file, which must then be right, like its GCID.
    void expect_completion(std::uint64_t size, const std::string& name = "file") {
        take(message_complete);
        const std::vector<content_id> bcids = content.bcids(size);
        run([&] {
            EXPECT_EQ(files().calc_gcid(), sha1_buffer(bcids.data(), bcids.size() * sizeof(content_id)));
            EXPECT_TRUE(files().finish_files());
        });
        EXPECT_TRUE(content_on_disk(folder.native() / name) == content.copy({0, size}));
        EXPECT_FALSE(has_come(message_file_result) && take(message_file_result).argument != no_task_error);
    }
    // Returns the ranges that the progress file names now.
    range_queue saved_ranges() const {
        cfgdata_info saved;
        cfgfile_manager(folder.path("file.vq.cfg"), cfgfile_manager::access::read_only).read_cfg(saved);
        return saved.ranges.downloaded;
    }
    std::vector<std::string> names() const { return names_on_disk(folder.native()); }

    // For the frame thread.

    data_file_manager& files() { return task->files(); }
    void write(range r, std::string_view url = origin) { files().write({r, content.copy(r).data()}, url); }
    void write_wrong(range r, std::string_view url = origin, char filler = 'x') {
        files().write({r, std::string(r.length(), filler).data()}, url);
    }
    void apply_right_bcids(std::uint64_t size) {
        files().apply_hub_bcids(gcid_from_one_server, content.bcids(size), calc_block_size(size));
    }
    // Returns the ranges that the dispatcher would fetch.
    range_queue missing_ranges() {
        range_queue ranges;
        plugin_support::CRangesSetter setter(&ranges);
        std::uint64_t size = 0;
        files().GetUndownloadRanges(&setter, &size);
        return ranges;
    }
    std::string missing() { return missing_ranges().to_short_string(); }
    static std::string text(const range_list& ranges) { return range_queue(ranges).to_short_string(); }

    const scratch_folder folder;
    const played_content content{1};
    const running_host host;
    const com_ptr<recording_channel> channel = platform::make_object<recording_channel>();
    std::optional<played_task> task;
    std::deque<engine_message> messages;
};

} // namespace ferrant
