// What a sub-task does with its servers, and with what the hub and its client say of them.
#include "download/player/silent_dispatcher.h"
#include "download/tasks/content_ids/hub_bcid_record.h"
#include "download/tasks/content_ids/sample_file.h"
#include "download/tasks/engine/dispatcher_bridge.h"
#include "download/tasks/sub_task/sub_task_rig.h"
#include "interfaces/dispatcher/dispatcher_pipe_swap.h"
#include "interfaces/tasks/url_classifier.h"

#include <random>

namespace ferrant {
namespace {

using testing::Contains;
using testing::ElementsAre;

using sub_task = sub_task_test;

const std::string file = sample_file(400'000);

scripted_answer with_ranges(const received_request& request) {
    return range_answer(file, request);
}

sub_task_status status_of(IP2spSubTask& task) {
    sub_task_status status{};
    EXPECT_EQ(task.GetStatus(&status), S_OK);
    return status;
}

std::uint32_t resources_of(IDispatcherBridge& dispatcher) {
    std::uint32_t count = 0;
    EXPECT_EQ(dispatcher.GetResourceCount(&count), S_OK);
    return count;
}

TEST_F(sub_task, by_url_waits_until_its_client_knows_the_size) {
    const scripted_http_server origin(with_ranges), mirror(with_ranges);
    run([&] {
        play_caller(file.size());
        create_by_url(origin.url());
        EXPECT_EQ(add_server("http:/"), E_FAIL);
        EXPECT_EQ(add_server(mirror.url()), S_OK);
        EXPECT_EQ(sub_task_->Start(), S_OK);
    });
    const std::string size = "size=" + std::to_string(file.size());
    wait_until([&] { return sink_->story.back() == size; });
    run([&] {
        EXPECT_EQ(caller_->missing.total_length(), file.size());
        EXPECT_EQ(sub_task_->SetFileSize(file.size()), S_OK);
    });
    wait_until([&] { return caller_->missing.ranges().empty(); });
    run([&] {
        EXPECT_TRUE(caller_->bytes == file);
        EXPECT_EQ(sub_task_->SetFileSize(file.size() + 1), S_FALSE);
        EXPECT_EQ(status_of(*sub_task_).state, sub_task_status::data_flowing);
        EXPECT_EQ(status_of(*sub_task_).server_count, 2u);
        EXPECT_GE(status_of(*sub_task_).received_bytes, file.size());
        EXPECT_LT(status_of(*sub_task_).received_bytes, 2 * file.size()); // both may send the last piece

        com_ptr<IP2sSubTask> part;
        ASSERT_EQ(sub_task_->GetP2sSubTask(part.out()), S_OK);
        EXPECT_EQ(part->Start(), E_UNEXPECTED);
        EXPECT_EQ(part->IsExhausted(), E_ACCESSDENIED);
        EXPECT_EQ(sub_task_->Stop(), S_OK);
        EXPECT_EQ(part->Start(), E_UNEXPECTED); // it has no owner any more
        EXPECT_EQ(sub_task_->GetP2sSubTask(part.out()), E_FAIL);
        EXPECT_EQ(resources_of(*dispatcher_), 0u);
        EXPECT_THAT(sink_->story, ElementsAre("added", "result=0,0", size, "removed"));
    });
}

TEST_F(sub_task, by_content_id_takes_only_the_servers_of_its_file) {
    const scripted_http_server mirror(with_ranges);
    const hub_info known = info_of_file(file, gcid_confirmed);
    const content_id other{};
    // What the client has named, what the hub changes in its answer, and whether its server is used.
    const std::tuple<std::optional<content_id>, std::function<void(hub_info&)>, bool> cases[] = {
        {known.gcid, [](hub_info&) {}, true},
        {std::nullopt, [](hub_info&) {}, true},
        {std::nullopt, [](hub_info& answer) { answer.gcid.reset(); }, true},
        {known.gcid, [](hub_info& answer) { answer.gcid.reset(); }, false},
        {known.gcid, [&](hub_info& answer) { answer.gcid = other; }, false},
        {known.gcid, [&](hub_info& answer) { answer.cid = other; }, false},
        {known.gcid, [](hub_info& answer) { ++answer.file_size; }, false},
    };
    for (const auto& [gcid, change, is_used] : cases) {
        SCOPED_TRACE(&change - &std::get<1>(cases[0]));
        run([&] {
            hub_->by_cid = [&](const cmd_query_by_aux& query) {
                EXPECT_EQ(query.cid, known.cid);
                EXPECT_EQ(query.kind, query_kind::sub_task);
                hub_info answer = known;
                answer.kind = query.kind;
                answer.resources = {mirror_at(mirror.url())};
                change(answer);
                return hub_answer{answer};
            };
            hub_info named = known;
            named.gcid = gcid;
            play_caller(file.size());
            create_by_cid(named, {0, file.size()});
            sub_task_->Start();
        });
        wait_until([&] { return sub_task_->IsExhausted() == S_OK || caller_->missing.ranges().empty(); });
        run([&] {
            EXPECT_EQ(caller_->missing.ranges().empty(), is_used);
            EXPECT_EQ(status_of(*sub_task_).server_count, is_used ? 1u : 0u);
        });
    }
}

// The hub's servers wait with those of the client.
TEST_F(sub_task, by_url_learns_its_size_from_the_hub) {
    const scripted_http_server origin([](const received_request&) { return status_answer(200, "", "page"); }),
        mirror(with_ranges);
    run([&] {
        hub_->by_url = [&](const cmd_query& query) {
            EXPECT_EQ(query.url, origin.url());
            hub_info answer = info_of_file(file, gcid_confirmed);
            answer.resources = {mirror_at(mirror.url())};
            return hub_answer{answer};
        };
        play_caller(file.size());
        create_by_url(origin.url());
        sub_task_->Start();
        EXPECT_EQ(sub_task_->IsExhausted(), S_FALSE);
    });
    wait_until([&] { return sink_->story.size() == 3; });
    run([&] {
        EXPECT_THAT(sink_->story, ElementsAre("added", "result=1,400000+cid+gcid", "size=4"));
        EXPECT_EQ(sub_task_->SetFileSize(file.size()), S_OK);
    });
    wait_until([&] { return caller_->missing.ranges().empty(); });
    run([&] {
        EXPECT_TRUE(caller_->bytes == file);
        task_statistics bytes{};
        sub_task_->GetDownloadedBytes(&bytes);
        EXPECT_EQ(bytes.origin_bytes, 0u);
        EXPECT_EQ(bytes.server_bytes, file.size());
    });
}

TEST_F(sub_task, may_be_started_again_and_released_at_any_time) {
    const scripted_http_server mirror(with_ranges);
    run([&] {
        play_caller(file.size());
        create_by_cid({}, {0, file.size()});
        EXPECT_EQ(sub_task_->Stop(), S_OK);
        EXPECT_EQ(sub_task_->IsExhausted(), S_OK);
        EXPECT_EQ(sub_task_->RemoveResourceUrl(STRING_EX(mirror.url())), S_OK);
    });
    for (int n = 0; n < 3; ++n) {
        run([&] {
            caller_->missing = range(0, file.size());
            EXPECT_EQ(sub_task_->Start(), S_OK);
            EXPECT_EQ(sub_task_->Start(), S_OK);
            EXPECT_EQ(add_server(mirror.url()), S_OK);
        });
        wait_until([&] { return caller_->missing.ranges().empty(); });
        run([&] {
            EXPECT_EQ(sub_task_->Stop(), S_OK);
            EXPECT_EQ(status_of(*sub_task_).state, sub_task_status::at_rest);
            EXPECT_EQ(status_of(*sub_task_).received_bytes, file.size()); // of this run
            EXPECT_EQ(resources_of(*dispatcher_), 0u);
        });
    }
    run([&] {
        sub_task_->Start();
        sink_->on_event = [&](const std::string& event) {
            if (event == "added") sub_task_ = nullptr;
        };
        add_server(mirror.url());
        EXPECT_FALSE(sub_task_);
        EXPECT_EQ(sink_->story.back(), "removed");
    });
}

TEST_F(sub_task, outlives_its_task_and_the_plugin) {
    const scripted_http_server mirror(with_ranges);
    run([&] {
        play_caller(file.size());
        create_by_cid({}, {0, file.size()});
        sub_task_->Start();
        caller_->missing.clear(); // as a task's at its end
        EXPECT_EQ(add_server(mirror.url()), S_OK);
        std::uint32_t count = 1;
        dispatcher_->GetPipeCount(&count);
        EXPECT_EQ(count, 0u);

        service_->shut_down();
        EXPECT_EQ(sink_->story.back(), "removed");
        EXPECT_EQ(sub_task_->Start(), E_FAIL);
        EXPECT_EQ(add_server(mirror.url()), E_FAIL);
        EXPECT_EQ(sub_task_->Stop(), E_FAIL);
    });
}

class played_classifier final : public platform::com_object<IUrlClassifier> {
public:
    HRESULT Classify(tagSTRING url, std::int32_t* verdict) override {
        return *verdict = url.view().find("start=") != std::string_view::npos, S_OK;
    }
    HRESULT GetMediaOffsets(tagSTRING, tagSTRING, std::uint64_t size, std::uint64_t whole_size,
                            std::uint64_t* extra, std::uint64_t* start) override {
        *extra = 0;
        *start = whole_size - size;
        return S_OK;
    }

private:
    void* find_other_interface(const guid& id) override {
        return id == SID_RixController ? static_cast<IUnknown*>(this) : nullptr;
    }
};

// The server's file is the end of the range. Its place comes from the client, or from the classifier.
TEST_F(sub_task, in_flash_mode_takes_files_that_begin_in_the_middle) {
    const std::uint64_t start = 100'000;
    for (const bool has_ranges : {true, false}) {
        const scripted_http_server server([&](const received_request& request) {
            EXPECT_EQ(request.field("x-flash-version"), "9,0,124,0");
            return has_ranges ? range_answer(file.substr(start), request)
                              : status_answer(200, "", file.substr(start));
        });
        for (const bool is_known : {true, false}) {
            run([&] {
                host_->RegisterObject(SID_RixController, platform::make_object<played_classifier>().get());
                play_caller(file.size());
                create_by_cid({}, {0, file.size()}, sub_task_parameters::flash_mode);
                const std::string url = server.url(is_known ? "/a.flv" : "/a.flv?start=1");
                const server_source source{.url = STRING_EX(url)};
                sub_task_->AddServerResource2(&source, is_known ? start : 0, 0, 0);
                sub_task_->Start();
            });
            wait_until([&] { return caller_->missing.total_length() == start; });
            run([&] {
                EXPECT_EQ(caller_->bytes, std::string(start, '-') + file.substr(start));
                host_->UnregisterObject(SID_RixController);
            });
        }
    }
}

// Can put a new pipe in the place of another, as the built-in dispatcher cannot. Its pipe fetches everything.
class swapping_dispatcher final : public silent_dispatcher<IDispatcherPipeSwap> {
public:
    HRESULT AddResource(IResource* resource) override { return AddResources(1, &resource); }
    HRESULT AddResources(std::uint32_t, IResource* const* resources) override {
        if (pipe_) return S_OK;
        com_ptr<IDataPipe> made;
        EXPECT_EQ(resources[0]->CreatePipe(made.out()), S_OK);
        return open(made);
    }
    HRESULT SwapPipe(IDataPipe* old_pipe, IDataPipe* new_pipe) override {
        EXPECT_EQ(old_pipe, pipe_.get());
        ++swaps;
        return open(new_pipe);
    }

    int swaps = 0;

private:
    HRESULT open(const com_ptr<IDataPipe>& pipe) {
        const range everything;
        pipe_ = pipe;
        pipe_->SetRanges(1, &everything);
        return pipe_->Open();
    }

    com_ptr<IDataPipe> pipe_;
};

TEST_F(sub_task, in_flash_mode_has_a_redirected_pipe_swapped) {
    const scripted_http_server target(with_ranges), first([&](const received_request&) {
        return status_answer(302, "Location: " + target.url() + "\r\n");
    });
    com_ptr<swapping_dispatcher> dispatcher;
    run([&] {
        play_caller(file.size());
        dispatcher_ = dispatcher = platform::make_object<swapping_dispatcher>();
        create_by_cid({}, {0, file.size()}, sub_task_parameters::flash_mode);
        EXPECT_EQ(add_server(first.url()), S_OK);
        sub_task_->Start();
    });
    wait_until([&] { return caller_->missing.ranges().empty(); });
    run([&] {
        EXPECT_TRUE(caller_->bytes == file);
        EXPECT_EQ(dispatcher->swaps, 1);
        sub_task_ = nullptr;
        dispatcher = nullptr;
    });
}

TEST_F(sub_task, reports_to_the_hub) {
    const scripted_http_server target(with_ranges), origin([&](const received_request&) {
        return status_answer(302, "Location: " + target.url("/moved?sessionid=secret") + "\r\n");
    });
    const std::string user_url = "http://ann:secret@127.0.0.1:" + std::to_string(origin.port()) + "/a.zip";
    const hub_info known = info_of_file(file, 10);
    const auto insert = [&] {
        return sub_task_->InsertServer(view_of(known.cid), view_of(known.gcid), 7, {}, STRING_EX("zip"), 8);
    };
    const auto search = [&] {
        return sub_task_->SearchAuxiliary(3, STRING_EX("one"), STRING_EX("two"), {4, 5, 6}, true);
    };
    run([&] {
        hub_->by_url = [&](const cmd_query&) { return hub_answer{known}; };
        play_caller(file.size());
        create_by_url(user_url);
        EXPECT_EQ(insert(), E_UNEXPECTED);
        EXPECT_EQ(search(), E_UNEXPECTED);
        sub_task_->SetFileSize(file.size());
        sub_task_->Start();
    });
    wait_until([&] { return caller_->missing.ranges().empty(); });
    run([&] {
        EXPECT_EQ(search(), S_OK);
        EXPECT_EQ(search(), E_FAIL);
        EXPECT_EQ(insert(), S_OK);
        EXPECT_EQ(sub_task_->InsertServer({}, view_of(known.gcid), 0, {}, {}, 0), S_FALSE);
        EXPECT_EQ(sub_task_->ReportResourceChanges(file.size(), {}, {}, {}), S_OK);
    });
    run([&] {
        EXPECT_EQ(search(), S_OK); // the hub knew nothing
        ASSERT_EQ(hub_->other_queries.size(), 2u);
        EXPECT_EQ(hub_->other_queries[0].text2, "two");

        ASSERT_EQ(hub_->insertions.size(), 1u);
        const cmd_insert_server& told = hub_->insertions[0];
        EXPECT_EQ(told.url, origin.url("/a.zip"));
        EXPECT_EQ(told.redirected_url, target.url("/moved?sessionid="));
        EXPECT_EQ(told.file_size, file.size());
        EXPECT_EQ(told.gcid_level, 90); // one server has delivered everything
        EXPECT_EQ(told.flags, cmd_insert_server::no_hub_cid | cmd_insert_server::level_is_higher);
        EXPECT_FALSE(told.origin_gave_nothing);
        ASSERT_EQ(hub_->auxiliary_insertions.size(), 1u);
        EXPECT_EQ(hub_->auxiliary_insertions[0].text1, "one");
        EXPECT_EQ(hub_->auxiliary_insertions[0].gcid, known.gcid);

        ASSERT_EQ(hub_->changes.size(), 1u);
        EXPECT_EQ(hub_->changes[0].hub_cid, known.cid);
        ASSERT_EQ(hub_->changes[0].changes.size(), 1u);
        EXPECT_EQ(hub_->changes[0].changes[0].kind, server_resource::mark_redirected);
    });
}

// Also while its events and its servers call back.
TEST_F(sub_task, takes_calls_in_any_order) {
    const scripted_http_server sound(with_ranges), moving([&](const received_request&) {
        return status_answer(302, "Location: " + sound.url() + "\r\n");
    }),
        failing([](const received_request& request) {
            return request.number % 2 ? status_answer(404) : with_ranges(request).with_body_of(50'000);
        });
    const std::string urls[] = {sound.url(), moving.url(), failing.url()};
    const hub_info known = info_of_file(file, 10);
    std::minstd_rand random(static_cast<std::uint32_t>(testing::UnitTest::GetInstance()->random_seed()));
    const auto any = [&](std::size_t count) { return random() / 16 % count; };
    const std::function<void()> calls[] = {
        [&] { sub_task_->Start(); },
        [&] { sub_task_->Start(); },
        [&] { sub_task_->Stop(); },
        [&] { add_server(urls[any(3)]); },
        [&] { sub_task_->RemoveResourceUrl(STRING_EX(urls[any(3)])); },
        [&] { sub_task_->SetFileSize(file.size() + any(2)); },
        [&] { sub_task_->SetCid(view_of(any(2) ? known.cid : known.gcid)); },
        [&] { sub_task_->SearchAuxiliary(1, {}, {}, {}, false); },
        [&] { sub_task_->ReportResourceChanges(0, {}, {}, {}); },
        [&] { status_of(*sub_task_), sub_task_->IsExhausted(); },
        [&] { any(2) ? create_by_url(urls[any(3)]) : create_by_cid(known, {0, file.size()}); },
        [&] { caller_->missing = range(0, any(2) ? file.size() : 0); },
        [&] { dispatcher_bridge(*dispatcher_).remove_all_resources(); },
    };
    run([&] {
        hub_->by_url = [&](const cmd_query&) {
            hub_info answer = known;
            answer.resources = {mirror_at(urls[any(3)])};
            return any(2) ? hub_answer{answer} : hub_answer{hub_failure{.has_answer = true}};
        };
        play_caller(file.size());
        create_by_url(sound.url());
        sink_->on_event = [&](const std::string&) {
            if (any(3) == 0) calls[any(std::size(calls))]();
        };
    });
    for (int n = 0; n < 3000; ++n) run([&] { calls[any(std::size(calls))](); });
    run([&] {
        sink_->on_event = nullptr;
        sub_task_ = nullptr;
    });
}

} // namespace
} // namespace ferrant
