#include "download/tasks/search/p2s_res_searcher.h"

#include "download/hub/test_hub.h"
#include "download/tasks/frame_test.h"
#include "support/fast_clock.h"

#include <chrono>
#include <thread>

namespace ferrant {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view url = "http://a.example/file";
constexpr std::string_view url_with_query = "http://a.example/get?id=1";
constexpr std::string_view mirror = "http://b.example/file";
constexpr content_id some_cid{1, 2, 3}, other_cid{4, 5, 6};

struct played_file final : searched_file {
    std::uint64_t size() const override { return length; }
    std::uint64_t missing_bytes() const override { return missing; }
    std::uint32_t download_speed() const override { return speed; }
    void fetch_samples_first() override { is_received = true; }
    bool has_received_samples() const override { return is_received; }
    void flush() override { is_stored = !is_disk_slow; }
    bool has_stored_samples() const override { return is_stored; }
    std::optional<content_id> compute_cid() const override { return ++reads, cid; }

    std::uint64_t length = 100 << 20, missing = length;
    std::uint32_t speed = 0;
    bool is_received = false, is_stored = false, is_disk_slow = false;
    std::optional<content_id> cid = other_cid;
    mutable int reads = 0;
};

struct shortened_waits {
    const fast_clock clock{1000};
};

class searcher_test : shortened_waits, public frame_test, public hub_query_owner {
protected:
    ~searcher_test() override {
        run([this] { searcher_.reset(); });
    }

    // `then` runs before any time passes.
    void start(search_terms terms, searched_file* file = nullptr,
               const std::function<void()>& then = nullptr) {
        run([&] {
            searcher_.emplace(std::move(terms), *this, file);
            searcher_->start();
            if (then) then();
        });
    }
    void wait_until(const std::function<bool()>& condition) {
        for (bool holds = false; run([&] { holds = condition(); }), !holds;) std::this_thread::sleep_for(1ms);
    }
    // Waits until this many questions were answered since the last wait, and none is open.
    void wait_for_answers(std::size_t count) {
        wait_until([&] { return answers_ == count && !searcher_->is_searching(); });
        answers_ = 0;
    }

