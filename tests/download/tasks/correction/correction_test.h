#pragma once

#include "download/player/running_host.h"
#include "download/tasks/correction/correction_player.h"
#include "support/patience.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>
#include <thread>

namespace ferrant {

inline constexpr std::uint64_t block = min_block_size;

// The base of tests that download from lying servers until a task ends.
class correction_test : public testing::Test {
protected:
    using verdict = correct_error_manager::verdict;
    using ending = correction_player::ending;

    explicit correction_test(const std::vector<setting_value>& settings = {}) : host(settings) {}
    ~correction_test() override {
        run([&] { player.reset(); });
    }

    void run(const std::function<void()>& action) const { host.run(action); }

    void start(correction_plan plan) {
        if (plan.folder.empty()) plan.folder = folder.path("");
        run([&] { player.emplace(plan, content); });
    }
    // Lets the download go on until the condition holds. It fails if that takes far more bytes than the file
    // has, or if nothing happens any more.
    void play_until(const std::function<bool()>& condition) {
        using namespace std::chrono_literals;
        std::uint64_t last_bytes = 0;
        auto last_change = std::chrono::steady_clock::now();
        for (bool has_ended = false; !has_ended; std::this_thread::sleep_for(1ms)) {
            std::uint64_t bytes = 0;
            run([&] {
                player->tick();
                has_ended = condition();
                bytes = player->received_bytes();
            });
            const auto now = std::chrono::steady_clock::now();
            if (std::exchange(last_bytes, bytes) != bytes) last_change = now;
            ASSERT_LT(bytes, 100'000'000) << "it never ends: " << player->describe();
            ASSERT_LT(now - last_change, patience) << "it stands still: " << player->describe();
        }
    }
    ending play_to_the_end() {
        play_until([&] { return player->end() != ending::none; });
        return player->end();
    }
    ending play(correction_plan plan) {
        start(std::move(plan));
        return play_to_the_end();
    }

    // Copies a task's files, as a crash would leave them now, and returns the folder with them. Call it on
    // the frame thread.
    std::string copy_after_crash(const std::string& name) const {
        for (const std::string& file : {name + ".vq.cfg", name + ".vq"})
            folder.write("crashed/" + file, content_on_disk(folder.native() / file));
        return folder.path("crashed\\");
    }

    std::string file_on_disk(const std::string& name = "file") const {
        return content_on_disk(folder.native() / name);
    }

    const scratch_folder folder;
    const played_content content{1};
    const running_host host;
    std::optional<correction_player> player;
};

} // namespace ferrant
