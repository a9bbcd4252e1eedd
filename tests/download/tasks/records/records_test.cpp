#include "download/tasks/records/priority_ranges.h"
#include "download/tasks/records/task_information.h"
#include "download/tasks/records/task_parameters.h"
#include "plugin_support/host_access/setting.h"
#include "support/failure_of.h"
#include "support/fixed_settings.h"

#include <gmock/gmock.h>

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;

TEST(task_parameters, take_their_defaults_from_the_settings) {
    const task_parameters plain({}, {});
    EXPECT_EQ(plain.small_size_limit, 262'144);
    EXPECT_THAT(plain.resources.get_retries(resource_setting::peer_class), FieldsAre(9, 20, 4));

    plugin_support::create_setting(make_settings({{"file_size/reasonable_size", "3"},
                                                  {"dispatch/mode", "1"},
                                                  {"socket_buffer/time_step_count", "7"},
                                                  {"p2p/retry_times", "2"}})
                                       .get());
    const task_parameters configured({}, {});
    plugin_support::destroy_setting();
    EXPECT_EQ(configured.small_size_limit, 3072);
    EXPECT_EQ(configured.requested_dispatch_mode, dispatch_mode_play);
    EXPECT_THAT(configured.resources.get_retries(resource_setting::dispatcher_class), FieldsAre(36, 5, 7));
    EXPECT_THAT(configured.resources.get_retries(resource_setting::peer_class), FieldsAre(2, 20, 7));
}

TEST(resource_setting, refuses_an_index_outside_its_tables) {
    task_parameters parameters({}, {});
    resource_setting& resources = parameters.resources;
    resources.set(10, {.host = "proxy"});
    EXPECT_EQ(resources.get(10).host, "proxy");
    EXPECT_EQ(resources.get(0).host, "");
    for (const int index : {-1, 11}) {
        EXPECT_EQ(failure_of([&] { resources.get(index); }), "resource_setting array index overflow");
        EXPECT_THROW(resources.set(index, {}), std::logic_error);
    }
    EXPECT_THROW(resources.set_retries(3, 1, 1), std::logic_error);
}

TEST(resource_info_ex, keeps_figures_for_each_source_and_their_totals) {
    task_information info;
    resource_info_ex& resources = info.resources;
    EXPECT_EQ(resources.add("a"), 0);
    EXPECT_EQ(resources.add("b"), 1);
    resources.add_bytes(0, 10, 0);
    resources.add_bytes(1, 20, 1);
    resources.add_bytes(1, 30, 2);
    resources.raise_peak(1, 5);
    resources.raise_peak(1, 4);
    resources.set_state(1, p2sp_resource::DOWNLOADING);
    EXPECT_THAT(resources.get(1), FieldsAre(2, "b", 50, 3, 5));
    EXPECT_THAT(resources.get_totals(), FieldsAre(60, 3));
    EXPECT_EQ(resources.count_downloading(), 1);
    EXPECT_DEATH(resources.get(2), "index < sum_res_count");
}

TEST(error_info, gives_one_failure_code) {
    EXPECT_EQ((error_info{.failure_class = 3, .result_detail = 4}.failure_code()), 304);
    EXPECT_EQ((error_info{.failure_class = 3, .error_code = error_disk_full}.failure_code()), 10003);
    EXPECT_EQ((error_info{.failure_class = 99, .result_detail = 4}.failure_code()), 9999);
    EXPECT_EQ(error_info().failure_code(), 9999);
}

TEST(file_information, counts_received_bytes_only_with_a_known_size) {
    task_information info;
    file_information& file = *info.file_info_ptr();
    file.add_received(range_list{{10, 10}, {30, 10}});
    file.add_received(range_list{{0, 35}, {38, 12}});
    EXPECT_EQ(file.received_length(), 0);
    EXPECT_FALSE(file.is_complete() || file.holds_cid_samples());

    file.set_file_size(50);
    EXPECT_TRUE(file.is_complete() && file.holds_cid_samples());
    file.remove_received(range(49, 1));
    EXPECT_EQ(file.received_length(), 49);
    EXPECT_FALSE(file.is_complete() || file.holds_cid_samples());
}

TEST(priority_ranges, hands_out_the_union_of_what_was_added) {
    priority_ranges priority;
    range_queue received;
    plugin_support::CRangesSetter setter(&received);
    priority.add({{100, 100}});
    priority.add({{0, 100}, {300, 1}});
    priority.GetPriorityRanges(&setter);
    EXPECT_THAT(received.ranges(), ElementsAre(range(0, 200), range(300, 1)));
    priority.clear();
    priority.GetPriorityRanges(&setter);
    EXPECT_EQ(received, range_queue());
}

} // namespace
} // namespace ferrant
