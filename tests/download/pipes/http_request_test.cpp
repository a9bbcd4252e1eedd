#include "download/pipes/http/http_request.h"
#include "download/pipes/pipe_rig.h"

namespace ferrant {
namespace {

using testing::HasSubstr;
using testing::Not;

com_ptr<server_resource> make_resource(const char* url, const char* referrer = "") {
    return platform::make_object<server_resource>(url_of(url), url_of(referrer), true);
}

TEST(http_requests, say_all_that_was_set) {
    const auto resource = make_resource("http://me:secret@host:81/a b%20c\r\n?d", "http://you:hidden@page/p");
    resource->options = {.user_agent = "Agent", .cookie = "k=v", .if_modified_since = "today"};
    const plugin_support::proxy_info proxy{.user = "alice", .password = "sesame"};
    EXPECT_EQ(make_range_request(*resource, resource->url(), {5'000'000'000, 10}, &proxy),
              "GET http://host:81/a%20b%20c%0D%0A?d HTTP/1.1\r\n"
              "Host: host:81\r\n"
              "User-Agent: Agent\r\n"
              "Accept: */*\r\n"
              "Accept-Encoding: identity\r\n"
              "Range: bytes=5000000000-5000000009\r\n"
              "Referer: http://page/p\r\n"
              "If-Modified-Since: today\r\n"
              "Cookie: k=v\r\n"
              "Authorization: Basic bWU6c2VjcmV0\r\n"
              "Proxy-Authorization: Basic YWxpY2U6c2VzYW1l\r\n\r\n");
}

TEST(http_requests, say_little_by_default) {
    const auto resource = make_resource("HTTPS://host");
    EXPECT_EQ(make_range_request(*resource, resource->url(), {}, nullptr),
              "GET / HTTP/1.1\r\nHost: host\r\nUser-Agent: Norvek\r\nAccept: */*\r\n"
              "Accept-Encoding: identity\r\nRange: bytes=0-\r\n\r\n");
    EXPECT_EQ(make_tunnel_request("host", 443, {}),
              "CONNECT host:443 HTTP/1.1\r\nHost: host:443\r\nUser-Agent: Norvek\r\n\r\n");
}

TEST(http_requests, let_a_proxy_fetch_a_whole_file_over_ftp) {
    const auto resource = make_resource("ftp://me:secret@host/a%20b");
    const plugin_support::proxy_info proxy;
    EXPECT_EQ(make_range_request(*resource, resource->url(), {10, 10}, &proxy),
              "GET ftp://host/a%20b HTTP/1.1\r\nHost: host\r\nUser-Agent: Norvek\r\nAccept: */*\r\n"
              "Accept-Encoding: identity\r\nAuthorization: Basic bWU6c2VjcmV0\r\n\r\n");
    EXPECT_FALSE(make_range_request(*resource, url_of("ftp://host/a%0Db"), {}, &proxy));
    EXPECT_FALSE(make_range_request(*resource, url_of("ftps://host/a"), {}, &proxy));
    EXPECT_FALSE(make_range_request(*resource, resource->url(), {}, nullptr));
}

TEST(http_requests, take_cookie_and_login_only_to_their_own_server) {
    const auto resource = make_resource("https://me:secret@host:81/a");
    resource->options.cookie = "k=v";
    const auto request = [&](const char* url) {
        return *make_range_request(*resource, url_of(url), {}, nullptr);
    };
    EXPECT_THAT(request("https://HOST:81/b"), AllOf(HasSubstr("Cookie"), HasSubstr("Authorization")));
    for (const char* url : {"http://host:81/a", "https://host/a", "https://sub.host:81/a"})
        EXPECT_THAT(request(url), Not(AnyOf(HasSubstr("Cookie"), HasSubstr("Authorization")))) << url;
}

TEST(http_requests, are_not_made_of_texts_that_would_break_them) {
    const auto is_made = [](const com_ptr<server_resource>& resource) {
        return make_range_request(*resource, resource->url(), {}, nullptr).has_value();
    };
    for (const char* url :
         {"http://ho\r\nst/", "http://ho st/", "http://:80/", "http://host:65536/", "mms://host/"})
        EXPECT_FALSE(is_made(make_resource(url))) << url;
    EXPECT_FALSE(is_made(make_resource("http://host/", "http://page/\nX: y")));
    for (const auto text :
         {&request_options::user_agent, &request_options::cookie, &request_options::if_modified_since}) {
        const auto resource = make_resource("http://host/");
        resource->options.*text = "a\rb";
        EXPECT_FALSE(is_made(resource));
    }
}

} // namespace
} // namespace ferrant
