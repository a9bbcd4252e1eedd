#include "host/objects/download_lib_utility.h"

#include "host/objects/system_proxy.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

#include <gtest/gtest.h>
#include <memory>

namespace {

using namespace pindrel;
using plugin_support::proxy_info;
using plugin_support::STRING_EX;

std::string text_of(const proxy_info& proxy) {
    return std::to_string(proxy.proxy_type) + ' ' + proxy.host + ':' + std::to_string(proxy.port);
}

TEST(system_proxy, is_read_from_a_list) {
    const struct {
        const char *list, *http, *ftp, *https, *socks;
    } cases[] = {
        {"", "0 :0", "0 :0", "0 :0", "0 :0"},
        {"h:80", "2 h:80", "2 h:80", "2 h:80", "0 :0"},
        {"ftp://h:80 http=other:1", "2 h:80", "2 h:80", "2 h:80", "0 :0"},
        {"http=a:1 socks=b:2", "2 a:1", "0 :0", "0 :0", "1 b:2"},
        {"ftp=a:1 https=http://b:2 socks=http://c:3", "0 :0", "3 a:1", "2 b:2", "1 c:3"},
        {"http=a gopher=b:1 ftp=other://c:2 unknown", "0 :0", "0 :0", "0 :0", "0 :0"},
    };
    for (const auto& each : cases) {
        const system_proxy proxies = system_proxy::parse(each.list);
        EXPECT_EQ(text_of(proxies.http), each.http) << each.list;
        EXPECT_EQ(text_of(proxies.ftp), each.ftp) << each.list;
        EXPECT_EQ(text_of(proxies.https), each.https) << each.list;
        EXPECT_EQ(text_of(proxies.socks), each.socks) << each.list;
    }
}

class utility : public testing::Test {
protected:
    std::string build() {
        std::string url = "refused";
        plugin_support::CStringSetter setter(&url);
        service->BuildUrl(&setter, record.get());
        return url;
    }

    const com_ptr<IDownloadLibUtility> service = platform::make_object<CDownloadLibUtility>();
    const std::unique_ptr<fixed_url_record> record = std::make_unique<fixed_url_record>();
};

TEST_F(utility, takes_urls_apart_and_builds_them_again) {
    const std::string url = "ftp://me:p%40ss@host:2121/folder/file.zip";
    EXPECT_EQ(service->ParseUrl(STRING_EX(url), record.get()), S_OK);
    EXPECT_EQ(std::string(record->password.data, record->password.length), "p@ss");
    EXPECT_EQ(build(), url);

    record->host.length = 257; // more than there is room for
    EXPECT_EQ(build(), "refused");
    const std::string longest = "http://host/" + std::string(1023, 'x');
    EXPECT_EQ(service->ParseUrl(STRING_EX(longest), record.get()), S_OK);
    EXPECT_EQ(build(), longest);
    EXPECT_EQ(service->ParseUrl(STRING_EX(longest + 'x'), record.get()), S_FALSE);
    for (const char* text : {"", "host/file", "gopher://host/"})
        EXPECT_EQ(service->ParseUrl(STRING_EX(text), record.get()), S_FALSE) << text;
}

TEST_F(utility, knows_the_protocols_that_downloads_use) {
    for (const char* scheme : {"http://", "HTTPS://", "ftps://", "rtsp://"})
        EXPECT_EQ(service->IsSupportedProtocol(STRING_EX(scheme)), S_OK) << scheme;
    for (const char* scheme : {"peer://", "http", "http://host/", ""})
        EXPECT_EQ(service->IsSupportedProtocol(STRING_EX(scheme)), S_FALSE) << scheme;
}

TEST_F(utility, returns_the_proxy_of_each_kind_of_traffic) {
    for (const char* name : {"http_proxy", "https_proxy", "ftp_proxy"}) unsetenv(name);
    setenv("http_proxy", "http://web:8080", 1);
    setenv("all_proxy", "socks5://all:1080", 1);
    proxy_record http{}, ftp{}, https{};
    EXPECT_EQ(service->GetSystemProxy(&http, &ftp, &https), S_OK);
    EXPECT_EQ(std::string(http.host.data, http.host.length), "web");
    EXPECT_EQ(http.type, 2);
    EXPECT_EQ(std::string(ftp.host.data, ftp.host.length), "all");
    EXPECT_EQ(ftp.type, 1);
    EXPECT_EQ(https.port, 1080);
    for (const char* name : {"http_proxy", "all_proxy"}) unsetenv(name);
}

} // namespace
