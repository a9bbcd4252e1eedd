// The commands against a service that was written without this codec.
#include "plugin_support/crypto/digest.h"
#include "support/failure_of.h"
#include "support/storage_service.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/session/commands/change_commands.h"
#include "sync_engine/session/commands/packets.h"
#include "sync_engine/session/commands/upload_check.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <random>
#include <sys/socket.h>
#include <unistd.h>

namespace halvesta {
namespace {

using testing::ElementsAre;

// Returns the raw bytes of the digest, not hexadecimal digits. Size has to be the digest length of
// Context, 16 for MD5 and 20 for SHA-1.
template <class Context, std::size_t Size>
std::string digest(std::string_view bytes) {
    std::array<std::uint8_t, Size> result;
    Context context;
    context.update(bytes.data(), bytes.size());
    context.final(result);
    return {result.begin(), result.end()};
}
constexpr auto md5 = digest<plugin_support::md5_context, 16>;
constexpr auto sha1 = digest<plugin_support::sha1_context, 20>;

// Returns the GCID of a file that is one block of one chunk.
std::string gcid_of(const std::string& text) {
    // The outer hash runs over the 16 raw bytes of the inner one. Hashing its hexadecimal form
    // would give another value.
    return sha1(md5(text));
}

// A blocking IPv4 socket to a port on this machine, for streams and datagrams alike. It owns its
// descriptor and therefore cannot be copied. Failures are thrown, so that a test ends instead of
// going on with half an answer.
class client_socket {
public:
    client_socket(int type, std::uint16_t port) : socket_(socket(AF_INET, type, 0)) {
        // Port and address have to be in network byte order.
        const sockaddr_in place{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
        // The first member of a timeval is in seconds, so a receive gives up after 240 seconds.
        const timeval timeout_ms{240, 0};
        setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &timeout_ms, sizeof timeout_ms);
        // For a datagram socket this sends nothing. It fixes the peer, which is what lets send and
        // recv work without an address.
        if (connect(socket_, reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0)
            throw std::runtime_error("nobody listens");
    }
    client_socket(const client_socket&) = delete;
    ~client_socket() { close(socket_); }

    // On a datagram socket one call sends one datagram, so a command has to be written whole.
    void write(const std::string& bytes) const {
        if (send(socket_, bytes.data(), bytes.size(), 0) != static_cast<ssize_t>(bytes.size()))
            throw std::runtime_error("cannot write");
    }
    // Makes one recv, which may return less than was asked for. On a datagram socket it takes one
    // datagram and loses what exceeds the limit, so the limit must cover the largest one expected.
    // A closed stream (0) and an error or timeout (-1) both throw.
    std::string read_some(std::size_t most) const {
        std::string bytes(most, '\0');
        const ssize_t count = recv(socket_, bytes.data(), most, 0);
        if (count <= 0) throw std::runtime_error("no answer");
        return bytes.substr(0, static_cast<std::size_t>(count));
    }
    // Asks only for what is still missing, so the start of a following answer stays in the socket.
    // A length of 0 returns at once without a receive, which would otherwise wait for bytes that
    // never come.
    std::string read_exactly(std::size_t length) const {
        std::string bytes;
        while (bytes.size() < length) bytes += read_some(length - bytes.size());
        return bytes;
    }

private:
    int socket_;
};

// Sends a request on a connection that stays open for the next one, and returns the body of the
// response. Additional header lines must each end in "\r\n".
std::string post(const client_socket& to, const std::string& path, const std::string& lines,
                 const std::string& body) {
    to.write("POST " + path + " HTTP/1.1\r\nHost: 127.0.0.1\r\n" + lines +
             "Content-Length: " + std::to_string(body.size()) + "\r\nConnection: Keep-Alive\r\n\r\n" + body);
    // Reads byte by byte up to the blank line, so that nothing of the body is consumed with the
    // head.
    std::string head;
    while (!head.ends_with("\r\n\r\n")) head += to.read_exactly(1);
    const std::string name = "Content-Length: ";
    // The header is looked up in exactly this spelling. The number ends at the carriage return,
    // where stoul stops.
    return to.read_exactly(std::stoul(head.substr(head.find(name) + name.size())));
}

// The parameter selects whether commands are wrapped in HTTP.
class service : public testing::TestWithParam<bool> {
protected:
    // The peer id needs its 16 characters, as commands are not encoded with a shorter one. It also
    // goes into the signature of register_account.
    service() { this_client = {"PEER-ID-16-CHARS", 7}; }

