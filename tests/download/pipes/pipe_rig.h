// Real pipes on a real frame, between a played engine and a played dispatcher.
#pragma once

#include "download/pipes/pipe_messages.h"
#include "download/pipes/server_pipe_manager.h"
#include "download/pipes/server_res_store.h"
#include "framework/loaded_frame.h"
#include "peers/scripted_http_server.h"
#include "peers/test_authority.h"

#include <condition_variable>

namespace ferrant {

plugin_support::url_record url_of(std::string_view text);
// Returns bytes that do not repeat, so that one in the wrong place shows.
std::string sample_bytes(std::size_t size);

// Assembles what pipes write.
class played_output final : public platform::com_object<IDataOutput> {
public:
    HRESULT Advise(IDataOutputEvents* sink) override { return waiter = sink, S_OK; }
    HRESULT Unadvise(IDataOutputEvents*) override { return waiter = nullptr, S_OK; }
    HRESULT Write(std::uint64_t position, std::uint64_t length, const void* data, tagSTRING url) override;
    std::int32_t IsBlocked() override { return is_blocked; }
    HRESULT GetPath(IStringSetter*) override { return E_NOTIMPL; }

    std::function<void(std::uint64_t length)> on_write;
    std::string bytes;
    range_queue written;
    std::string source;
    bool is_blocked = false;
    IDataOutputEvents* waiter = nullptr;
};

// The base of tests that drive the pipes of one resource. What the pipes report is noted as words in a story:
//   events:   connecting connected request first-data done ask failed closed
//   messages: size=N redirect end-of-stream given-up, and "empty" for a write of no bytes
// The engine accepts every size unless a test takes that over. Everything runs on the frame thread.
class pipe_test : public testing::Test {
protected:
    pipe_test();
    ~pipe_test() override;

    // Makes the resource and starts a new story.
    void use_url(const std::string& url, const std::string& referrer = {});
    // Opens a new pipe, which takes these ranges when it first asks for work.
    com_ptr<server_pipe> open_pipe(range_list ranges = {range()});
    // Opens a pipe on a new resource, and returns the story when it has ended.
    std::string fetch(const std::string& url, range_list ranges = {range()});

    // Runs the action on the frame thread, and returns when what it posted has been delivered.
    void run(const std::function<void()>& action);
    // Each waits for a word, and returns the story since the last wait up to and with that word.
    std::string wait_for(const std::vector<std::string>& words);
    std::string wait_for_end() {
        return wait_for({"done", "failed", "redirect", "end-of-stream", "given-up"});
    }
    // Waits until the condition holds on the frame thread.
    void wait_until(const std::function<bool()>& condition);

    static void assign(server_pipe& pipe, const range_list& ranges);
    static void accept(server_pipe& pipe);
    std::int32_t allowed_pipes();

    test_authority authority_;
    plugin_support::mutex lock_;
    resource_info_ex info_{lock_};
    resource_setting settings_{lock_};
    const com_ptr<played_output> output_ = platform::make_object<played_output>();
    com_ptr<ISpeedLimit> limit_;
    std::optional<server_pipe_manager> pipes_;
    std::optional<server_res_store> store_;
    com_ptr<server_resource> resource_;
    com_ptr<server_pipe> pipe_; // the last that was opened

    bool accepts_sizes_ = true;
    std::uint64_t counted_bytes_ = 0; // by message
    // Called for each word, and for "write", "count" and "data", which the story leaves out.
    std::function<void(const std::string& word)> on_word_;

private:
    class engine;
    class sink;

    void note(const std::string& word);
    void drop_resource();

    framework::loaded_frame frame_{{{"ssl/ca_file", authority_.ca_file()}}};
    std::unique_ptr<engine> engine_;
    std::mutex story_lock_;
    std::condition_variable story_changed_;
    std::vector<std::string> story_; // since the last wait
};

} // namespace ferrant
