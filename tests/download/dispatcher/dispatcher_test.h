#pragma once

#include "download/dispatcher/bridge/dispatcher_bridge_imp.h"
#include "download/dispatcher/fake_download.h"
#include "download/dispatcher/global/global_dispatcher.h"
#include "framework/loaded_frame.h"

namespace wendle {

inline constexpr std::uint64_t MiB = 1 << 20;

// Moves the clock on. Real time passes too, so tests leave seconds of room around the limits that they check.
inline void skip_time(std::uint64_t milliseconds) {
    platform::set_tick64(platform::tick64() + milliseconds);
}

// A fake task with its origin and a real bridge, as the engine sets them up. The origin is not added yet.
struct fake_download {
    explicit fake_download(std::uint64_t size) : task(platform::make_object<fake_task>(size)) {
        task->on_first_data = [this](fake_resource& resource) {
            if (bridge) bridge->AddResource(&resource);
        };
    }
    fake_download(const fake_download&) = delete;
    ~fake_download() {
        task->on_call = [] {};
    }

    // Adds the origin, and has its first pipe connect and deliver a byte.
    void start() {
        bridge->AddResource(origin.get());
        pipe(0).connect();
        pipe(0).deliver(1);
    }
    // Lets every pipe of the origin connect, if it is connecting, and deliver.
    void serve(std::uint64_t most_bytes) {
        for (const auto& each : std::vector(origin->pipes)) {
            each->connect();
            each->deliver(most_bytes);
        }
    }
    // Plays one period of both timers.
    void pass_period() {
        skip_time(2000);
        if (bridge) bridge->run_pass();
        global_dispatcher::instance().dispatch_now(true);
    }

    fake_pipe& pipe(std::size_t index) const { return *origin->pipes.at(index); }
    // Returns null if the bridge does not know the pipe.
    com_ptr<data_pipe_wrapper> wrapper_of(const fake_pipe& pipe) const {
        for (const auto& wrapper : bridge->list_pipes())
            if (&wrapper->pipe() == &pipe) return wrapper;
        return nullptr;
    }

    const com_ptr<fake_task> task;
    const com_ptr<fake_resource> origin = platform::make_object<fake_resource>(*task);
    com_ptr<dispatcher_bridge_imp> bridge =
        platform::make_object<dispatcher_bridge_imp>(task.get(), task.get(), task.get(), *task);
};

// Runs the dispatcher on the test's own thread, and plays its timers.
class dispatcher_test : public testing::Test {
protected:
    ~dispatcher_test() override {
        use_settings({});
        plugin_support::destroy_setting();
    }

    // Starts the library's singletons anew, with these settings. No bridge may exist.
    static void use_settings(const setting_values& values) {
        global_dispatcher::destroy_instance();
        dispatch_config::destroy_instance();
        plugin_support::destroy_setting();
        plugin_support::create_setting(make_settings(values).get());
    }

private:
    const framework::played_frame frame_;
};

} // namespace wendle
