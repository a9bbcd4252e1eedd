// Reads and writes of an established TLS connection, and how its stream ends.
#include "framework/tls/tls_client.h"
#include "peers/nginx_server.h"
#include "peers/openssl_server.h"
#include "peers/scripted_tls_peer.h"
#include "peers/test_authority.h"

namespace framework {
namespace {

class tls_stream : public testing::Test {
protected:
    test_authority authority;
    const std::string certificate = authority.issue();
    started_frame started{setting_values{{"ssl/ca_file", authority.ca_file()}}};
    tls_client client{started};
};

TEST_F(tls_stream, from_nginx_is_whole_and_ends_with_the_closing_alert) {
    const nginx_server server({certificate});
    const std::string content = numbered_text(3'000'000);
    server.files().write("large", content);
    ASSERT_EQ(client.connect(server.port()), established);
    EXPECT_EQ(client.write("GET /large HTTP/1.0\r\n\r\n"), (outcome{0, 23}));
    EXPECT_FALSE(client.has_closing_alert());
    EXPECT_TRUE(client.read_to_end().ends_with("\r\n\r\n" + content));
    EXPECT_TRUE(client.has_closing_alert());
}

TEST_F(tls_stream, from_a_server_that_speaks_first_and_then_cuts_it) {
    for (const char* version : {"-tls1_2", "-tls1_3"}) {
        openssl_server server(certificate, version);
        server.type("hello");
        ASSERT_EQ(client.connect(server.port()), established);
        EXPECT_EQ(client.read(), "hello\n");
        client.write("reply\n"); // the server may be blocked in a read, and then ignores its keyboard
        server.find_line("reply");
        server.type("q");
        EXPECT_EQ(client.read_to_end(), "");
        EXPECT_FALSE(client.has_closing_alert());
        client.close();
    }
}

TEST_F(tls_stream, goes_on_after_tickets_and_a_key_update) {
    openssl_server server(certificate, "-tls1_3");
    ASSERT_EQ(client.connect(server.port()), established);
    request reading(started, 100);
    reading.start([&](auto* it) { return client.socket->Read(it); });
    server.find_line("CIPHER is");
    server.type("K");
    server.find_line("SSL_do_handshake");
    server.type("new keys");
    EXPECT_EQ(reading.text(reading.wait().bytes), "new keys\n");
    client.write("understood\n");
    EXPECT_NE(server.find_line("understood"), "");
}

TEST_F(tls_stream, refuses_to_renegotiate_without_hanging) {
    openssl_server server(certificate, "-tls1_2");
    ASSERT_EQ(client.connect(server.port()), established);
    server.find_line("CIPHER is");
    server.type("r");
    EXPECT_EQ(client.read_to_end(), ""); // this server gives up when it gets the refusal
    EXPECT_FALSE(client.has_closing_alert());
}

// The server's end stays open in these tests unless they close it, so no read can end by the connection's
// end.
class scripted_tls_stream : public tls_stream {
protected:
    // Connects, and sends the server's first words together with the end of its handshake.
    scripted_tls_peer connect(scripted_tls_peer::version version = scripted_tls_peer::tls_1_3,
                              std::string_view first_words = {}) {
        request connecting(started);
        client.start_connect(connecting, listener.port());
        scripted_tls_peer peer(listener.accept(), certificate, version);
        std::string last_flight = peer.handshake();
        if (!first_words.empty()) last_flight += peer.encrypt(first_words);
        peer.socket.send(last_flight);
        EXPECT_EQ(connecting.wait(), established);
        return peer;
    }

