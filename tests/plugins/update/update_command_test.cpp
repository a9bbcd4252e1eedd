/*
 * Tests how an update answer is decoded and how a version text becomes one number. values_of wraps
 * the bytes in a packet, encrypts it if asked, and returns the decoded pairs, so the same cases
 * cover both forms.
 */
#include "plugins/update/update_command.h"

#include "plugin_support/wire/packet.h"

#include <gmock/gmock.h>

namespace quorel {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

// The suffix s keeps the zero bytes, at which a plain literal would end. A text is four bytes of
// length, high byte first, and then its characters.
const std::string head = "e\0\0\0\0\1\0"s, no_text = "\0\0\0\0"s;

std::map<std::string, std::string> values_of(const std::string& rest, bool is_encrypted) {
    plugin_support::packet answer{.sequence = 9, .rest = rest};
    if (is_encrypted) answer.encrypt();
    cmd_update_commit_resp decoded;
    const std::string bytes = answer.join();
    decoded.decode(bytes.data(), bytes.size());
    return decoded.values;
}

TEST(update_command, reads_an_answer_that_is_encrypted_or_not) {
    const std::string pairs = "\0\0\0\1a\0\0\0\1b\0\0\0\0\0\0\0\1c\0\0\0\1a\0\0\0\1d"s; // a=b, =c, a=d
    for (const bool is_encrypted : {true, false}) {
        // The pair without a key is dropped, and the later of two equal keys wins. Another command
        // code, or a 1 in the first number after the head, gives no values but is no error.
        EXPECT_THAT(values_of(head + no_text + no_text + "\0e\0\0\0\3"s + pairs, is_encrypted),
                    ElementsAre(Pair("a", "d")));
        EXPECT_THAT(values_of(head + no_text + no_text + "\0f\0\0\0\3"s + pairs, is_encrypted), IsEmpty());
        EXPECT_THAT(values_of(head + "\0\0\0\1"s + no_text, is_encrypted), IsEmpty());
    }
}

TEST(update_command, refuses_an_answer_that_ends_too_early) {
    const std::string whole = head + no_text + no_text + "\0e\0\0\0\1\0\0\0\1a\0\0\0\1b"s;
    for (std::size_t length = 0; length < whole.size(); ++length)
        for (const bool is_encrypted : {true, false})
            EXPECT_THROW(values_of(whole.substr(0, length), is_encrypted), std::exception) << length;
    // A count of pairs far beyond the data must throw as well.
    EXPECT_THROW(values_of(head + no_text + no_text + "\0e\xFF\xFF\xFF\xFF"s, true), std::exception);
    cmd_update_commit_resp short_one;
    EXPECT_THROW(short_one.decode("", 0), std::exception);
}

TEST(update_command, sends_a_version_as_four_numbers) {
    // Each part takes 16 bits, the first one highest. A fifth part is ignored, a part ends at its
    // first character that is no digit, and an empty part counts as 0.
    EXPECT_EQ(version_number("1.2.3.4.5"), 0x0001'0002'0003'0004);
    EXPECT_EQ(version_number("10.2b"), 0x000A'0002'0000'0000);
    EXPECT_EQ(version_number("a..65535."), 0x0000'0000'FFFF'0000);
    EXPECT_EQ(version_number(""), 0);
}

} // namespace
} // namespace quorel
