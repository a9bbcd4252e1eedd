#include "download/tasks/reports/res_gather.h"

#include "download/hub/test_hub.h"
#include "download/pipes/pipe_rig.h"
#include "download/player/played_task.h"
#include "plugin_support/host_access/setting.h"

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr std::size_t file_size = 600'000; // three blocks

struct played_info final : p2sp_task_info {
    source_statistics get_source_statistics() const override { return {.server_count = 3}; }
    peer_counts get_peer_counts() const override { return {.count = 4, .flag = true}; }
    std::uint32_t get_query_flags() const override { return hub_query_answered; }
    std::string get_text() const override { return "a text"; }
    void offer_resources(const std::vector<com_ptr<IResource>>&) override {}
    void on_bytes_received(server_pipe&, std::uint64_t) override {}
    void mark_data_started() override {}
};

// A task that has received a file from real servers, at the moment of its end.
class reports : public pipe_test {
protected:
    reports() {
        use_url(server_.url("/get?sessionid=12&f=a").replace(7, 0, "me:secret@"), "http://page.example/");
        run([&] {
            task_.emplace("C:\\", "a.ZIP", [](const auto&) {});
            task_->info.file_info_ptr()->set_file_size(file_size);
            task_->info.cid = *known_.cid;
            task_->info.gcid = *known_.gcid;
            task_->info.hub_file_extension = "zip";
            for (std::uint32_t i = 0; i < known_.bcids.size(); ++i)
                record().verified_bcids.set(i, known_.bcids[i]);
            record().set_block_size(known_.block_size);
            gather_.emplace(
                res_gather::task_parts{*store_, task_->info, task_->parameters, task_->files(), played_});
        });
    }
    ~reports() override {
        run([&] {
            gather_.reset();
            task_.reset();
        });
    }

    cfgdata_info& record() { return task_->files().record(); }
    void note_delivery(const std::string& url, range r) { record().ranges.range_map(url).add_range(r); }
    // Fetches from another server, following a redirect, and returns its text.
    std::string fetch_from_mirror(const std::string& path) {
        run([&] {
            resource_ = mirror_at(server_.url(path));
            store_->add(resource_);
        });
        fetch_from_current();
        return resource_->text();
    }
    void fetch_from_current() {
        open_pipe();
        if (!wait_for_end().ends_with("redirect")) return;
        open_pipe();
        wait_for_end();
    }

    const std::string content_ = sample_bytes(file_size);
    const hub_info known_ = info_of_file(content_, gcid_from_one_server);
    const scripted_http_server server_{[this](const received_request& request) {
        if (request.target().starts_with("/get")) return status_answer(302, "Location: /page.html\r\n");
        if (request.target() == "/moved") return status_answer(302, "Location: /b.zip?sessionid=34\r\n");
        if (request.target() == "/gone") return status_answer(404);
        if (request.target() == "/other") return range_answer("another file", request);
        return range_answer(content_, request);
    }};
    test_hub hub_;
    played_info played_;
    std::optional<played_task> task_;
    std::optional<res_gather> gather_;
};

TEST(delivered_bytes, tell_how_far_the_ids_can_be_relied_on) {
    const std::string origin = "http://a/", mirror = "http://b/";
    using totals = std::vector<std::pair<std::string, std::uint64_t>>;
    const std::pair<totals, gcid_level> cases[] = {
        {{{origin, 5}, {mirror, 0}}, gcid_from_one_server},
        {{{mirror, 5}}, gcid_from_one_server},
        {{{origin, 5}, {mirror, 1}}, gcid_from_several_servers},
        {{{"peer://x", 1}, {origin, 5}}, gcid_from_peers},
        {{{"bt://x", 1}}, gcid_from_peers},
    };
    for (const auto& [delivered, level] : cases)
        EXPECT_EQ(sum_delivered(delivered, origin).get_gcid_level(), level);

    const delivered_bytes sum = sum_delivered({{origin, 1},
                                               {mirror, 2},
                                               {"peer://scdn-relay", 4},
                                               {"peer://dcdn", 8},
                                               {"peer://relay", 16},
                                               {"peer://x", 32},
                                               {"bt://scdn", 64},
                                               {"emule://x", 128}},
                                              origin);
    EXPECT_THAT((std::array{sum.origin, sum.other_servers, sum.peers, sum.scdn, sum.dcdn, sum.relay, sum.bt,
                            sum.emule}),
                ElementsAre(1, 2, 60, 4, 8, 16, 64, 128));
}

