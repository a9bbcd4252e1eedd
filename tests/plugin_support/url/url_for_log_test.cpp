#include "plugin_support/url/url_for_log.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(url_for_log, hides_login_and_session_id) {
    const std::pair<const char*, const char*> cases[] = {
        {"http://me:p@ss@host:81/a@b", "http://host:81/a@b"},
        {"http://host/f?a=1&sessionid=S&b=2&SessionId=S", "http://host/f?a=1&sessionid=&b=2&SessionId="},
        {"http://host/go?to=%2Ff%3Fsessionid%3dS&b=2", "http://host/go?to=%2Ff%3Fsessionid%3d&b=2"},
        {"me:secret@host/no-scheme", "host/no-scheme"},
        {"", ""},
    };
    for (const auto& [url, shown] : cases) EXPECT_EQ(url_for_log(url), shown);
}

} // namespace
} // namespace plugin_support
