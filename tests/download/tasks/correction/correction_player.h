#pragma once

#include "download/pipes/pipe_messages.h"
#include "download/pipes/server_pipe_manager.h"
#include "download/player/played_task.h"
#include "download/tasks/correction/played_dispatcher.h"

namespace ferrant {

struct correction_plan {
    std::string folder = {}; // with its last separator
    std::string name = "file";
    std::uint64_t size = 0;
    std::int32_t gcid_level = gcid_confirmed;
    std::vector<lying_server> servers; // the origin first
    bool continued = false;
    bool opens_pipes = true; // else the test writes what the servers would
    std::uint64_t seed = 1;  // of the order in which things happen
};

// A download from servers that lie, with the real files, pipes and error correction. It plays the engine,
// which has the right BCIDs from the start. Frame thread only.
class correction_player final : private p2sp_task_info, private plugin_support::asyn_message_handler {
public:
    using verdict = correct_error_manager::verdict;
    enum class ending { none, completed, failed };

    correction_player(const correction_plan& plan, const played_content& content);
    ~correction_player() override;

    // Does what the engine and the dispatcher do on their timers.
    void tick();
    // Writes a range as the server has it.
    void write(std::size_t server, range r);

    ending end() const { return end_; }
    bool has_given(verdict given) const { return std::ranges::count(verdicts_, given) != 0; }
    // Returns the server that the task has settled on, if any, also in an earlier run.
    std::optional<std::size_t> settled_on() const;
    correct_error_manager& corrector() { return corrector_; }
    played_task& task() { return task_; }
    played_dispatcher& dispatcher() const { return *dispatcher_; }
    server_resource& resource(std::size_t server) { return *store_.resources()[server]; }
    com_ptr<server_pipe> make_pipe(IResource& resource);
    std::uint64_t received_bytes() const { return store_.sum_figures().bytes; }
    std::string describe() const; // for a failed test

private:
    source_statistics get_source_statistics() const override { return {}; }
    peer_counts get_peer_counts() const override { return {}; }
    std::uint32_t get_query_flags() const override { return 0; }
    std::string get_text() const override { return {}; }
    void offer_resources(const std::vector<com_ptr<IResource>>& resources) override;
    void on_bytes_received(server_pipe&, std::uint64_t) override {}
    void mark_data_started() override {}

    void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;
    void on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t) override {
        free_pipe_message(type, object);
    }
    void on_file_message(const engine_message& message);
    void act_on(verdict given);

    bool is_in_use(const server_resource& resource);
    std::string version_of(std::size_t server, range piece);
    std::string read(std::size_t server, range wanted);
    void finish(ending how);

    const correction_plan plan_;
    const played_content& content_;
    std::mt19937_64 random_{plan_.seed};
    played_task task_{plan_.folder, plan_.name, [this](const engine_message& m) { on_file_message(m); }};
    data_file_manager& files_ = task_.files();
    server_pipe_manager pipes_;
    server_res_store store_;
    correct_error_manager corrector_{*this, files_, store_};
    const com_ptr<played_dispatcher> dispatcher_;
    const dispatcher_bridge bridge_{*dispatcher_};

    std::vector<verdict> verdicts_;
    ending end_ = ending::none;
};

} // namespace ferrant