TEST_F(reports, name_a_file_that_the_hub_does_not_know) {
    fetch_from_current();
    const std::string origin = server_.url("/get?sessionid=&f=a");
    run([&] {
        note_delivery(store_->origin_resource()->text(), {0, file_size});
        record().statistic.add_named(store_->origin_resource()->text(), file_size);
        record().data_file_byte = 7;
        task_->info.hub_file_extension.clear();
        task_->info.error.failed_checks = 1;
        task_->parameters.report_text.set("report");
        gather_->report_end(true);
    });

    ASSERT_THAT(hub_.insertions, SizeIs(1));
    const cmd_insert_server& named = hub_.insertions.front();
    EXPECT_EQ(named.url, origin);
    EXPECT_EQ(named.redirected_url, ""); // a page
    EXPECT_EQ(named.referrer, "http://page.example/");
    EXPECT_EQ(named.file_size, file_size);
    EXPECT_EQ(named.cid, known_.cid);
    EXPECT_EQ(named.gcid, known_.gcid);
    EXPECT_EQ(named.gcid_level, gcid_from_one_server);
    EXPECT_EQ(named.bcids, known_.bcids);
    EXPECT_EQ(named.block_size, known_.block_size);
    EXPECT_EQ(named.extension, "zip");
    EXPECT_EQ(named.server_ip, 0x0100007Fu);
    EXPECT_FALSE(named.origin_gave_nothing);
    EXPECT_TRUE(named.needs_login);
    EXPECT_EQ(named.end_flags, run_report::had_wrong_blocks);
    EXPECT_EQ(named.flags, 1u + 2 + 8 + 16);
    EXPECT_EQ(named.data_file_byte, 7);
    ASSERT_THAT(hub_.hosts, SizeIs(1));
    EXPECT_THAT(hub_.hosts.front().hosts, ElementsAre("127.0.0.1"));

    ASSERT_THAT(hub_.completions, SizeIs(1));
    const cmd_report_dwstat& end = hub_.completions.front();
    EXPECT_EQ(end.url, origin);
    EXPECT_EQ(end.redirected_url, server_.url("/page.html"));
    EXPECT_EQ(end.report_text, "report");
    EXPECT_EQ(end.origin_bytes, file_size);
    EXPECT_EQ(end.file_name, "a.ZIP");
    EXPECT_EQ(end.resource_count, 1);
    EXPECT_EQ(end.delivering_count, 1);
    EXPECT_EQ(end.sources.server_count, 3);
    EXPECT_EQ(end.result, p2sp_task_info::hub_query_answered + 1u + 2);
    EXPECT_EQ(end.task_text, "a text");
    EXPECT_THAT(hub_.abnormalities, IsEmpty());
    EXPECT_THAT(hub_.changes, IsEmpty());
}

TEST_F(reports, vote_for_what_the_hub_knows_already) {
    hub_info votable = known_, weak = known_, other = known_;
    votable.flags = hub_info::allows_vote;
    weak.gcid_level = gcid_from_several_servers;
    other.gcid = content_id{1};
    const res_gather::query_facts by_url{.url = "http://127.0.0.1/asked"}, by_cid{.is_cid_query = true};
    struct {
        const char* name;
        hub_info info;
        res_gather::query_facts query;
        std::size_t votes;
        std::vector<std::uint32_t> insert_flags;
        std::size_t bcids;
    } const cases[] = {
        {"votable", votable, by_url, 1, {}, 0},
        {"no vote wanted", known_, by_url, 0, {}, 0},
        {"by content id", votable, by_cid, 0, {cmd_insert_server::no_hub_cid}, 0},
        {"less reliable", weak, by_url, 0, {cmd_insert_server::level_is_higher}, 0},
        {"another file", other, by_url, 0, {cmd_insert_server::gcid_differs}, 3},
    };
    run([&] { note_delivery(store_->origin_resource()->text(), {0, file_size}); });
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        hub_.votes.clear();
        hub_.insertions.clear();
        run([&] {
            gather_->reset_hub_info();
            gather_->set_hub_info(c.info, c.query);
            gather_->set_hub_info(hub_info(), {}); // comes too late
            gather_->report_end(true);
        });
        EXPECT_THAT(hub_.votes, SizeIs(c.votes));
        ASSERT_THAT(hub_.insertions, SizeIs(c.insert_flags.size()));
        if (hub_.insertions.empty()) continue;
        EXPECT_EQ(hub_.insertions.front().flags, c.insert_flags.front());
        EXPECT_THAT(hub_.insertions.front().bcids, SizeIs(c.bcids));
    }
}

