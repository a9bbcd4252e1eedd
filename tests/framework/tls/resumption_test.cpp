// TLS connections that continue the session of another one.
#include "framework/own_names.h"
#include "framework/tls/tls_client.h"
#include "peers/nginx_server.h"
#include "peers/test_authority.h"

namespace framework {
namespace {

class tls_resumption : public testing::TestWithParam<const char*> {
protected:
    // Asks the server whether it has resumed a session: "r" for yes, "." for no.
    static std::string ask(tls_client& client) {
        client.write("GET / HTTP/1.0\r\n\r\n");
        const std::string answer = client.read_to_end();
        return answer.substr(answer.find("\r\n\r\n") + 4);
    }
    HRESULT resume(tls_client& client, IAsynSSLSocket* other) {
        HRESULT result{};
        started.run([&] { result = client.socket.as<IAsynSSLServerInfo>()->ResumeSession(other); });
        return result;
    }

    const own_names names{"", "127.0.0.1 files.example"};
    test_authority authority;
    const nginx_server server{{.certificate = authority.issue({"IP:127.0.0.1,DNS:files.example"}),
                               .directives = "location / { return 200 $ssl_session_reused; }",
                               .protocols = GetParam()}};
    started_frame started{setting_values{{"ssl/ca_file", authority.ca_file()}}};
};

TEST_P(tls_resumption, continues_an_established_session_as_often_as_asked) {
    tls_client first(started);
    ASSERT_EQ(first.connect(server.port()), established);
    EXPECT_EQ(ask(first), ".");
    for (int count = 0; count < 3; ++count) {
        tls_client next(started);
        EXPECT_EQ(resume(next, first.socket.get()), S_OK);
        ASSERT_EQ(next.connect(server.port()), established);
        EXPECT_EQ(ask(next), "r");
        next.close();
        ASSERT_EQ(next.connect(server.port()), established); // each handshake has to be told again
        EXPECT_EQ(ask(next), ".");
    }
}

// The certificate was never checked for the other name.
TEST_P(tls_resumption, starts_anew_for_another_name_and_after_a_close) {
    tls_client first(started);
    ASSERT_EQ(first.connect(server.port()), established);
    ask(first);
    tls_client next(started);
    resume(next, first.socket.get());
    ASSERT_EQ(next.connect(server.port(), "files.example"), established);
    EXPECT_EQ(ask(next), ".");

    next.close();
    first.close();
    resume(next, first.socket.get());
    ASSERT_EQ(next.connect(server.port()), established);
    EXPECT_EQ(ask(next), ".");
    EXPECT_EQ(resume(next, nullptr), E_INVALIDARG);
}

INSTANTIATE_TEST_SUITE_P(, tls_resumption, testing::Values("TLSv1.2", "TLSv1.3"));

} // namespace
} // namespace framework