    test_hub hub_;
    std::optional<p2s_res_searcher> searcher_;
    std::function<void()> on_answer_; // in place of reporting it to the searcher
    std::size_t answers_ = 0;

private:
    void on_hub_result(hub_info& result) override {
        ++answers_;
        if (on_answer_) return on_answer_();
        searcher_->on_query_result(result.knows_file());
    }
    void on_hub_failure(const hub_failure& failure) override {
        ++answers_;
        if (on_answer_) return on_answer_();
        searcher_->on_query_error(failure);
    }
};

TEST_F(searcher_test, asks_about_the_url_and_its_redirects_until_the_hub_knows_one) {
    hub_.by_url = [](const cmd_query& query) {
        return hub_answer{query.url == mirror ? info_of_file("bytes", 90) : hub_info()};
    };
    start({.url = "http://me:secret@a.example/file",
           .referrer = "http://c.example/?sessionid=12",
           .uses_main_hub = false,
           .connection_share = 7});
    wait_for_answers(1);
    run([&] { searcher_->add_redirect_url(mirror); });
    wait_for_answers(1);
    EXPECT_EQ(searcher_->query_url_text(), mirror);
    run([&] { searcher_->add_redirect_url("http://d.example/"); }); // nobody needs it any more

    ASSERT_EQ(hub_.url_queries.size(), 2u);
    const cmd_query &first = hub_.url_queries[0], &second = hub_.url_queries[1];
    EXPECT_EQ(first.url, url);
    EXPECT_EQ(first.origin_url, "");
    EXPECT_EQ(first.referrer, "http://c.example/?sessionid=");
    EXPECT_EQ(first.connection_share, 7u);
    EXPECT_EQ(first.query_count, 0u);
    EXPECT_EQ(second.origin_url, url);
    EXPECT_EQ(second.query_count, 1u);
    EXPECT_THAT(hub_.endpoints, testing::Each(hub_endpoint::issue));
}

TEST_F(searcher_test, asks_about_a_url_with_a_query_when_the_origin_has_not_redirected_it) {
    const std::function<void()> events[] = {
        [&] { searcher_->on_origin_ready(); }, [&] { searcher_->add_redirect_url(mirror); },
        [] {}, // it does not answer for a while
    };
    for (const auto& event : events) {
        const std::size_t asked = hub_.url_queries.size();
        start({.url = std::string(url_with_query)}, nullptr, [&] {
            EXPECT_TRUE(searcher_->is_searching());
            EXPECT_EQ(hub_.url_queries.size(), asked);
            event();
        });
        wait_for_answers(1);
    }
    ASSERT_EQ(hub_.url_queries.size(), 3u);
    EXPECT_EQ(hub_.url_queries[0].url, url_with_query);
    EXPECT_EQ(hub_.url_queries[1].url, mirror);
    EXPECT_EQ(hub_.url_queries[2].url, url_with_query);
}

TEST_F(searcher_test, turns_to_the_content_id_of_a_file_that_is_worth_it) {
    played_file file;
    start({.url = std::string(url)}, &file);
    wait_for_answers(1);
    run([&] { searcher_->on_origin_ready(); });
    wait_for_answers(1);
    ASSERT_EQ(hub_.cid_queries.size(), 1u);
    const cmd_query_by_aux& query = hub_.cid_queries.front();
    EXPECT_EQ(query.cid, other_cid);
    EXPECT_EQ(query.size, file.length);
    EXPECT_EQ(query.text, url);
    EXPECT_EQ(query.kind, query_kind::by_url);
    EXPECT_EQ(searcher_->query_url_text(), "");

    // A redirect is still worth a question, but not the same content id.
    run([&] { searcher_->add_redirect_url(mirror); });
    wait_for_answers(1);
    run([&] { searcher_->on_origin_answered(); });
    EXPECT_EQ(searcher_->query_url_text(), mirror);
    // Another file has another one.
    run([&] { searcher_->restart(); });
    wait_for_answers(1);
    EXPECT_EQ(hub_.cid_queries.size(), 2u);
}

TEST_F(searcher_test, leaves_small_and_nearly_finished_files_alone) {
    struct {
        std::uint64_t length, missing;
        std::uint32_t speed;
        bool is_worth_it;
    } const cases[] = {
        {0, 0, 0, false},
        {1 << 20, 1 << 20, 0, false},
        {(1 << 20) + 1, (1 << 20) + 1, 0, true},
        {100 << 20, 20 << 20, 1 << 20, false}, // 20 seconds are left
        {100 << 20, 21 << 20, 1 << 20, true},
        {5ull << 30, 5ull << 30, 1u << 30, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.missing);
        played_file file;
        file.length = c.length;
        file.missing = c.missing;
        file.speed = c.speed;
        start({.url = std::string(url)}, &file);
        wait_for_answers(1);
        run([&] {
            searcher_->on_origin_ready();
            EXPECT_EQ(file.is_received, c.is_worth_it);
            searcher_.reset();
        });
    }
}

// The samples may still be on their way to the disk when the origin redirects again.
TEST_F(searcher_test, asks_one_question_at_a_time) {
    played_file file;
    file.is_disk_slow = true;
    start({.url = std::string(url)}, &file);
    wait_for_answers(1);
    hub_.by_url = [](const auto&) { return hub_answer{hub_info(), 60'000}; };
    run([&] {
        searcher_->on_origin_ready();
        searcher_->add_redirect_url(mirror);
        file.is_stored = true;
    });
    wait_for_answers(2);
    EXPECT_EQ(hub_.url_queries.size(), 2u);
    EXPECT_EQ(hub_.cid_queries.size(), 1u);
}

TEST_F(searcher_test, tries_again_when_the_samples_could_not_be_read) {
    played_file file;
    file.cid = std::nullopt;
    start({.url = std::string(url)}, &file);
    wait_for_answers(1);
    run([&] { searcher_->on_origin_ready(); });
    wait_until([&] { return file.reads == 1; });
    run([&] {
        file.cid = other_cid;
        searcher_->on_origin_answered();
    });
    wait_for_answers(1);
    EXPECT_EQ(hub_.cid_queries.size(), 1u);
}

TEST_F(searcher_test, a_given_content_id_comes_first) {
    for (const query_kind kind : {query_kind::by_cid, query_kind::sub_task}) {
        start({.url = std::string(url), .kind = kind, .cid = some_cid, .size = 9, .extra_text = "gcid"});
        wait_for_answers(1);
        run([&] { searcher_->add_redirect_url(mirror); });
        wait_for_answers(kind == query_kind::by_cid ? 1 : 0);
    }
    ASSERT_EQ(hub_.cid_queries.size(), 2u);
    const cmd_query_by_aux &task = hub_.cid_queries[0], &sub_task = hub_.cid_queries[1];
    EXPECT_EQ(task.cid, some_cid);
    EXPECT_EQ(task.size, 9u);
    EXPECT_EQ(task.text, url);
    EXPECT_FALSE(task.is_for_sub_task);
    EXPECT_EQ(sub_task.text, "gcid");
    EXPECT_TRUE(sub_task.is_for_sub_task);
    ASSERT_EQ(hub_.url_queries.size(), 1u); // the task's
    EXPECT_EQ(hub_.url_queries[0].url, mirror);
}

TEST_F(searcher_test, repeats_failed_queries_with_growing_waits_and_gives_up) {
    std::vector<std::uint32_t> asked;
    hub_.by_url = [&](const auto&) {
        asked.push_back(platform::tick());
        hub_failure failure;
        if (asked.size() == 9) failure = {.kind = hub_failure::asked_to_wait, .wait_seconds = 300};
        return hub_answer{failure};
    };
    start({.url = std::string(url)});
    wait_until([&] { return searcher_->is_query_done(); });
    ASSERT_EQ(asked.size(), 10u);
    const std::uint32_t waits[] = {4, 8, 16, 32, 64, 128, 128, 128, 300};
    for (std::size_t i = 0; i < std::size(waits); ++i)
        EXPECT_GE(asked[i + 1] - asked[i], waits[i] * 1000) << "after failure " << i + 1;
}

TEST_F(searcher_test, may_be_deleted_by_an_answer_and_before_it) {
    on_answer_ = [this] { searcher_.reset(); };
    for (const hub_answer& answer : {hub_answer{hub_failure()}, hub_answer{hub_info()}}) {
        hub_.by_url = [answer](const auto&) { return answer; };
        start({.url = std::string(url)});
        wait_until([&] { return !searcher_; });
        start({.url = std::string(url)}, nullptr, on_answer_); // the answer is on its way already
    }
    EXPECT_EQ(answers_, 2u);
    EXPECT_EQ(hub_.url_queries.size(), 4u);
}

} // namespace
} // namespace ferrant
