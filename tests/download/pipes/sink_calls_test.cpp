// What a sink may do to a pipe of any protocol inside the pipe's calls.
#include "download/pipes/pipe_rig.h"
#include "peers/scripted_ftp_server.h"

namespace ferrant {
namespace {

const std::string file = sample_bytes(300'000);
const std::string calls[] = {"connecting", "connected",  "ask",   "request", "size=300000",
                             "write",      "first-data", "count", "data",    "done"};

class sink_calls : public pipe_test {
protected:
    const scripted_http_server http_{
        [](const received_request& request) { return range_answer(file, request); }, authority_.issue()};
    const scripted_ftp_server ftp_{file};
    const std::string urls_[2] = {http_.url(), ftp_.url()};
};

TEST_F(sink_calls, can_release_a_pipe_with_its_task) {
    for (const std::string& url : urls_)
        for (const std::string& call : calls) {
            SCOPED_TRACE(url + ' ' + call);
            use_url(url);
            run([&] {
                on_word_ = [&](const std::string& word) {
                    if (word != call) return;
                    on_word_ = nullptr;
                    pipe_ = nullptr;
                    pipes_.reset();
                    store_.reset();
                    resource_ = nullptr;
                    on_word_ = [](const std::string& late) { ADD_FAILURE() << late; };
                };
                open_pipe();
            });
            wait_for({"closed"});
            run([&] { on_word_ = nullptr; });
        }
}

TEST_F(sink_calls, can_reopen_or_reassign_a_pipe) {
    const range last(299'000, 1000);
    for (const std::string& url : urls_)
        for (const bool reopens : {false, true})
            for (const std::string& call : calls) {
                SCOPED_TRACE(url + ' ' + call);
                use_url(url);
                bool has_acted = false;
                run([&] {
                    on_word_ = [&](const std::string& word) {
                        if (word != call || std::exchange(has_acted, true)) return;
                        if (reopens) {
                            pipe_->Close();
                            pipe_->Open();
                        }
                        assign(*pipe_, {last});
                    };
                    open_pipe({{0, 200'000}});
                });
                wait_until([&] { return output_->written.contains(last); });
                run([&] {
                    on_word_ = nullptr;
                    for (const range& r : output_->written.ranges())
                        EXPECT_EQ(output_->bytes.compare(r.pos(), r.length(), file, r.pos(), r.length()), 0);
                });
            }
}

} // namespace
} // namespace ferrant
