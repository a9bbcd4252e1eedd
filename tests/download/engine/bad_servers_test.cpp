// Whatever a server does, a run ends exactly once, and completes only with a whole file.
#include "download/engine/engine_fixture.h"
#include "peers/test_authority.h"
#include "plugin_support/host_access/setting.h"
#include "support/fast_clock.h"

namespace ferrant {
namespace {

using testing::ElementsAre;
using request = const received_request&;

// The three files differ in size and in content, so a mixture of two of them cannot pass as
// either. The table below keeps pointers to them.
const std::string file = sample_file(3'000'000);
const std::string shorter_file(2'500'000, 's');
const std::string longer_file(3'500'000, 'l');

// Failure codes of a task that uses only its origin.
constexpr std::int32_t nothing_came = 306, broke_off = 506, other_size = 706;

// Skips the six characters of "bytes=" and reads up to the dash: "bytes=200000-399999" gives
// 200'000. A request without a Range field makes substr throw, so scripts may call this only where
// the client names a range.
std::size_t first_asked(request r) {
    return std::stoull(r.field("Range").substr(std::string_view("bytes=").size()));
}

// Returns a script that cuts the first answer and gives all later ones in another way.
scripted_http_server::script after_a_cut(scripted_http_server::script later) {
    // Goes by the first byte asked for and not by the number of the request. Whoever asks again
    // from byte 0 is therefore cut again after 100'000 bytes.
    return [=](request r) {
        return first_asked(r) == 0 ? range_answer(file, r).with_body_of(100'000) : later(r);
    };
}

struct behaviour {
    const char* name;
    scripted_http_server::script answer;
    // Decides which half of the test applies: 0 expects a complete file, and any other value is
    // the exact result code expected.
    std::int32_t failure = 0;
    const std::string* whole = &file; // what a run without a failure leaves
    // An answer that brings new bytes must not use these up. With at most 200'000 bytes a body,
    // the 3'000'000 of the file take at least 15 answers, well over 8.
    std::int32_t retries = 8;
    bool uses_tls = false;
};

// These give the task a reason to open more connections.
const behaviour with_ranges[] = {
    {"silent_in_a_body",
     [](request r) { return range_answer(file, r).with_body_of(900'000, scripted_answer::keep); }},
    {"cuts_more_bodies_than_there_are_retries",
     [](request r) { return range_answer(file, r).with_body_of(200'000); }},
    {"cuts_later_bodies_before_their_first_byte",
     after_a_cut([](request r) { return range_answer(file, r).with_body_of(0); }), broke_off},
    {"sends_all_the_rest", [](request r) { return part_answer(file, first_asked(r), file.size()); }},
    {"sends_more_than_it_names",
     [](request r) {
         const std::size_t first = first_asked(r);
         // The minimum keeps the last part inside the file: from 2'800'000 it ends at 3'000'000.
         // The six bytes of "excess" follow the named range and must not reach the file.
         return scripted_answer{part_answer(file, first, std::min(first + 400'000, file.size())).bytes +
                                "excess"};
     }},
    {"sends_the_wrong_range_later", after_a_cut([](request) { return part_answer(file, 1, file.size()); }),
     broke_off},
    {"has_ranges_every_other_time",
     [](request r) { return r.number % 2 == 0 ? range_answer(file, r) : status_answer(200, {}, file); }},
    {"loses_its_ranges", after_a_cut([](request) { return status_answer(200, {}, file); })},
    {"shrinks_the_file", after_a_cut([](request r) { return range_answer(shorter_file, r); }), other_size},
    {"grows_the_file", after_a_cut([](request r) { return range_answer(longer_file, r); }), other_size},
};

// Several scripts tell requests apart by r.number, which starts at 0. Progress decides between
// success and failure. cuts_ever_later adds 250'000 bytes each time and is whole at the twelfth
// answer, although that is more than 8 retries. cuts_at_one_place repeats the same 250'000 bytes,
// so its retries run out.
const behaviour others[] = {
    {"silent_at_first", [](request r) { return r.number == 0 ? scripted_answer() : range_answer(file, r); }},
    {.name = "silent_for_ever",
     .answer = [](request) { return scripted_answer(); },
     .failure = nothing_came,
     .retries = 1},
    {"silent_in_a_body",
     [](request r) {
         const scripted_answer whole = status_answer(200, {}, file);
         // The second answer starts at byte 0 again, so the client meets the first 900'000 bytes
         // twice.
         return r.number == 0 ? whole.with_body_of(900'000, scripted_answer::keep) : whole;
     }},
    {"busy_at_first", [](request r) { return r.number < 3 ? status_answer(503) : range_answer(file, r); }},
    {"sends_the_wrong_range_at_once", [](request) { return part_answer(file, 1, file.size()); },
     nothing_came},

    {"cuts_ever_later",
     [](request r) { return status_answer(200, {}, file).with_body_of((r.number + 1) * 250'000); }},
    {"gains_ranges",
     [](request r) {
         // What came before the cut has no range to its name; later answers can go on from there.
         return r.number == 0 ? status_answer(200, {}, file).with_body_of(250'000) : range_answer(file, r);
     }},
    {"cuts_at_one_place", [](request) { return status_answer(200, {}, file).with_body_of(250'000); },
     broke_off},
    {"cuts_chunks_once",
     [](request r) {
         // A chunked body ends with an empty chunk. The cut comes before it, which is how a client
         // can tell that more was due.
         const scripted_answer whole = chunked_answer(file, 5000);
         return r.number == 0 ? whole.with_body_of(700'000) : whole;
     }},
    {.name = "cuts_a_body_without_a_length_once",
     .answer =
         [](request r) {
             // Such a body ends where its connection does. TLS has a closing alert of its own, so
             // a cut can be told from a proper end.
             return r.number == 0 ? lengthless_answer(file).with_body_of(700'000) : lengthless_answer(file);
         },
     .uses_tls = true},
    {.name = "cuts_every_body_without_a_length",
     .answer = [](request) { return lengthless_answer(file).with_body_of(700'000); },
     .failure = broke_off,
     .uses_tls = true},

    {.name = "names_a_size_only_for_another_file",
     .answer =
         [](request r) {
             // The first answer names no size, so there is none that the 3'500'000 of the second
             // could contradict. The run completes, and nothing of the first file may be left in
             // the result.
             return r.number == 0 ? chunked_answer(file, 5000).with_body_of(700'000)
                                  : range_answer(longer_file, r);
         },
     .whole = &longer_file},
    {.name = "shrinks_a_file_without_a_length",
     .answer =
         [](request r) {
             // By now the client can hold more than the 2'500'000 bytes of the shorter file. The
             // surplus has to go, or the file on disk would be too long.
             return r.number == 0 ? chunked_answer(file, 5000).with_body_of(2'800'000)
                                  : chunked_answer(shorter_file, 5000);
         },
     .whole = &shorter_file},
};

class a_server : public testing::TestWithParam<std::tuple<behaviour, std::int32_t>> {};

TEST_P(a_server, gets_one_end_and_leaves_no_hole) {
    const auto& [server_does, connections] = GetParam();
    const fast_clock clock(40);
    test_authority authority;
    const scripted_http_server server(server_does.answer, server_does.uses_tls ? authority.issue() : "");
    const scratch_folder folder;
    download_client client;
    // The certificates of the TLS servers come from this authority, so its file has to be named
    // before the task connects.
    plugin_support::module_setting.set_string("ssl", "ca_file", authority.ca_file());

    const com_ptr<IP2spTask6> task = client.open({server.url(), folder.path("")});
    task->SetModeValue(connections, 0);
    task->SetConnectionLimits(0, 1, server_does.retries);
    const std::int32_t end = client.run(task);

    if (server_does.failure == 0) {
        ASSERT_EQ(end, EXIT_COMPLETED) << result_code_of(*task);
        expect_whole_file(*task, folder, *server_does.whole);
    } else {
        EXPECT_EQ(end, EXIT_FAILED);
        EXPECT_EQ(result_code_of(*task), server_does.failure);
        // Only the final name is checked; a failed run may leave other files in the folder.
        EXPECT_FALSE(std::filesystem::exists(folder.native() / "file"));
    }
    // The host ends before the ends are counted, so that a second end that comes late is still
    // noticed.
    client.end_host();
    EXPECT_THAT(client.ends(task.get()), ElementsAre(end));
}

// Gives names such as silent_for_ever_x5. The prefixes of the two suites below keep
// silent_in_a_body, which is in both tables, unique.
std::string name_of(const testing::TestParamInfo<a_server::ParamType>& run) {
    return std::get<0>(run.param).name + ("_x" + std::to_string(std::get<1>(run.param)));
}

// One connection takes the ranges in turn, while five can meet the same behaviour side by side.
INSTANTIATE_TEST_SUITE_P(ranges, a_server,
                         testing::Combine(testing::ValuesIn(with_ranges), testing::Values(1, 5)), name_of);
INSTANTIATE_TEST_SUITE_P(other, a_server, testing::Combine(testing::ValuesIn(others), testing::Values(5)),
                         name_of);

// A busy machine only makes waits longer, and may lose a try before its request is read.
TEST(retries, keep_to_the_count_and_the_wait_that_the_client_has_set) {
    constexpr std::int32_t count = 4, seconds = 20;
    const fast_clock clock(50);
    const scripted_http_server server([](request) { return status_answer(503); });
    const scratch_folder folder;
    download_client client;
    const com_ptr<IP2spTask6> task = client.open({server.url(), folder.path("")});
    task->SetConnectionLimits(0, seconds, count);

    const std::uint32_t start = platform::tick();
    EXPECT_EQ(client.run(task), EXIT_FAILED);
    const std::size_t tries = server.requests().size();
    // The first try is not a retry, so a count of 4 allows five tries. At least two are needed for
    // a wait between them to be measured.
    EXPECT_THAT(tries, testing::AllOf(testing::Ge(2u), testing::Le(count + 1u)));
    // Five tries have four waits between them, at least 80'000 ms. The unsigned difference stays
    // right even if the tick wraps around during the run.
    EXPECT_GE(platform::tick() - start, (tries - 1) * seconds * 1000);
}

} // namespace
} // namespace ferrant
