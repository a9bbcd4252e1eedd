#pragma once

#include "framework/frame/singleton_instance.h"

#include <functional>
#include <gtest/gtest.h>
#include <semaphore>

namespace framework {

// The frame thread with the parts that devices use, without the frame's COM object.
class frame_thread : private frame_plugin {
public:
    explicit frame_thread(IStatDat* statistics = nullptr) {
        engine.statistics = plugin_support::stat_data(statistics);
        engine.connects->start();
        EXPECT_TRUE(engine.io_manager.start(*this));
    }
    ~frame_thread() {
        engine.io_manager.stop();
        engine.io_manager.drop_queue();
    }

    // Runs the action on the frame thread and waits for it.
    void run(std::function<void()> action) {
        packet sent(std::move(action));
        engine.io_manager.post(sent);
        sent.done.acquire();
    }

    singleton_instance engine;

private:
    struct packet final : completion {
        explicit packet(std::function<void()> action) : action(std::move(action)) {}
        void complete() override {
            action();
            done.release();
        }
        void abandon() override {}

        std::function<void()> action;
        std::binary_semaphore done{0};
    };

    void on_frame_start() override {}
    void on_loop_leave() override { engine.connects->stop(); }
    void on_frame_stop() override {}
};

} // namespace framework
