#include "plugin_support/url/url_record.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

std::string show(const url_record& url) {
    return url.scheme + "|" + url.user + "|" + url.password + "|" + url.host + "|" +
           std::to_string(url.port) + "|" + url.path;
}

TEST(url_record, is_read_from_text) {
    const struct {
        const char *text, *parts;
    } cases[] = {
        {"http://host", "http://|||host|80|/"},
        {"  \thttp://host/a?b#c", "http://|||host|80|/a?b"},
        {"HTTPS://Host:8443/", "HTTPS://|||Host|8443|/"},
        {"ftp://me:p%40ss@host/a", "ftp://|me|p@ss|host|21|/a"},
        {"ftp://%41@host", "ftp://|A||host|21|/"},
        {"ftp://a@b:c:d@host", "ftp://|a@b|c:d|host|21|/"},
        {"ftp://:word@host", "ftp://||word|host|21|/"},
        {"http://host/a@b:c", "http://|||host|80|/a@b:c"},
        {"http://host:/a", "http://|||host|0|/a"},
        {"http://host:99999999999/", "http://|||host|4294967295|/"},
        {"thing://host", "thing://|||host|80|/"},
        {"", "||||0|"},
    };
    for (const auto& c : cases) {
        url_record url;
        url.user = "left over";
        EXPECT_TRUE(parse_url(c.text, url)) << c.text;
        EXPECT_EQ(show(url), c.parts) << c.text;
    }
    for (const char* text : {"host/a", "://host", "http:///a", "http://", "http://host:8o/",
                             "http://host:-1/", "   ", "http://[::1]/"}) {
        url_record url;
        url.host = "before";
        EXPECT_FALSE(parse_url(text, url)) << text;
        EXPECT_EQ(url.host, "before");
    }
}

TEST(url_record, is_written_as_text) {
    const struct {
        const char *text, *full, *normalized, *without_user;
    } cases[] = {
        {"http://host", "http://host/", "http://host/", "http://host/"},
        {"http://host:80/", "http://host/", "http://host/", "http://host/"},
        {"ftp://host:80/", "ftp://host:80/", "ftp://host:80/", "ftp://host:80/"},
        {"HTTP://host:81/%41%2F%20", "HTTP://host:81/%41%2F%20", "HTTP://host:81/A%2F",
         "HTTP://host:81/A%2F"},
        {"ftp://a%40b:%3a@h/", "ftp://a%40b:%3A@h/", "ftp://a%40b:%3A@h/", "ftp://h/"},
        {"ftp://a@h/", "ftp://a:@h/", "ftp://a:@h/", "ftp://h/"},
        {"http://host:/", "", "", ""},
        {"", "", "", ""},
    };
    for (const auto& c : cases) {
        url_record url;
        ASSERT_TRUE(parse_url(c.text, url));
        EXPECT_EQ(url.to_string(), c.full);
        EXPECT_EQ(url.to_normalized_string(), c.normalized);
        EXPECT_EQ(url.to_normalized_string_no_user(), c.without_user);
    }
}

TEST(url_record, leaves_its_cached_text_behind) {
    url_record url;
    ASSERT_TRUE(parse_url("http://host/a", url));
    url.full_text = "cached";
    url_record copy = url;
    EXPECT_EQ(copy.full_text, "");
    EXPECT_EQ(copy, url);
    url_record& itself = url;
    url = itself;
    EXPECT_EQ(url.full_text, "cached");
    copy.path = "/A";
    EXPECT_NE(copy, url);
}

TEST(url_record, reports_protocols_and_ports) {
    const struct {
        const char* scheme;
        int protocol;
        std::uint32_t port;
    } cases[] = {
        {"http://", 0, 80},   {"FTP://", 1, 21},    {"mms://", 2, 1755}, {"https://", 3, 443},
        {"mmst://", 4, 1755}, {"peer://", 5, 3077}, {"rtsp://", 6, 554}, {"rtspt://", 7, 554},
        {"ftps://", 8, 21},   {"http", 10, 80},     {"", 10, 80},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(get_url_protocol(c.scheme), c.protocol) << c.scheme;
        EXPECT_EQ(default_port_of_protocol(c.protocol), c.port) << c.scheme;
    }
}

TEST(url_record, splits_its_path_at_the_file) {
    const struct {
        const char *path, *folder, *file;
    } cases[] = {
        {"/a/b.zip", "/a", "b.zip"},
        {"/a/b?c=/d", "/a", "b?c=/d"},
        {"/a\\b", "/a", "b"},
        {"/", "", ""},
        {"/get?url=http://x/b.zip", "/get?url=http://x", "b.zip"},
        {"none", "", "none"},
    };
    for (const auto& c : cases) {
        url_record url;
        url.path = c.path;
        EXPECT_EQ(url.path_without_file(), c.folder);
        EXPECT_EQ(url.without_file().path, c.folder);
        EXPECT_EQ(url.file_part(), c.file);
    }
}

TEST(url_record, knows_the_domain_of_its_host) {
    const struct {
        const char *host, *domain;
    } cases[] = {
        {"www.example.com", "example.com"},
        {"www.example.COM", "example.COM"},
        {"example.com", "example.com"},
        {"a.www.example.com.cn", "example.com.cn"},
        {"com.cn", "com.cn"},
        {".com.cn", ".com.cn"},
        {"example.com.cn", "example.com.cn"},
        {"www.example.de", "example.de"},
        {"10.1.2.3", "2.3"},
        {"localhost", "localhost"},
        {"a.b.", "a.b."},
        {".a", ".a"},
        {"", ""},
    };
    for (const auto& c : cases) {
        url_record url;
        url.host = c.host;
        EXPECT_EQ(url.domain(), c.domain) << c.host;
    }
}

} // namespace
} // namespace plugin_support