    const plain_listener listener;
};

TEST_F(scripted_tls_stream, keeps_what_came_with_the_handshake_through_a_write) {
    scripted_tls_peer peer = connect(scripted_tls_peer::tls_1_2, "0123456789");
    EXPECT_EQ(client.write("question"), (outcome{0, 8}));
    EXPECT_EQ(client.read(4), "0123");
    EXPECT_EQ(client.read(4), "4567");
    EXPECT_EQ(client.read(4), "89");
    EXPECT_EQ(peer.receive(8), "question");
}

TEST_F(scripted_tls_stream, delivers_the_plaintext_before_a_damaged_record) {
    scripted_tls_peer peer = connect();
    std::string records = peer.encrypt("sound");
    records += peer.encrypt("damaged");
    records.back() ^= 1;
    records += peer.encrypt("never seen");
    peer.socket.send(records + peer.closing_alert());
    EXPECT_EQ(client.read_to_end(), "sound");
    EXPECT_EQ(client.read_to_end(), "");
    EXPECT_FALSE(client.has_closing_alert());
    EXPECT_EQ(client.write("too late"), aborted);
}

TEST_F(scripted_tls_stream, delivers_the_plaintext_before_the_closing_alert) {
    scripted_tls_peer peer = connect();
    const std::string last = peer.encrypt("last words");
    peer.socket.send(last + peer.closing_alert());
    EXPECT_EQ(client.read(5), "last ");
    EXPECT_FALSE(client.has_closing_alert());
    EXPECT_EQ(client.read_to_end(), "words");
    EXPECT_TRUE(client.has_closing_alert());
}

TEST_F(scripted_tls_stream, loses_nothing_when_a_read_times_out_inside_a_record) {
    scripted_tls_peer peer = connect();
    const std::string record = peer.encrypt("slow");
    peer.socket.send(record.substr(0, 10));
    started.run([&] { client.socket->SetSocketParam(20); });
    EXPECT_EQ(client.read_to_end(), "");
    started.run([&] { client.socket->SetSocketParam(-1); });
    peer.socket.send(record.substr(10));
    EXPECT_EQ(client.read(), "slow");
}

TEST_F(scripted_tls_stream, moves_whole_windows_inside_a_buffer) {
    scripted_tls_peer peer = connect();
    constexpr std::uint32_t size = 1'000'000;
    const std::string text = numbered_text(size);
    request window(started, "<" + text + ">");
    window->SetOpBufferRange(1, size);
    window.start([&](auto* it) { return client.socket->Write(it); });
    EXPECT_TRUE(peer.receive(size) == text);
    EXPECT_EQ(window.wait(), (outcome{0, size}));

    std::fill_n(window.data() + 1, size, '-');
    window.start([&](auto* it) { return client.socket->ReadComplete(it); });
    peer.socket.send(peer.encrypt(text + "more"));
    EXPECT_EQ(window.wait(), (outcome{0, size}));
    EXPECT_TRUE(window.text(size + 2) == "<" + text + ">");
}

TEST_F(scripted_tls_stream, ends_a_write_to_a_server_that_has_gone) {
    connect().socket.reset();
    EXPECT_EQ(client.read_to_end(), "");
    EXPECT_EQ(client.write("anybody?"), stream_ended);
}

TEST_F(scripted_tls_stream, close_sends_the_closing_alert_and_aborts_a_read) {
    scripted_tls_peer peer = connect(scripted_tls_peer::tls_1_2);
    request reading(started, 10);
    reading.start([&](auto* it) { return client.socket->Read(it); });
    EXPECT_EQ(started.frame->PostCompletion(reading.get()), E_INVALIDARG); // it is busy
    EXPECT_EQ(client.socket->Close(), E_ACCESSDENIED);
    EXPECT_EQ(client.close(), S_OK);
    EXPECT_EQ(reading.wait(), aborted);
    EXPECT_EQ(peer.receive(1), "");
    EXPECT_TRUE(peer.has_closing_alert());
    EXPECT_EQ(client.close(), E_UNEXPECTED);
    EXPECT_EQ(reading.start([&](auto* it) { return client.socket->Read(it); }), E_UNEXPECTED);
}

TEST_F(scripted_tls_stream, close_in_a_write_leaves_a_stream_that_is_seen_to_be_cut) {
    scripted_tls_peer peer = connect(scripted_tls_peer::tls_1_2);
    request writing(started, numbered_text(1'000'000));
    writing.start([&](auto* it) { return client.socket->Write(it), client.socket->Close(); });
    EXPECT_EQ(writing.wait(), aborted);
    EXPECT_LT(peer.receive(1'000'000).size(), 1'000'000u);
    EXPECT_FALSE(peer.has_closing_alert());
}

} // namespace
} // namespace framework
