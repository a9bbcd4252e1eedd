// What the hub says of a file, and what a task makes of it.
#include "download/engine/engine_rig.h"
#include "download/tasks/data_file/recording_channel.h"
#include "download/tasks/engine/engine_states.h"
#include "plugin_support/host_access/setting.h"

namespace ferrant {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

class a_searching_task : public the_engine {
protected:
    // Has the hub know the file with these bytes, and a mirror that serves them.
    void name_mirror(const std::string& file, std::int32_t gcid_level) {
        mirror.files().write("copy", file);
        hub.by_url = [=, this](const cmd_query&) {
            hub_info info = info_of_file(file, gcid_level);
            info.resources = {mirror_at(mirror.url("copy"))};
            return hub_answer{std::move(info)};
        };
    }
    void run_to_end() {
        run([&] { engine->on_start(); });
        owner->ends.acquire();
    }
    // Returns the figures of the source that was added last, or of an earlier one.
    resource_entry source(std::uint32_t from_last = 0) const {
        return info.resources.get(info.resources.size() - 1 - from_last);
    }

    const nginx_server mirror{{.address = "127.0.0.2"}};
};

TEST_F(a_searching_task, asks_without_secrets_and_fetches_from_a_mirror_too) {
    name_mirror(content, gcid_from_one_server);
    const nginx_server slow({.directives = "limit_rate 100k;"});
    slow.files().write("sample", content);
    parameters.url.set(
        parsed("http://ann:secret@127.0.0.1:" + std::to_string(slow.port()) + "/sample?sessionid=secret"));
    run([&] { engine.emplace(*owner, info, parameters); });
    run_to_end();
    EXPECT_EQ(content_on_disk(folder.native() / "file"), content);
    EXPECT_GT(source().received_bytes, content.size() / 2);
    ASSERT_FALSE(hub.url_queries.empty());
    EXPECT_EQ(hub.url_queries.front().url.find("secret"), std::string::npos);
    EXPECT_THAT(owner->events,
                ElementsAre("started", "mirrors open", "hub answer", "mirrors closed", "ended 11"));
}

// An error page is small, so only the hub's word makes a small file believable.
TEST_F(a_searching_task, holds_a_small_file_back_until_the_hub_has_answered) {
    const std::string small = content.substr(0, 300);
    server.files().write("sample", small);
    hub.by_url = [&](const cmd_query&) { return hub_answer{hub_info(), 300}; };
    run([&] { engine->on_start(); });
    for (bool waits = false; !waits;) run([&] { waits = engine->get_file_manager().is_waiting_for_hub(); });
    run([&] { EXPECT_FALSE(info.file_info_ptr()->is_created()); });
    owner->ends.acquire();
    EXPECT_EQ(content_on_disk(folder.native() / "file"), small);
}

// The hub is asked about both URLs, one after the other.
TEST_F(a_searching_task, holds_a_small_file_back_that_it_was_redirected_to) {
    const std::string small = content.substr(0, 300);
    server.files().write("sample", small);
    const scripted_http_server moved([&](const received_request&) {
        return status_answer(302, "Location: " + server.url("sample") + "\r\n", "");
    });
    parameters.url.set(parsed(moved.url("/old")));
    run([&] { engine.emplace(*owner, info, parameters); });
    hub.by_url = [](const cmd_query&) { return hub_answer{hub_info(), 300}; };
    run_to_end();
    EXPECT_EQ(content_on_disk(folder.native() / "file"), small);
    EXPECT_EQ(hub.url_queries.size(), 2u);
}

TEST_F(a_searching_task, trusts_its_origin_more_than_a_hub_that_knows_another_file) {
    name_mirror(content.substr(0, 1'500'000), gcid_from_one_server);
    run([&] { info.file_info_ptr()->set_file_size(content.size()); });
    run_to_end();
    EXPECT_EQ(content_on_disk(folder.native() / "file"), content);
    EXPECT_THAT(owner->events, Not(Contains("mirrors open")));
}

TEST_F(a_searching_task, gives_its_origin_up_for_a_file_that_the_hub_vouches_for) {
    const std::string right = content.substr(0, 1'500'000);
    name_mirror(right, gcid_confirmed);
    run([&] { info.file_info_ptr()->set_file_size(content.size()); });
    run_to_end();
    EXPECT_EQ(content_on_disk(folder.native() / "file"), right);
    EXPECT_EQ(source(1).state, p2sp_resource::FAILED);
}

TEST_F(a_searching_task, discards_an_origin_that_its_client_has_found_wrong) {
    name_mirror(content, gcid_from_one_server);
    run([&] { engine->queue_correction_url(); });
    run_to_end();
    EXPECT_TRUE(content_on_disk(folder.native() / "file") == content);
    EXPECT_EQ(source(1).state, p2sp_resource::FAILED);
}

// No size is believed before the hub has answered, and the client's file counts, not the origin's.
TEST_F(a_searching_task, fetches_the_file_whose_content_id_its_client_knows) {
    const std::string wanted = content.substr(0, 1'500'000);
    name_mirror(wanted, gcid_from_one_server);
    const hub_info known = std::get<hub_info>(hub.by_url({}).content);
    hub.by_cid = [=](const cmd_query_by_aux&) { return hub_answer{known, 300}; };
    run([&] { engine->set_cid_search({*known.cid, known.file_size}); });
    run_to_end();
    EXPECT_TRUE(content_on_disk(folder.native() / "file") == wanted);
    ASSERT_EQ(hub.cid_queries.size(), 1u);
    EXPECT_EQ(hub.cid_queries.front().cid, *known.cid);
    EXPECT_TRUE(hub.url_queries.empty());
}

// Its client may decide so at any event, also while the hub's answer is being applied.
TEST_F(a_searching_task, gives_its_mirrors_up_when_a_pre_download_goes_on_with_its_origin) {
    name_mirror(content, gcid_from_one_server);
    parameters.is_prev_download = true;
    info.file_info_ptr()->set_folder("");
    owner->on_mirrors_open = [this] {
        parameters.mode = resource_mode::origin_only;
        engine->continue_prev_download({.mode_value = 1, .folder = folder.path("")});
    };
    run_to_end();
    EXPECT_TRUE(content_on_disk(folder.native() / "file") == content);
    EXPECT_EQ(info.origin_bytes, content.size());
}

TEST_F(a_searching_task, completes_from_its_origin_while_the_hub_is_silent) {
    hub.by_url = [](const cmd_query&) { return hub_answer{hub_failure()}; };
    run_to_end();
    EXPECT_EQ(content_on_disk(folder.native() / "file"), content);
    EXPECT_THAT(owner->events, Contains("hub failed"));
}

TEST_F(a_searching_task, tells_its_client_in_texts_if_the_settings_ask_for_them) {
    const auto channel = platform::make_object<recording_channel>();
    info.channel = task_event_channel(channel.get());
    name_mirror(content, gcid_from_one_server);
    plugin_support::show_peer_id = true;
    run_to_end();
    plugin_support::show_peer_id = false;
    const auto texts = std::ranges::count(channel->messages, 0);
    EXPECT_EQ(texts, 2); // the start of the search, and the answer
    EXPECT_THAT(channel->messages, Not(Contains(state::search_started.number)));
}

} // namespace
} // namespace ferrant