TEST_F(reports, name_no_server_of_a_small_file_or_one_without_a_size) {
    plugin_support::create_setting(make_settings({{"hub/insert_size", "1000"}}).get());
    run([&] {
        gather_->report_end(false);
        gather_.emplace(
            res_gather::task_parts{*store_, task_->info, task_->parameters, task_->files(), played_});
        gather_->report_end(true);
    });
    plugin_support::destroy_setting();
    EXPECT_THAT(hub_.insertions, IsEmpty());
    EXPECT_THAT(hub_.hosts, IsEmpty());
    EXPECT_THAT(hub_.completions, SizeIs(2));
}

TEST_F(reports, tell_the_hub_which_servers_have_another_file) {
    using change = cmd_report_change_ex;
    fetch_from_current();
    fetch_from_mirror("/same");
    fetch_from_mirror("/gone");
    fetch_from_mirror("/other");
    fetch_from_mirror("/moved");
    const std::string liar = fetch_from_mirror("/liar");
    hub_info differing = known_;
    differing.cid = content_id{1};
    run([&] {
        task_->parameters.uses_main_hub = false;
        note_delivery(liar, {0, 1});
        gather_->set_hub_info(differing, {});
        gather_->set_hub_file_record(differing);
        gather_->report_end(true);
    });
    ASSERT_THAT(hub_.changes, SizeIs(1));
    EXPECT_EQ(hub_.changes.front().hub_size, file_size);
    EXPECT_EQ(hub_.changes.front().hub_cid, differing.cid);
    std::vector<std::pair<std::string, std::uint32_t>> changes;
    for (const change::change& told : hub_.changes.front().changes)
        changes.emplace_back(told.current_url, told.kind);
    EXPECT_THAT(changes, ElementsAre(std::pair(server_.url("/page.html"), change::redirected),
                                     std::pair(server_.url("/gone"), change::not_valid),
                                     std::pair(server_.url("/other"), change::other_size),
                                     std::pair(server_.url("/b.zip?sessionid="), change::redirected),
                                     std::pair(server_.url("/liar"), change::gave_samples)));
    EXPECT_THAT(hub_.endpoints, testing::Each(hub_endpoint::issue));

    ASSERT_THAT(hub_.abnormalities, SizeIs(1));
    EXPECT_EQ(hub_.abnormalities.front().hub_cid, differing.cid);
    EXPECT_EQ(hub_.abnormalities.front().cid, known_.cid);
    EXPECT_EQ(hub_.abnormalities.front().full_url, server_.url("/get?sessionid=&f=a"));
}

TEST_F(reports, describe_a_failure) {
    run([&] {
        task_->info.file_info_ptr()->add_received(range_queue(range_list{{0, file_size / 2}}));
        gather_->report_failure(305);
        gather_->set_hub_info(known_, {});
        gather_->report_failure(305);
    });
    ASSERT_THAT(hub_.failures, SizeIs(2));
    EXPECT_EQ(hub_.failures[0].hub_cid, std::nullopt);
    const cmd_report_download_failure& failure = hub_.failures[1];
    EXPECT_EQ(failure.failure_code, 305);
    EXPECT_EQ(failure.hub_cid, known_.cid);
    EXPECT_EQ(failure.percent, 50);
    EXPECT_EQ(failure.peer_count, 4u);
    EXPECT_TRUE(failure.peer_flag);
    EXPECT_THAT(hub_.changes, IsEmpty()); // nobody was asked
}

TEST_F(reports, name_the_servers_of_a_wrong_block) {
    run([&] {
        gather_->set_hub_file_record(known_);
        gather_->report_correction(2, {store_->origin_resource()});
    });
    ASSERT_THAT(hub_.corrections, SizeIs(1));
    const cmd_report_correction& told = hub_.corrections.front();
    EXPECT_EQ(std::tie(told.block, told.hub_size, told.hub_gcid), std::tuple(2u, file_size, known_.gcid));
    ASSERT_THAT(told.servers, SizeIs(1));
    EXPECT_EQ(told.servers.front().url, server_.url("/get?sessionid=&f=a"));
}

} // namespace
} // namespace ferrant
