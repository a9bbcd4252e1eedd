/*
 * Checks the JSON text of pending details in both directions. Reading accepts any object and falls
 * back field by field, while writing gives one exact layout.
 */
#include "sync_engine/state/tree/pending_details.h"

#include <gtest/gtest.h>

namespace halvesta {
namespace {

TEST(pending_details, are_read_from_any_json_object) {
    // Two hex digits make a byte, so 40 of them give 20. Bad hex gives an empty old_gcid, "255" an
    // unknown kind, and an is_dir that is malformed, no string or missing gives a file.
    const struct {
        std::string text, old_gcid;
        dir_flag dir;
    } cases[] = {
        {"{\n\t\"is_dir\" : \"1\",\n\t\"old_gcid\" : \"" + std::string(40, 'f') + "\"\n}",
         std::string(20, '\xFF'), dir_flag::directory},
        {R"({"old_gcid":"0A00b1","is_dir":"0"})", std::string("\x0A\0\xB1", 3), dir_flag::file},
        {R"({"is_dir":"255","old_gcid":"0a0x"})", "", dir_flag::unknown},
        {R"({"is_dir":"1x","old_gcid":"abc"})", "", dir_flag::file},
        {R"({"is_dir":1,"old_gcid":null})", "", dir_flag::file},
        {"{}", "", dir_flag::file},
    };
    for (const auto& c : cases) {
        const auto details = parse_pending_details(c.text);
        ASSERT_TRUE(details) << c.text;
        EXPECT_EQ(details->old_gcid, c.old_gcid) << c.text;
        EXPECT_EQ(details->dir, c.dir) << c.text;
    }
    // Text that is no complete object, or holds a byte that is not UTF-8, gives no details at all.
    for (const char* text : {"", "{", "[]", "\"is_dir\"", "{\"is_dir\":\"\xFF\"}"})
        EXPECT_FALSE(parse_pending_details(text)) << text;
}

TEST(pending_details, are_written_in_the_form_that_stored_journals_have) {
    EXPECT_EQ(make_pending_details({std::string("\x0A\0\xB1", 3), dir_flag::directory}),
              "{\n\t\"is_dir\" : \"1\",\n\t\"old_gcid\" : \"0a00b1\"\n}");
}

} // namespace
} // namespace halvesta
