// Answers in their wire format.
#include "support/failure_of.h"
#include "sync_engine/session/commands/change_commands.h"
#include "sync_engine/session/commands/packets.h"
#include "sync_engine/session/commands/upload_check.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

using namespace std::literals;
using testing::ElementsAre;

// Packs the body into a complete packet with encode_answer and gives that to the answer's own
// decode, so header, encryption and fields are all exercised. The peer id and the 16-character
// session key are shared state that both directions read, so they must be set before anything is
// encoded.
void decode_body(cmd& answer, std::uint8_t code, const std::string& body,
                 std::uint8_t flags = ssr_command::encrypted) {
    this_client.peer_id = "PEER-ID-16-CHARS";
    set_session_key("0123456789ABCDEF");
    const std::string bytes = encode_answer(code, body, flags);
    answer.decode(bytes.data(), bytes.size());
}

// Decodes a body, and checks that every truncation of it is rejected.
template <class Answer>
Answer decode(std::uint8_t code, const std::string& body) {
    // Uses a fresh answer for each length from 0 to size - 1, so that fields left by one attempt
    // cannot hide a missing one in the next. A body passed here must end with its last required
    // field: with one spare byte, the longest truncation would still decode.
    for (std::size_t length = 0; length < body.size(); ++length) {
        Answer answer;
        EXPECT_THROW(decode_body(answer, code, body.substr(0, length)), std::exception) << length;
    }
    Answer answer;
    decode_body(answer, code, body);
    return answer;
}

// Amounts of space take eight bytes, most significant first: 01 followed by five zero bytes is 1
// << 40. The s suffix keeps the zero bytes, at which a plain C string would end.
const std::string total = "\0\0\x01\0\0\0\0\0"s, used = "\0\0\0\0\0\0\0\x05"s;

TEST(answers, open_a_session) {
    // Two bytes of result, a four-byte length of 2 before "zz", then the eight bytes of the user
    // id.
    const auto token = decode<cmd_halvesta_getstring_resp>(101, "\0\0\0\0\0\x02zz\x01\0\0\0\0\0\0\x02"s);
    EXPECT_EQ(token.token, "zz");
    EXPECT_EQ(token.user_id, 0x0100000000000002u);

    // The four question marks and the last string have no expectation below, but must be there for
    // the fields around them to be found.
    const auto session = decode<cmd_halvesta_login_resp>(102, "\0\0\0\0\0\x02id????"s + total + used +
                                                                  "\0\0\0\x03url\0\0\0\x01?"s);
    EXPECT_EQ(session.session_id, "id");
    EXPECT_EQ(session.total_space, 1ull << 40);
    EXPECT_EQ(session.used_space, 5u);
    EXPECT_EQ(session.download_url, "url");

    // The literal is split because "\x017" would be read as one escape.
    EXPECT_EQ(decode<cmd_halvesta_authcode_resp>(104, "\0\0\0\0\0\x01"
                                                      "7"s)
                  .code,
              "7");
}

TEST(answers, keep_a_session) {
    // After the result come four address bytes, 7F 00 00 01, and the version, which is signed: FF
    // FF FF FE is -2.
    const auto state = decode<cmd_halvesta_ping_resp>(105, "\0\0\x7F\0\0\x01\xFF\xFF\xFF\xFE"s + total +
                                                               used + "\0\0\0\x09"s);
    EXPECT_EQ(state.server_address, "127.0.0.1");
    EXPECT_EQ(state.root_version, -2);
    EXPECT_EQ(state.total_space, 1ull << 40);
    EXPECT_EQ(state.used_space, 5u);
    EXPECT_EQ(state.display, 9u);

    // This answer has no result in front. Its first byte tells whether anything follows; with 0
    // the address stays empty.
    EXPECT_EQ(decode<cmd_halvesta_keep_alive_resp>(110, "\0"s).server_address, "");
    // With 1, an address, a four-byte count and two-byte ports follow: 21 FC is 0x21FC, or 8700.
    const auto moved =
        decode<cmd_halvesta_keep_alive_resp>(110, "\x01\x0A\0\0\x01\0\0\0\x02\x21\xFC\x21\xFD"s);
    EXPECT_EQ(moved.server_address, "10.0.0.1");
    EXPECT_THAT(moved.ports, ElementsAre(8700, 8701));
    EXPECT_EQ(decode<cmd_halvesta_svr_notify_update>(112, "\0\0\x01\0"s).number, 256u);
}