    // Creates an account through the service's JSON interface. A test has to do this before it
    // logs in. The name is put into the JSON as it is, so it must not contain quotes or
    // backslashes.
    void register_account(const std::string& name, const std::string& password) const {
        // The text that is hashed repeats the values sent as "v" and "p". Each round takes the raw
        // digest of the one before, and only the last is written in hexadecimal.
        std::string signature = "10001" + this_client.peer_id;
        for (int i = 0; i < 3; ++i) signature = md5(signature);
        const std::string answer =
            post(connection_, "/client", {},
                 R"({"ACTION":"register","PARA":{"user":")" + name + R"(","pwd":")" +
                     hex_encode(md5(password)) + R"(","v":"10001","p":")" + this_client.peer_id +
                     R"(","s":")" + hex_encode(signature) + R"("}})");
        ASSERT_THAT(answer, testing::ContainsRegex("\"ERRNO\": *\"0\""));
    }

    // Sends a request over the transport under test and returns the decoded answer. Response is
    // the first template parameter so that callers name only that one. Whatever decode throws
    // reaches the caller, and some tests rely on its message.
    template <class Response, class Request>
    Response ask(const Request& request) const {
        const std::string bytes = encode(request);
        std::string answer;
        if (GetParam()) {
            answer = post(connection_, "/", "Content-type: application/octet-stream\r\n", bytes);
        } else {
            connection_.write(bytes);
            // Without HTTP around it, the end of an answer is known only from its header: the last
            // four of the 39 header bytes, from offset 35, hold the length of the body in network
            // order. Reading more than that would wait for bytes that are not sent.
            answer = connection_.read_exactly(ssr_command::header_length);
            byte_stream length(answer.data() + 35, 4);
            answer += connection_.read_exactly(plugin_support::network_order(length.read_u32()));
        }
        // The request itself chooses the type of its answer. The cast throws if that is not
        // Response, and the result is copied out before the pointer releases it.
        const std::unique_ptr<cmd> response = request.create_response();
        response->decode(answer.data(), answer.size());
        return dynamic_cast<Response&>(*response);
    }

    // The key is the raw MD5 of the password, which has the 16 bytes that AES-128 needs. With a
    // wrong password the answer cannot be decrypted, so this throws instead of returning a result.
    cmd_halvesta_getstring_resp get_token(const std::string& name, const std::string& password) const {
        cmd_halvesta_getstring request;
        request.user_name = name;
        request.session_key = md5(password);
        return ask<cmd_halvesta_getstring_resp>(request);
    }
    // Fetches a new token for each login. The result of the first step is not checked here, so a
    // test looks at the result of the login.
    cmd_halvesta_login_resp log_in(const std::string& name, const std::string& password) const {
        cmd_halvesta_login request;
        request.token = get_token(name, password).token;
        return ask<cmd_halvesta_login_resp>(request);
    }

    // Returns the service's answer to an upload check for a file with this text.
    upload_in_sec_item check(const std::string& text) const {
        cmd_halvesta_upload_in_sec question;
        upload_in_sec_item& file = question.files.emplace_back();
        file.gcid = gcid_of(text);
        file.size = text.size();
        file.action_id = "an action";
        // The one chunk starts at 0 and covers the whole text, so its hash is the GCID of the
        // file.
        file.chunks.push_back({0, 0, file.gcid, {0, text.size()}});
        // at throws if the service answers without any file, where an index would read past the
        // end.
        return ask<cmd_halvesta_upload_in_sec_resp>(question).files.at(0);
    }
    // Needs the account "anna" with the password "secret", whose user id goes into the cookie. The
    // response is not examined: whether the upload worked shows in a later check or commit.
    void upload(const std::string& session_id, const std::string& text) const {
        check(text); // the service commits only what was announced
        // Hashes are raw bytes in commands but hexadecimal in the cookie. As the file is a single
        // chunk, the same value serves as gcid and chunkCid, and its size as filesize and
        // chunkLength.
        const std::string gcid = hex_encode(gcid_of(text)), size = std::to_string(text.size());
        post(connection_, "/f?",
             "Cookie: userid=" + uint64_to_string(get_token("anna", "secret").user_id) +
                 ";sessionid=" + hex_encode(session_id) + ";actionid=00;filesize=" + size + ";gcid=" + gcid +
                 ";chunkCount=1;chunkIndex=0;chunkCid=" + gcid + ";pos=0;chunkLength=" + size +
                 ";dataoffset=0;type=1;\r\n",
             text);
    }

    // Must be declared before the connection, which asks it for its port. Members are destroyed in
    // reverse order, so the socket closes while the service still exists.
    storage_service service_;
    client_socket connection_{SOCK_STREAM, service_.port()};
};
INSTANTIATE_TEST_SUITE_P(transports, service, testing::Bool(),
                         [](const auto& info) { return info.param ? "http" : "bare"; });

