#include "host/objects/connect_info.h"

#include "host/objects/msg_pool.h"
#include "plugin_support/com/singleton.h"
#include "plugin_support/com/string_ex.h"
#include "support/scratch_folder.h"

#include <cstring>
#include <gmock/gmock.h>

namespace {

using pindrel::CConnectInfo;
using plugin_support::STRING_EX;
using testing::ElementsAre;

struct drained {
    std::vector<std::string> lines; // "tag1 tag2 level text"
    std::uint32_t used = 0;
    std::int32_t flag = 99;
};

drained take_lines(CConnectInfo& info, std::uint32_t size = 4096) {
    const std::string untouched(8192, '#');
    std::string buffer = untouched;
    drained result;
    EXPECT_EQ(info.TakeLines(buffer.data(), size, &result.used, &result.flag), S_OK);
    EXPECT_EQ(buffer.substr(size), untouched.substr(size));
    std::uint32_t count = 0;
    if (result.used != 0) std::memcpy(&count, buffer.data(), 4);
    for (std::size_t at = 4; count > 0; --count) {
        std::int32_t head[4];
        std::memcpy(head, &buffer[at], sizeof head);
        result.lines.push_back(std::to_string(head[0]) + ' ' + std::to_string(head[1]) + ' ' +
                               std::to_string(head[2]) + ' ' + buffer.substr(at + 16, head[3]));
        at += 16 + head[3];
    }
    return result;
}

TEST(connect_info, splits_texts_into_lines) {
    CConnectInfo info;
    info.AddText(5, STRING_EX("one\r\ntwo\n\r\n\n"), 1, 2);
    EXPECT_THAT(take_lines(info).lines, ElementsAre("1 2 5 one", "1 2 5 two"));
    EXPECT_EQ(take_lines(info).used, 4u);
    EXPECT_EQ(take_lines(info).flag, 0);
}

TEST(connect_info, returns_only_the_lines_that_fit) {
    CConnectInfo info;
    for (const char* text : {"1234", "5", "6"}) info.AddText(0, STRING_EX(text), 0, 0);
    for (const std::uint32_t size : {0u, 3u, 4u, 23u}) {
        const drained nothing = take_lines(info, size);
        EXPECT_EQ(nothing.flag, -4) << size;
        EXPECT_EQ(nothing.used, 0u) << size;
    }
    const drained first = take_lines(info, 24 + 17);
    EXPECT_THAT(first.lines, ElementsAre("0 0 0 1234", "0 0 0 5"));
    EXPECT_EQ(first.used, 41u);
    EXPECT_EQ(first.flag, 1);
    EXPECT_THAT(take_lines(info).lines, ElementsAre("0 0 0 6"));
    EXPECT_EQ(take_lines(info, 3).flag, -4); // there is no room for the count
    EXPECT_EQ(take_lines(info, 4).flag, 0);
}

TEST(connect_info, builds_lines_from_templates) {
    const plugin_support::singleton_use<pindrel::msg_pool> pool;
    const scratch_folder folder;
    folder.write("messages.ini", "[download]\r\n1=plain\r\n3=$1 and $1\r\n4=$2 from $1\r\n4=late\r\n"
                                 "2147483647=last\r\n");
    pool->set_file(folder.path("messages.ini"));

    CConnectInfo info;
    info.AddMessage(5, 1, 0, 0);
    info.AddMessage(5, 2, 0, 0); // the file has none
    info.AddMessageInt(5, 3, -7, 0, 0);
    info.AddMessageInt64(5, 3, -1, 0, 0);
    info.AddMessageText(5, 1, STRING_EX("lost"), 0, 0);
    info.AddMessageIntText(5, 4, 8, STRING_EX("b"), 0, 0);
    info.AddMessageTextInt(5, 3, STRING_EX("a"), 8, 0, 0);
    info.AddMessage(5, 5, 0, 0);
    info.AddMessage(5, 2147483647, 0, 0);
    info.AddMessage(5, 0, 0, 0);
    EXPECT_THAT(take_lines(info).lines,
                ElementsAre("0 0 5 plain", "0 0 5 -7 and $1", "0 0 5 18446744073709551615 and $1",
                            "0 0 3 plain", "0 0 5 b from 8", "0 0 3 a and $1", "0 0 5 late", "0 0 5 last"));
}

} // namespace
