/*
 * Runs the size judge through a table of sizes and circumstances. Each row gets its own channel,
 * parameters, information and judge, so no row depends on an earlier one. Three things are
 * compared: the verdict, the message sent to the channel, and whether the judge then waits for the
 * hub.
 */
#include "download/tasks/data_file/size_judge.h"

#include "download/tasks/content_ids/hub_bcid_record.h"
#include "download/tasks/data_file/recording_channel.h"

#include <gmock/gmock.h>

namespace ferrant {
namespace {

// The values are single bits, so a row can join several with | and 0 stands for none.
enum condition : unsigned {
    page = 1,
    files = 2,
    hub_done = 4,
    origin_only = 8,
    by_cid = 16,
    progress = 32,
    confirmed = 64,
};

TEST(size_judge, decides_by_the_size_and_the_state_of_the_task) {
    using enum size_verdict;
    // A line of 0 means that no message may be sent. The rows come in pairs around a limit: 10'239
    // bytes wait and 10'240 are accepted, but for a page 262'143 still wait and 262'144 are
    // accepted.
    const struct {
        std::uint64_t current, announced;
        unsigned conditions;
        size_verdict verdict;
        std::int32_t line = 0;
        bool waiting = false;
    } cases[] = {
        {0, 0, 0, wait, 58, true},
        {0, 10'239, 0, wait, 40, true},
        {0, 10'240, 0, accept},
        {0, 262'143, page, wait, 40, true},
        {0, 262'144, page, accept},
        {0, 5000, hub_done, accept, 0, true},
        {0, 5000, origin_only, accept, 0, true},
        {0, 900'000, by_cid, wait},
        {800'000, 900'000, by_cid | hub_done, refuse},
        {800'000, 5000, hub_done, refuse},
        {800'000, 900'000, progress, changed, 48},
        {5000, 5000, files, accept, 0, true},
        {0, 0, files, accept, 0, true},
        {0, 5000, files, refuse},
        {0, 900'000, files | progress, changed},
        {800'000, 900'000, files, changed, 48},
        {800'000, 900'000, files | progress, refuse},
        {800'000, 900'000, hub_done | confirmed, refuse},
        {800'000, 900'000, hub_done | confirmed | origin_only, changed, 48},
    };
    for (const auto& c : cases) {
        // Names the index of the row in a failure.
        SCOPED_TRACE(&c - cases);
        const auto channel = platform::make_object<recording_channel>();
        task_parameters parameters({}, {});
        task_information info;
        info.channel = connect_info(channel.get());
        info.file_info_ptr()->set_file_size(c.current);
        info.is_data_started = c.conditions & progress;
        if (c.conditions & origin_only) parameters.mode = resource_mode::origin_only;
        size_judge judge(info, parameters);
        if (c.conditions & hub_done) judge.set_hub_done();
        if (c.conditions & by_cid) judge.set_created_by_cid();

        const gcid_level level = c.conditions & confirmed ? gcid_confirmed : gcid_from_peers;
        EXPECT_EQ(judge.judge({c.announced, (c.conditions & page) != 0}, c.conditions & files, level),
                  c.verdict);
        // The parentheses give a count and a value, so this is one line or an empty list; braces
        // would make two elements.
        EXPECT_EQ(channel->messages, std::vector(c.line != 0 ? 1 : 0, c.line));
        EXPECT_EQ(judge.is_waiting_for_hub(), c.waiting);
    }
}

} // namespace
} // namespace ferrant
