#include "plugin_support/ranges/list_setters.h"

#include <gmock/gmock.h>

namespace plugin_support {
namespace {

using testing::IsEmpty;

TEST(list_setters, receive_what_the_sender_owns) {
    const range_list sent{{30, 5}, {10, 5}, {0, 1}};
    const auto [count, items] = range_vector_to_array(sent);
    EXPECT_EQ(items, sent.data());

    range_queue queue(range(7, 7));
    CRangesSetter ranges(&queue);
    EXPECT_EQ(ranges.SetRanges(count, items), S_OK);
    EXPECT_EQ(queue.ranges(), sent) << "in the order in which they came";
    EXPECT_EQ(ranges.SetRanges(0, nullptr), S_OK);
    EXPECT_THAT(queue.ranges(), IsEmpty());
    EXPECT_EQ(range_queue_to_array(queue).count, 0);
    EXPECT_EQ(range_queue_to_array(queue).items, nullptr);

    int source = 0;
    const std::vector<resource_handle> sources{reinterpret_cast<resource_handle>(&source), 2};
    std::vector<resource_handle> received{1};
    CResourcesSetter resources(&received);
    const tagRESOURCE_ARRAY array = resource_vector_to_array(sources);
    EXPECT_EQ(resources.SetResources(array.count, array.items), S_OK);
    EXPECT_EQ(received, sources);
    EXPECT_EQ(resources.SetResources(0, nullptr), S_OK);
    EXPECT_THAT(received, IsEmpty());
}

} // namespace
} // namespace plugin_support
