// How a pipe fetches its assignment from servers that behave, and that do not.
#include "download/pipes/pipe_rig.h"
#include "plugin_support/ranges/list_setters.h"
#include "support/fast_clock.h"

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::EndsWith;

const std::string file = sample_bytes(300'000);
const std::string opening = "connecting connected ask request ";

scripted_answer with_ranges(const received_request& request) {
    return range_answer(file, request);
}

scripted_http_server::script always(scripted_answer answer) {
    return [answer](const received_request&) { return answer; };
}

// Returns the connection and the range of each request.
std::vector<std::string> asked(const scripted_http_server& server) {
    std::vector<std::string> lines;
    for (const received_request& request : server.requests())
        lines.push_back(std::to_string(request.connection) + ' ' + request.field("Range"));
    return lines;
}

range_list can_download(server_pipe& pipe) {
    range_queue ranges;
    plugin_support::CRangesSetter setter(&ranges);
    pipe.GetCanDownloadRanges(&setter);
    return ranges.ranges();
}

std::uint64_t position_of(server_pipe& pipe) {
    std::uint64_t position = 0;
    pipe.GetPosition(&position);
    return position;
}

class http_pipes : public pipe_test {
protected:
    void expect_written(const range_list& ranges) {
        run([&] {
            ASSERT_EQ(output_->written.ranges(), ranges);
            for (const range& r : ranges)
                EXPECT_TRUE(output_->bytes.compare(r.pos(), r.length(), file, r.pos(), r.length()) == 0);
        });
    }
    // Closes and opens the pipe, as the dispatcher does after a passing failure.
    void retry(const range_list& ranges) {
        run([&] {
            pipe_->Close();
            EXPECT_EQ(pipe_->Open(), S_OK);
            EXPECT_TRUE(can_download(*pipe_).empty());
        });
        wait_for({"ask"});
        run([&] { assign(*pipe_, ranges); });
    }
};

TEST_F(http_pipes, fetch_a_file_and_count_it) {
    const scripted_http_server server([](const received_request& request) {
        return range_answer(file, request,
                            "Content-Disposition: attachment; filename=b.zip\r\nLast-Modified: today\r\n");
    });
    use_url("http://me:secret@127.0.0.1:" + std::to_string(server.port()) + "/a%41.bin");
    EXPECT_EQ(allowed_pipes(), 1);
    open_pipe();
    EXPECT_EQ(wait_for_end(), opening + "size=300000 first-data done");
    EXPECT_EQ(wait_for({"ask"}), "ask");

    expect_written({{0, file.size()}});
    EXPECT_THAT(asked(server), ElementsAre("0 bytes=0-"));
    EXPECT_EQ(allowed_pipes(), 5);
    run([&] {
        EXPECT_EQ(output_->source, server.url("/aA.bin"));
        EXPECT_EQ(counted_bytes_, file.size());
        EXPECT_EQ(info_.get(0).received_bytes, file.size());
        EXPECT_EQ(store_->sum_figures().bytes, file.size());
        EXPECT_EQ(store_->origin()->file_name, "b.zip");
        EXPECT_EQ(store_->origin()->url_file_name, "aA.bin");
        EXPECT_EQ(resource_->last_modified(), "today");
        ASSERT_EQ(resource_->speed_samples().size(), 1u);
        EXPECT_EQ(resource_->speed_samples()[0].bytes, file.size());
        EXPECT_THAT(can_download(*pipe_), ElementsAre(range(0, file.size())));
        EXPECT_EQ(position_of(*pipe_), IDataPipe::no_position);
    });
}

TEST_F(http_pipes, end_as_the_answer_demands) {
    using enum scripted_answer::ending;
    const scripted_answer whole = part_answer(file, 0, file.size());
    const std::string chunks = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
    const std::string part = "Content-Range: bytes 0-299999/300000\r\n";
    // A name, the answer, the story after the request, and how many bytes are written.
    const std::tuple<const char*, scripted_answer, std::string, std::size_t> cases[] = {
        {"no ranges", status_answer(200, "", file), "size=300000 first-data done", file.size()},
        {"chunks", chunked_answer(file, 999), "size=0 first-data end-of-stream", file.size()},
        {"no length", lengthless_answer(file), "size=0 first-data end-of-stream", file.size()},
        {"interim answers",
         {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Hints\r\nLink: x\r\n\r\n" + whole.bytes},
         "size=300000 first-data done",
         file.size()},
        {"a long head", part_answer(file, 0, file.size(), "X: " + std::string(60'000, 'x') + "\r\n"),
         "size=300000 first-data done", file.size()},
        {"more than the range", status_answer(206, part, file + "more"), "size=300000 first-data done",
         file.size()},
        {"more than the length", {whole.bytes + "more"}, "size=300000 first-data done", file.size()},
        {"a stored archive", part_answer(file, 0, file.size(), "Content-Encoding: gzip\r\n"),
         "size=300000 first-data done", file.size()},
        {"an encoding that is none", status_answer(200, "Content-Encoding: binary\r\n", file),
         "size=300000 first-data done", file.size()},
        {"empty", status_answer(200), "size=0 empty end-of-stream", 0},
        {"empty in chunks", chunked_answer("", 1), "size=0 empty end-of-stream", 0},
        {"empty without a length", lengthless_answer(""), "size=0 empty end-of-stream", 0},
        {"empty with ranges", status_answer(416, "Content-Range: bytes */0\r\n", "page"),
         "size=0 empty end-of-stream", 0},

        {"no answer", {"", close}, "failed", 0},
        {"half a head", {"HTTP/1.1 206 Partial\r\nContent-", close}, "failed", 0},
        {"no HTTP", {"220 Ready\r\n\r\n"}, "failed", 0},
        {"an endless head", {"HTTP/1.1 200 OK\r\nX: " + std::string(200'000, 'x')}, "failed", 0},
        {"a head alone", whole.with_body_of(0, close), "size=300000 failed", 0},
        {"a cut body", whole.with_body_of(1000, close), "size=300000 first-data failed", 1000},
        {"less than the range", status_answer(206, part, file.substr(0, 1000)),
         "size=300000 first-data failed", 1000},
        {"no last chunk",
         {chunks + "3e8\r\n" + file.substr(0, 1000) + "\r\n", close},
         "size=0 first-data failed",
         1000},
        {"a broken chunk",
         {chunks + "3e8\r\n" + file.substr(0, 1000) + "\r\nzz\r\n"},
         "size=0 first-data failed",
         1000},
        {"an endless chunk line", {chunks + "1;" + std::string(600'000, 'x')}, "size=0 failed", 0},
        {"beyond the file", status_answer(416, "Content-Range: bytes */7\r\n"), "size=7 failed", 0},
        {"busy", status_answer(503, "", "page"), "failed", 0},

        {"not found", status_answer(404, "", "page"), "given-up", 0},
        {"packed on the way", status_answer(200, "Content-Encoding: x, GZIP\r\n", "packed"), "given-up", 0},
        {"packed in chunks",
         {"HTTP/1.1 206 Partial\r\nTransfer-Encoding: gzip\r\nTransfer-Encoding: chunked\r\n" + part +
          "\r\n1\r\nx\r\n0\r\n\r\n"},
         "given-up",
         0},
        {"a part as the whole", status_answer(200, "Content-Range: bytes 0-3/300000\r\n", "part"), "given-up",
         0},
        {"another range", part_answer(file, 1, file.size()), "given-up", 0},
    };
    for (const std::string& certificate : {std::string(), authority_.issue()})
        for (const auto& [name, answer, story, written] : cases) {
            SCOPED_TRACE(name + (' ' + certificate));
            const scripted_http_server server(always(answer), certificate);
            EXPECT_EQ(fetch(server.url()), opening + story);
            expect_written(written != 0 ? range_list{{0, written}} : range_list{});
            EXPECT_EQ(allowed_pipes() == 0, story == "given-up");
            if (story.ends_with("end-of-stream"))
                run([&] { EXPECT_FALSE(pipe_->ranges().ranges().empty()); });
        }
}

TEST_F(http_pipes, take_no_cut_for_the_end_of_a_body_without_a_length) {
    const scripted_http_server tls(always(lengthless_answer(file, scripted_answer::cut)), authority_.issue());
    EXPECT_EQ(fetch(tls.url()), opening + "size=0 first-data failed");
    const scripted_http_server plain(always(lengthless_answer(file, scripted_answer::reset)));
    EXPECT_THAT(fetch(plain.url()), EndsWith("failed"));
}

// The clock comes first, so that its rate never changes while the frame runs.
class http_pipes_in_fast_time : fast_clock, public http_pipes {
protected:
    http_pipes_in_fast_time() : fast_clock(500) {}
};

TEST_F(http_pipes_in_fast_time, fail_when_the_server_falls_silent) {
    for (const std::string& certificate : {std::string(), authority_.issue()})
        for (const scripted_answer& answer :
             {scripted_answer(), lengthless_answer("some", scripted_answer::keep)}) {
            const scripted_http_server server(always(answer), certificate);
            EXPECT_THAT(fetch(server.url()), EndsWith("failed"));
        }
}

// Grants a little at a time, and counts what was read.
class narrow_limit final : public platform::com_object<ISpeedLimit> {
public:
    static constexpr std::uint32_t grant = 1000;

    HRESULT Request(std::uint32_t wanted, std::uint32_t* granted, std::uint32_t*) override {
        return *granted = std::min(wanted, grant), S_OK;
    }
    HRESULT AddBytes(std::uint32_t bytes) override { return total += bytes, ++reads, S_OK; }
    HRESULT SetLimit(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT GetLimit(std::uint32_t* limit) override { return *limit = 1'000'000, S_OK; }
    HRESULT GetSpeed(std::uint32_t* out) override { return *out = speed, S_OK; }
    HRESULT SetParent(ISpeedLimit*) override { return E_NOTIMPL; }
    HRESULT GetParent(ISpeedLimit**) override { return E_NOTIMPL; }

    std::uint32_t speed = 0; // that it reports
    std::size_t total = 0;
    std::size_t reads = 0;
};

TEST_F(http_pipes, draw_every_plain_byte_on_the_speed_limit) {
    const scripted_answer answer = part_answer(file, 0, file.size());
    const scripted_http_server server(always(answer), authority_.issue());
    const auto limit = platform::make_object<narrow_limit>();
    limit_ = limit;
    fetch(server.url());
    expect_written({{0, file.size()}});
    EXPECT_EQ(limit->total, answer.bytes.size());
    EXPECT_GE(limit->reads, file.size() / narrow_limit::grant);
}

TEST_F(http_pipes, may_be_silent_while_others_use_up_a_limit_that_they_share) {
    const scripted_http_server server(with_ranges);
    const auto shared = platform::make_object<narrow_limit>();
    limit_->SetParent(shared.get());
    fetch(server.url());
    run([&] {
        shared->speed = 100'000;
        EXPECT_EQ(pipe_->MustStayOpen(), 0);
        shared->speed = 900'000;
        EXPECT_EQ(pipe_->MustStayOpen(), 1);
    });
}

TEST_F(http_pipes, tell_a_dead_server_from_a_refused_certificate) {
    const framework::reserved_port dead;
    EXPECT_EQ(fetch("https://127.0.0.1:" + std::to_string(dead.port())), "connecting failed");
    const scripted_http_server impostor(with_ranges, authority_.issue({.names = "DNS:example.com"}));
    EXPECT_EQ(fetch(impostor.url()), "connecting given-up");
    EXPECT_TRUE(impostor.requests().empty());
}

TEST_F(http_pipes, send_nothing_for_a_request_that_cannot_be_made) {
    const scripted_http_server server(with_ranges);
    EXPECT_EQ(fetch("http://127.0.0.1:" + std::to_string(server.port() + 65536) + "/"), "given-up");
    EXPECT_EQ(fetch("mms://127.0.0.1:" + std::to_string(server.port()) + "/"), "given-up");
    use_url(server.url());
    run([&] { resource_->options.cookie = "a=1\r\nX: y"; });
    open_pipe();
    EXPECT_EQ(wait_for_end(), "given-up");
    EXPECT_EQ(server.connection_count(), 0u);
}

// The sync engine hands on whatever proxy the system names, and itself goes past one of this kind.
TEST_F(http_pipes, take_an_ftp_proxy_for_none) {
    const scripted_http_server server(with_ranges);
    const framework::reserved_port dead;
    settings_.set(plugin_support::protocol_http,
                  {plugin_support::FTP_PROXY, "127.0.0.1", dead.port(), "me", "secret"});
    ASSERT_THAT(fetch(server.url()), EndsWith("done"));
    EXPECT_EQ(server.requests().at(0).field("Proxy-Authorization"), "");
}

TEST_F(http_pipes, ask_for_each_range_on_one_connection) {
    const scripted_http_server server(with_ranges);
    EXPECT_EQ(fetch(server.url(), {{10, 10}, {1000, 5000}, {299'000, 5000}}),
              opening + "size=300000 first-data size=300000 size=300000 done");
    expect_written({{10, 10}, {1000, 5000}, {299'000, 1000}});
    EXPECT_THAT(asked(server), ElementsAre("0 bytes=10-19", "0 bytes=1000-5999", "0 bytes=299000-"));
}

TEST_F(http_pipes, ask_again_when_the_server_sends_a_part_and_closes_unannounced) {
    const scripted_http_server server([](const received_request& request) {
        const std::size_t first = request.number * 150'000;
        return scripted_answer{part_answer(file, first, first + 150'000).bytes, scripted_answer::close};
    });
    EXPECT_EQ(fetch(server.url()),
              opening + "size=300000 first-data connecting connected request size=300000 first-data done");
    expect_written({{0, file.size()}});
    EXPECT_THAT(asked(server), ElementsAre("0 bytes=0-", "1 bytes=150000-"));
}

TEST_F(http_pipes, ask_for_the_whole_file_if_a_part_names_no_size) {
    const scripted_answer part = status_answer(206, "Content-Range: bytes 0-299999/*\r\n", file);
    const scripted_http_server server([&](const received_request& request) {
        return request.field("Range").empty() ? status_answer(200, "", file) : part;
    });
    EXPECT_EQ(fetch(server.url()), opening + "connecting connected request size=300000 first-data done");
    expect_written({{0, file.size()}});
    EXPECT_THAT(asked(server), ElementsAre("0 bytes=0-", "1 "));

    const scripted_http_server stubborn(always(part));
    EXPECT_THAT(fetch(stubborn.url()), EndsWith("given-up"));
}

TEST_F(http_pipes, take_no_bytes_after_a_body_for_the_next_answer) {
    const scripted_http_server server([](const received_request& request) {
        return scripted_answer{with_ranges(request).bytes +
                               part_answer(std::string(file.size(), 'x'), 20, 30).bytes};
    });
    EXPECT_THAT(fetch(server.url(), {{0, 10}, {20, 10}}), EndsWith("done"));
    expect_written({{0, 10}, {20, 10}});
    EXPECT_THAT(asked(server), ElementsAre("0 bytes=0-9", "1 bytes=20-29"));
}

TEST_F(http_pipes, replace_a_connection_that_was_closed_while_they_rested_in_a_body) {
    const scripted_http_server server([](const received_request& request) {
        return request.number == 0 ? part_answer(file, 0, file.size()).with_body_of(100)
                                   : with_ranges(request);
    });
    fetch(server.url(), {{0, 100}});
    run([&] {
        assign(*pipe_, {{100, range::open}});
        EXPECT_THAT(pipe_->ranges().ranges(), ElementsAre(range::between(100, file.size())));
    });
    EXPECT_EQ(wait_for_end(), "ask connecting connected request size=300000 first-data done");
    expect_written({{0, file.size()}});
}

TEST_F(http_pipes, enter_a_tunnel_only_after_a_plain_success) {
    const std::pair<scripted_answer, const char*> cases[] = {
        {status_answer(403, "", "page"), "connecting given-up"},
        {status_answer(302, "Location: http://127.0.0.1/\r\n"), "connecting given-up"},
        {status_answer(503, "", "page"), "connecting failed"},
        {{"HTTP/1.1 200 OK\r\n\r\n" + part_answer(file, 0, 10).bytes}, "connecting failed"},
        {{"HTTP/1.1 200", scripted_answer::close}, "connecting failed"},
        {{"220 Ready\r\n\r\n"}, "connecting failed"},
    };
    for (const auto& [answer, story] : cases) {
        const scripted_http_server proxy(always(answer));
        settings_.set(plugin_support::protocol_https,
                      {plugin_support::HTTP_PROXY, "127.0.0.1", proxy.port()});
        EXPECT_EQ(fetch("https://me:secret@127.0.0.1/file.bin"), story) << answer.bytes;
        EXPECT_EQ(proxy.requests().at(0).field("Authorization"), "");
    }
}

TEST_F(http_pipes, keep_the_whole_file_of_a_200_until_the_engine_has_answered) {
    const scripted_http_server server(always(status_answer(200, "", file)));
    accepts_sizes_ = false;
    use_url(server.url());
    open_pipe({{1000, 10}});
    wait_for({"size=300000"});
    run([&] {
        assign(*pipe_, {});
        EXPECT_THAT(pipe_->ranges().ranges(), ElementsAre(range()));
    });
}

TEST_F(http_pipes, read_on_where_they_stand_and_connect_anew_elsewhere) {
    const scripted_http_server server(always(part_answer(file, 0, file.size())));
    fetch(server.url(), {{0, 100}});
    run([&] {
        EXPECT_EQ(position_of(*pipe_), 100u);
        assign(*pipe_, {{100, 200'000}});
    });
    EXPECT_EQ(wait_for_end(), "ask done");
    expect_written({{0, 200'100}});

    run([&] { assign(*pipe_, {{0, 10}}); });
    EXPECT_EQ(wait_for_end(), "ask connecting connected request size=300000 first-data done");
    EXPECT_THAT(asked(server), ElementsAre("0 bytes=0-99", "1 bytes=0-9"));
}

TEST_F(http_pipes, pass_on_nothing_until_engine_and_output_allow_it) {
    const scripted_http_server server(with_ranges);
    accepts_sizes_ = false;
    use_url(server.url());
    open_pipe();
    wait_for({"size=300000"});
    run([&] { assign(*pipe_, {{0, 1000}}); }); // no answer
    run([&] {
        EXPECT_EQ(pipe_->MustStayOpen(), 0);
        pipe_->pause();
        pipe_->start_reading();
    });
    run([&] {
        EXPECT_EQ(pipe_->MustStayOpen(), 1);
        output_->is_blocked = true;
        pipe_->resume();
    });
    wait_until([&] { return output_->waiter != nullptr; });
    expect_written({});
    run([&] {
        EXPECT_EQ(pipe_->MustStayOpen(), 1);
        output_->is_blocked = false;
        std::exchange(output_->waiter, nullptr)->OnWritable();
    });
    EXPECT_EQ(wait_for_end(), "first-data done");
    expect_written({{0, 1000}});
}

TEST_F(http_pipes, stop_waiting_for_the_output_when_closed) {
    const scripted_http_server server(with_ranges);
    output_->is_blocked = true;
    use_url(server.url());
    open_pipe();
    wait_until([&] { return output_->waiter != nullptr; });
    run([&] {
        pipe_->Close();
        EXPECT_EQ(output_->waiter, nullptr);
        EXPECT_TRUE(pipe_->ranges().ranges().empty());
    });
}

// Otherwise a server that always cuts at one place would clear its failures with every try.
TEST_F(http_pipes, count_only_new_bytes_as_progress_from_a_server_without_ranges) {
    const scripted_http_server server([](const received_request& request) {
        const scripted_answer whole = status_answer(200, "", file);
        return request.number < 2 ? whole.with_body_of(1000) : whole;
    });
    EXPECT_EQ(fetch(server.url(), {{5000, 10}}), opening + "size=300000 first-data failed");
    EXPECT_EQ(allowed_pipes(), 1);
    run([&] { EXPECT_EQ(pipe_->SupportsRanges(), S_FALSE); });
    retry({{1000, range::open}});
    EXPECT_EQ(wait_for_end(), "request size=300000 failed");
    retry({{1000, range::open}});
    EXPECT_EQ(wait_for_end(), "request size=300000 first-data done");
    expect_written({{0, file.size()}});
}

TEST_F(http_pipes, follow_redirects_and_keep_secrets_at_home) {
    const scripted_http_server other(with_ranges);
    const scripted_http_server home([&](const received_request& request) {
        return status_answer(302, "Location: " + (request.number == 0 ? "../b" : other.url("/c")) + "\r\n");
    });
    use_url("http://me:secret@127.0.0.1:" + std::to_string(home.port()) + "/x/a");
    run([&] { resource_->options.cookie = "k=v"; });
    for (const char* end : {"redirect", "redirect", "done"}) {
        open_pipe();
        EXPECT_THAT(wait_for_end(), EndsWith(end));
    }
    EXPECT_EQ(home.requests().at(1).target(), "/b");
    EXPECT_EQ(home.requests().at(1).field("Cookie"), "k=v");
    EXPECT_EQ(other.requests().at(0).field("Cookie") + other.requests().at(0).field("Authorization"), "");
    run([&] { EXPECT_EQ(output_->source, home.url("/x/a")); });
}

TEST_F(http_pipes, give_up_after_five_redirects_however_many_pipes_meet_them) {
    const scripted_http_server server(always(status_answer(301, "Location: /file.bin\r\n")));
    use_url(server.url());
    run([&] { // both are told of the first redirect
        open_pipe();
        open_pipe();
    });
    wait_for_end();
    wait_for_end();
    for (const char* end : {"redirect", "redirect", "redirect", "redirect", "given-up"}) {
        open_pipe();
        EXPECT_THAT(wait_for_end(), EndsWith(end));
    }
}

TEST_F(http_pipes, fail_alone_while_another_receives_and_together_otherwise) {
    for (const scripted_answer& refusal : {status_answer(403), status_answer(200, "", file)}) {
        const scripted_http_server server([&](const received_request& request) {
            return request.number == 0 ? with_ranges(request).with_body_of(10, scripted_answer::keep)
                                       : refusal;
        });
        use_url(server.url());
        const com_ptr<server_pipe> first = open_pipe();
        wait_for({"first-data"});
        open_pipe({});
        wait_for({"ask"});
        open_pipe({{1000, 10}});
        EXPECT_EQ(wait_for({"given-up"}), opening + "given-up");
        EXPECT_EQ(allowed_pipes(), 2);

        run([&] { first->refuse_size(); });
        wait_for({"given-up"});
        wait_for({"given-up"});
        EXPECT_EQ(allowed_pipes(), 0);
        run([&] {
            EXPECT_EQ(pipes_->size(), 0u);
            EXPECT_TRUE(store_->all_failed());
            EXPECT_EQ(info_.get(0).state, p2sp_resource::FAILED);
            EXPECT_EQ(info_.get(0).connection_peak, 3u);
            EXPECT_EQ(first->Open(), E_UNEXPECTED);
        });
    }
}

TEST_F(http_pipes, ask_several_times_for_a_range_before_they_take_the_whole_file_again) {
    const std::tuple<std::size_t, range_list> cases[] = {{4, {{0, 10}, {1000, 10}}}, {5, {{0, file.size()}}}};
    for (const auto& [whole_answers, written] : cases) {
        const scripted_http_server server([&](const received_request& request) {
            return request.number == 0 || request.number > whole_answers ? with_ranges(request)
                                                                         : status_answer(200, "", file);
        });
        EXPECT_THAT(fetch(server.url(), {{0, 10}, {1000, 10}}), EndsWith("done"));
        expect_written(written);
        EXPECT_EQ(server.requests().size(), 6u);
    }
}

TEST_F(http_pipes, forget_a_refused_size_while_another_receives) {
    const scripted_http_server server([](const received_request& request) {
        return request.number == 0 ? with_ranges(request) : part_answer("a page", 0, 6);
    });
    fetch(server.url(), {{0, 10}});
    const com_ptr<server_pipe> first = pipe_;
    accepts_sizes_ = false;
    open_pipe();
    wait_for({"size=6"});
    run([&] {
        pipe_->refuse_size();
        EXPECT_THAT(can_download(*first), ElementsAre(range(0, file.size())));
        EXPECT_EQ(first->SupportsRanges(), S_OK);
    });
}

} // namespace
} // namespace ferrant