TEST(answers, carry_changes) {
    // The path is UTF-8 on the wire, three bytes for "/" and one accented letter, and UTF-16 once
    // decoded. The single byte after the entry's size is an index into the list of addresses that
    // ends the body, so 1 selects "u".
    const auto update =
        decode<cmd_halvesta_update_resp>(106, "\0\0"s + total + used +
                                                  "\0\0\0\x07\x01\0\0\0\x01"
                                                  "\x02\x05\0\0\0\x03/\xC3\xA9\0\0\0\x02id"s +
                                                  used + "\x01\0\0\0\x02\0\0\0\0\0\0\0\x01u"s);
    EXPECT_EQ(update.total_space, 1ull << 40);
    EXPECT_EQ(update.root_version, 7);
    ASSERT_EQ(update.changes.size(), 1u);
    const server_change& change = update.changes[0];
    EXPECT_EQ(change.kind, entry_removed);
    EXPECT_TRUE(change.is_folder);
    EXPECT_EQ(change.path, u"/\u00E9");
    EXPECT_EQ(change.content_hash, "id");
    EXPECT_EQ(change.size, 5u);
    EXPECT_EQ(change.url_position, 1);
    EXPECT_THAT(update.urls, ElementsAre("", "u"));

    // 10501 is followed by all the other fields, with total and used space swapped.
    const auto commit = decode<cmd_halvesta_commit_resp>(107, "\x29\x05\0\0\0\x01\0\0\0\x01"
                                                              "a\x2A\x99"s +
                                                                  used + total + "\0\0\0\x07"s);
    EXPECT_EQ(commit.result, commit_answer::outdated);
    ASSERT_EQ(commit.files.size(), 1u);
    EXPECT_EQ(commit.files[0].action_id, "a");
    EXPECT_EQ(commit.files[0].result, 10905);
    EXPECT_EQ(commit.total_space, 1ull << 40);
    EXPECT_EQ(commit.root_version, 7);
}

TEST(answers, list_what_is_to_be_uploaded) {
    // Each entry is an action id, a GCID and a two-byte code. Only the third, with code 2A 97
    // (10903), goes on with a list of chunks, so a reader that expected such a list after the
    // other codes would lose its place.
    const auto check =
        decode<cmd_halvesta_upload_in_sec_resp>(109, "\0\0\0\0\0\x03"
                                                     "\0\0\0\x01"
                                                     "a\0\0\0\x01"
                                                     "c\0\0"
                                                     "\0\0\0\x01"
                                                     "b\0\0\0\x01"
                                                     "d\x2A\x9A"
                                                     "\0\0\0\x01"
                                                     "e\0\0\0\x01"
                                                     "f\x2A\x97\0\0\0\x01\0\0\0\x04\0\0\0\x01h\xFF\0\0\0"s);
    ASSERT_EQ(check.files.size(), 3u);
    EXPECT_EQ(check.files[0].action_id, "a");
    EXPECT_EQ(check.files[0].gcid, "c");
    EXPECT_EQ(check.files[1].code, upload_in_sec_item::check_again);
    EXPECT_EQ(check.files[2].code, upload_in_sec_item::chunks_missing);
    ASSERT_EQ(check.files[2].chunks.size(), 1u);
    EXPECT_EQ(check.files[2].chunks[0].index, 4);
    EXPECT_EQ(check.files[2].chunks[0].hash, "h");
    // The top bit is set, so this fails if the offset is ever read as a signed number.
    EXPECT_EQ(check.files[2].chunks[0].offset, 0xFF000000u);
}