TEST_P(service, logs_in_only_valid_users) {
    register_account("anna", "secret");
    // This is the one result that is accepted unencrypted: there is no password from which a key
    // for an unknown user could come.
    EXPECT_EQ(get_token("nobody", "secret").result, 10211);
    EXPECT_EQ(failure_of([&] { get_token("anna", "wrong"); }), "crc check err!");

    const auto session = log_in("anna", "secret");
    EXPECT_EQ(session.result, 0);
    EXPECT_GT(session.total_space, 0u);
    EXPECT_EQ(session.used_space, 0u);
    EXPECT_THAT(session.download_url, testing::EndsWith("?"));

    cmd_halvesta_authcode authcode;
    authcode.session_id = session.session_id;
    EXPECT_NE(ask<cmd_halvesta_authcode_resp>(authcode).code, "");

    cmd_halvesta_ping ping;
    ping.session_id = session.session_id;
    const auto state = ask<cmd_halvesta_ping_resp>(ping);
    EXPECT_EQ(state.result, 0);
    EXPECT_EQ(state.server_address, "0.0.0.0");
    EXPECT_EQ(state.total_space, session.total_space);
    // An unknown session is refused with a result inside a readable answer, not with an exception.
    ping.session_id = "of somebody else";
    EXPECT_EQ(ask<cmd_halvesta_ping_resp>(ping).result, 10301);
}

TEST_P(service, reads_bodies_of_all_sizes) {
    register_account("anna", "secret");
    cmd_halvesta_commit commit; // of nothing
    commit.session_id = log_in("anna", "secret").session_id;
    std::mt19937 random(1);
    // Goes up one by one to 40, past two borders of 16-byte cipher blocks, and then through 360,
    // 3240 and 29160 to 262440.
    for (std::size_t size = 0; size < 1'000'000; size = size < 40 ? size + 1 : size * 9) {
        commit.computer_name.resize(size);
        // The remainder is 0 to 94, which gives the printable characters from the blank to "~".
        // The fixed seed produces the same names in every run.
        for (char& c : commit.computer_name) c = static_cast<char>(random() % 95 + ' ');
        EXPECT_EQ(ask<cmd_halvesta_commit_resp>(commit).result, 0) << size;
    }
}

TEST_P(service, asks_for_the_contents_that_it_lacks) {
    register_account("anna", "secret");
    const auto session = log_in("anna", "secret");
    const std::string text = "what the file says", gcid = gcid_of(text);
    const upload_in_sec_item missing = check(text);
    EXPECT_EQ(missing.code, upload_in_sec_item::chunks_missing);
    EXPECT_EQ(missing.action_id, "an action");
    EXPECT_EQ(missing.gcid, gcid);
    // The last member, the range that the question gave, is not part of an answer and keeps its
    // default.
    EXPECT_THAT(missing.chunks, ElementsAre(block_base{0, 0, gcid, {}}));

    upload(session.session_id, text);
    EXPECT_EQ(check(text).code, upload_in_sec_item::held);
}

TEST_P(service, returns_what_was_committed) {
    register_account("anna", "secret");
    const auto session = log_in("anna", "secret");
    // Folders are committed with twenty FF bytes in place of a GCID, which is also 20 bytes long.
    const std::string text = "what the file says", no_content(20, '\xFF');
    upload(session.session_id, text);

    cmd_halvesta_commit commit;
    commit.session_id = session.session_id;
    commit.computer_name = "this computer";
    commit.records = {
        {"an action", entry_changed, false, u"/a file.txt", "", "txt", gcid_of(text), text.size()},
        {"never uploaded", entry_changed, false, u"/lost.txt", "", "txt", gcid_of("lost"), 4}};
    // Makes paths of growing length from characters that take three bytes in UTF-8. The first is
    // "/folder" alone, the third has U+4E02 twice, and the last has 199 such characters, 604 bytes
    // in all.
    for (char16_t i = 0; i < 200; ++i) {
        const std::u16string path = u"/folder" + std::u16string(i, static_cast<char16_t>(0x4E00 + i));
        commit.records.push_back({int_to_string(i), entry_changed, true, path, "", "", no_content, 0});
    }
    const auto committed = ask<cmd_halvesta_commit_resp>(commit);
    EXPECT_EQ(committed.result, 0);
    // Neither the folders nor the file without contents count as used space.
    EXPECT_EQ(committed.used_space, text.size());
    EXPECT_EQ(committed.total_space, session.total_space);
    ASSERT_EQ(committed.files.size(), commit.records.size());
    // One refused record does not spoil the commit: the overall result stays 0, and only that
    // record gets 10905.
    for (const commit_result& each : committed.files)
        EXPECT_EQ(each.result, each.action_id == "never uploaded" ? 10905 : 0) << each.action_id;

    // With root_version left at its default, the update brings everything that was committed to
    // this new account.
    cmd_halvesta_update update;
    update.session_id = session.session_id;
    const auto state = ask<cmd_halvesta_update_resp>(update);
    EXPECT_EQ(state.result, 0);
    EXPECT_EQ(state.root_version, committed.root_version);
    EXPECT_EQ(state.used_space, text.size());
    commit.records.erase(commit.records.begin() + 1); // what was never uploaded
    EXPECT_EQ(state.changes.size(), commit.records.size());
    for (const commit_record& sent : commit.records) {
        // Looks the entry up by path, so the order in which the service lists changes does not
        // matter.
        const auto change = std::ranges::find(state.changes, sent.path, &server_change::path);
        ASSERT_NE(change, state.changes.end()) << wide_to_utf8(sent.path);
        EXPECT_EQ(change->kind, entry_changed);
        EXPECT_EQ(change->is_folder, sent.is_folder);
        EXPECT_EQ(change->content_hash, sent.content_hash);
        EXPECT_EQ(change->size, sent.size);
        // Folders have no contents to download, yet their index too must lie within the list.
        EXPECT_LT(change->url_position, state.urls.size());
    }
}

TEST_P(service, accepts_changes_only_from_up_to_date_clients) {
    register_account("anna", "secret");
    const std::string session_id = log_in("anna", "secret").session_id;
    const std::string text = "what the file says", gcid = gcid_of(text);
    upload(session_id, text);
    cmd_halvesta_commit commit;
    commit.session_id = session_id;
    commit.records = {{"addition", entry_changed, false, u"/a file.txt", "", "txt", gcid, text.size()}};
    const std::int32_t latest = ask<cmd_halvesta_commit_resp>(commit).root_version;

    // For a removal the GCID moves from the seventh member to the fifth, and the seventh stays
    // empty.
    commit.records = {{"removal", entry_removed, false, u"/a file.txt", gcid, "txt", "", text.size()}};
    // root_version still has its default here, although the first commit has moved the service on
    // to a later version.
    EXPECT_EQ(ask<cmd_halvesta_commit_resp>(commit).result, commit_answer::outdated);
    commit.root_version = latest;
    EXPECT_EQ(ask<cmd_halvesta_commit_resp>(commit).result, 0);

    cmd_halvesta_update update;
    update.session_id = session_id;
    // Starting from the version before the removal leaves the addition out, so exactly one change
    // is expected.
    update.root_version = latest;
    const auto state = ask<cmd_halvesta_update_resp>(update);
    ASSERT_EQ(state.changes.size(), 1u);
    EXPECT_EQ(state.changes[0].kind, entry_removed);
    EXPECT_EQ(state.changes[0].path, u"/a file.txt");
}

TEST_P(service, notifies_other_clients_of_changes) {
    register_account("anna", "secret");
    const auto session = log_in("anna", "secret");
    // Notices come over UDP, apart from the stream connection that the other commands use.
    const client_socket link(SOCK_DGRAM, service_.udp_port());
    const auto receive = [&](cmd& into) {
        const std::string datagram = link.read_some(1500);
        into.decode(datagram.data(), datagram.size());
    };

    cmd_halvesta_keep_alive keep_alive;
    keep_alive.session_id = session.session_id;
    // Sent before the change is made, because the notice is expected on the socket from which this
    // datagram came.
    link.write(encode(keep_alive));
    cmd_halvesta_keep_alive_resp alive;
    receive(alive);
    EXPECT_EQ(alive.change, 0);
    // The answer repeats the number of the command, which is how it can be matched to it on a link
    // without connections.
    EXPECT_EQ(alive.sequence(), keep_alive.sequence());

    cmd_halvesta_commit commit;
    // The change is made with a second login, and the notice is awaited by the first.
    commit.session_id = log_in("anna", "secret").session_id;
    commit.records = {{"action", entry_changed, true, u"/folder", "", "", std::string(20, '\xFF'), 0}};
    const auto committed = ask<cmd_halvesta_commit_resp>(commit);
    cmd_halvesta_svr_notify_update notice;
    receive(notice);
    EXPECT_EQ(notice.number, static_cast<std::uint32_t>(committed.root_version));

    cmd_halvesta_svr_notify_update_resp answer;
    answer.number = notice.number;
    answer.session_id = session.session_id;
    link.write(encode(answer));
    cmd_halvesta_logout_ping_svr logout;
    logout.session_id = session.session_id;
    link.write(encode(logout));
    link.write(encode(keep_alive)); // the answer to this one comes after the others were read
    std::string datagram;
    // The second byte of a packet is its command code.
    do datagram = link.read_some(1500);
    while (datagram[1] == 112); // notices repeated meanwhile
    EXPECT_EQ(service_.protocol_errors(), ""); // nobody answers what cannot be read
}

} // namespace
} // namespace halvesta