TEST(answers, with_another_result_have_no_further_fields) {
    // 28 3D is 10301. Decoding must stop after these two bytes, unlike with a commit's 10501,
    // which the rest of the fields follow.
    const std::string refusal = "\x28\x3D"s;
    EXPECT_EQ(decode<cmd_halvesta_getstring_resp>(101, refusal).result, 10301);
    EXPECT_EQ(decode<cmd_halvesta_login_resp>(102, refusal).result, 10301);
    EXPECT_EQ(decode<cmd_halvesta_authcode_resp>(104, refusal).result, 10301);
    EXPECT_EQ(decode<cmd_halvesta_ping_resp>(105, refusal).result, 10301);
    EXPECT_EQ(decode<cmd_halvesta_update_resp>(106, refusal).result, 10301);
    EXPECT_EQ(decode<cmd_halvesta_commit_resp>(107, refusal).result, 10301);
    EXPECT_EQ(decode<cmd_halvesta_upload_in_sec_resp>(109, refusal).result, 10301);
}

TEST(answers, that_claim_too_much_are_refused_before_memory_is_allocated) {
    cmd_halvesta_update_resp update;
    // The count claims 4294967295 changes, but the body ends right after it.
    EXPECT_THROW(decode_body(update, 106, "\0\0"s + total + used + "\0\0\0\x07\x01\xFF\xFF\xFF\xFF"s),
                 std::exception);
    // Decoding throws in any case, so only the capacity shows that no room was reserved on the
    // strength of the count.
    EXPECT_LT(update.changes.capacity(), 10u);
    cmd_halvesta_authcode_resp code;
    EXPECT_THROW(decode_body(code, 104, "\0\0\xFF\xFF\xFF\xFF"s), std::exception);
}

// Whoever listens on the service's port can send these.
template <class Answer>
void expect_no_trust_in_clear(std::uint8_t code) {
    SCOPED_TRACE(int{code});
    // 27 E3 is 10211 and 27 DB is 10203. A hundred zero bytes read as result 0 with empty strings,
    // empty lists and zero numbers, and are long enough for the answers tested with it.
    const std::string unknown_account = "\x27\xE3"s, invalid_account = "\x27\xDB"s, success(100, '\0');
    Answer answer;
    decode_body(answer, code, unknown_account, ssr_command::plain);
    EXPECT_EQ(answer.result, 10211);
    // In clear, the body has to be exactly the two bytes of 10211. Success, another refusal, the
    // same code with more bytes after it and an empty body are all turned down with one message.
    for (const std::string& body : {success, invalid_account, unknown_account + success, ""s})
        EXPECT_EQ(failure_of([&] { decode_body(answer, code, body, ssr_command::plain); }), "not encrypted!");
    // Compression alone does not count as encryption.
    EXPECT_EQ(failure_of([&] { decode_body(answer, code, success, ssr_command::compressed); }),
              "not encrypted!");
    EXPECT_THROW(decode_body(answer, code, "", ssr_command::encrypted), std::exception);
    // The same bytes are accepted once they are encrypted, so it was the flag that had them
    // refused above and not their contents.
    decode_body(answer, code, success);
    EXPECT_EQ(answer.result, 0);
}

TEST(answers, in_clear_can_only_say_that_the_account_is_unknown) {
    expect_no_trust_in_clear<cmd_halvesta_getstring_resp>(101);
    expect_no_trust_in_clear<cmd_halvesta_login_resp>(102);
    expect_no_trust_in_clear<cmd_halvesta_authcode_resp>(104);
    expect_no_trust_in_clear<cmd_halvesta_ping_resp>(105);
    expect_no_trust_in_clear<cmd_halvesta_update_resp>(106);
    expect_no_trust_in_clear<cmd_halvesta_commit_resp>(107);
}

} // namespace
} // namespace halvesta
