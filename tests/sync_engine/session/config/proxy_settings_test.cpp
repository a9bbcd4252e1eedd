/*
 * Checks where the engine's proxy comes from and where it goes: the settings of an account, the
 * system, the host's back agent and records of fixed size. The fixture ties one proxy_settings to
 * one ini_file, and switching accounts means opening another file in that same object and then
 * telling the settings. Saved proxies are one line of text whose parts are separated by
 * semicolons.
 */
#include "sync_engine/session/config/proxy_settings.h"

#include "plugin_support/com/plugin_object.h"
#include "support/bare_host.h"
#include "support/environment.h"
#include "support/listing_agent.h"
#include "support/scratch_folder.h"
#include "sync_engine/state/preferences/ini_file.h"

#include <future>
#include <gtest/gtest.h>

namespace halvesta {
namespace {

using enum plugin_support::proxy_types;

class engine_proxy : public testing::Test {
protected:
    // The file has to be open before the settings are told, since they then look for a saved proxy
    // in it. Opening a name again finds what was saved under it.
    void open_account(const char* name) {
        account_.open(file_path::from_utf8(folder_.path(name)), "config");
        proxy_.on_account_opened();
    }

    // The password contains the separator of the saved text at its start, middle and end, and has
    // 256 characters.
    const proxy_info socks_{SOCKS5_PROXY, "proxy", 1080, "me", ";a;;b" + std::string(250, 'x') + ';'};
    const scratch_folder folder_;
    ini_file account_;
    // Declared after the account that it works on, so it is destroyed first.
    proxy_settings proxy_{account_};
};

TEST_F(engine_proxy, is_adopted_by_a_new_account_and_replaced_by_a_known_one) {
    proxy_.apply(socks_, 0);
    open_account("first");
    EXPECT_EQ(proxy_.load(), socks_);
    // The second account is new as well and at first takes over the proxy of the first. The next
    // line replaces that with none.
    open_account("second");
    proxy_.apply({}, 0);
    EXPECT_EQ(account_.find("proxy_info"), "0;;0;;;0;");
    open_account("first");
    EXPECT_EQ(proxy_.load(), socks_);
    open_account("second");
    // Having no proxy was saved as a choice, so the proxy of the first account is not adopted
    // again.
    EXPECT_EQ(proxy_.load(), proxy_info());
}

TEST_F(engine_proxy, is_read_from_its_saved_text) {
    // The password may contain semicolons, because the part after it is found from the end:
    // "p;q;0" is "p;q" and 0. A text without that last part gives no proxy, whereas a missing host
    // or port 0 leaves the current one in place.
    const std::pair<const char*, proxy_info> cases[] = {
        {"2;10.0.0.1;8080;;;0;", {HTTP_PROXY, "10.0.0.1", 8080}},
        {"1;h;1;u;p;q;0", {SOCKS5_PROXY, "h", 1, "u", "p;q"}},
        {"2;10.0.0.1;8080;;;", {}},
        {"", {}},
        {"2;;8080;;;0;", socks_}, // not valid
        {"2;host;0;;;0;", socks_},
    };
    open_account("account");
    for (const auto& [text, expected] : cases) {
        // Sets a known proxy first, to tell one that was kept from one that was cleared. This must
        // precede the write, as apply saves its own text.
        proxy_.apply(socks_, 0);
        account_.write_string("proxy_info", text);
        proxy_.restore_from_account();
        EXPECT_EQ(proxy_.load(), expected) << text;
    }
}

TEST_F(engine_proxy, follows_the_system_and_saves_the_users_own_proxy_beside_that_choice) {
    const environment variables({"http_proxy"}, {{"http_proxy", "http://system:3128"}});
    open_account("account");
    // The 1 selects the system's proxy. load then returns that one, while the saved text keeps the
    // user's own with the choice at its end.
    proxy_.apply({SOCKS5_PROXY, "own", 1}, 1);
    std::int32_t use_system = 0;
    EXPECT_EQ(proxy_.load(&use_system), (proxy_info{HTTP_PROXY, "system", 3128}));
    EXPECT_EQ(use_system, 1);
    EXPECT_EQ(account_.find("proxy_info"), "1;own;1;;;1;");
}

// Like the real host, it waits for another thread before it returns the back agent.
struct host_with_agent final : bare_host {
    explicit host_with_agent(const proxy_settings& proxy) : proxy(proxy) {}

    HRESULT QueryObject(const guid& id, void** out) override {
        // If apply held a lock that load needs while it calls the host, this wait would never end
        // and the test would hang.
        std::async(std::launch::async, [&] { proxy.load(); }).wait();
        return agent->QueryInterface(id, out);
    }

    const proxy_settings& proxy;
    const com_ptr<listing_agent> agent = platform::make_object<listing_agent>();
};

TEST_F(engine_proxy, reaches_the_back_agent_while_other_threads_can_read_it) {
    const auto host = platform::make_object<host_with_agent>(proxy_);
    plugin_support::module_host = host;
    const proxy_info chosen{HTTP_PROXY, "proxy", 8080, "me", "pw"};
    proxy_.apply(chosen, 0);
    // The host refers to the fixture's settings, so it must not stay registered after the test.
    plugin_support::module_host = nullptr;
    EXPECT_EQ(read_proxy_record(host->agent->proxy), chosen);
}

// An empty list is valid and means no proxy, while nullopt means that the list gives none that can
// be used. A bare "a:1" counts as HTTP, and https entries are passed over. An http entry without a
// port ends the search, even if a socks entry follows.
TEST(system_proxy_list, gives_its_first_http_or_socks_proxy) {
    const std::pair<const char*, std::optional<proxy_info>> cases[] = {
        {"", proxy_info()},
        {"a:1", {{HTTP_PROXY, "a", 1}}},
        {"ftp://a:1", {{FTP_PROXY, "a", 1}}},
        {"https=s:2 http=a:1 socks=b:2", {{HTTP_PROXY, "a", 1}}},
        {"socks=b:2 http=a:1", {{SOCKS5_PROXY, "b", 2}}},
        {"ftp=a:1", std::nullopt},
        {"gopher://a:1", std::nullopt},
        {"http=a socks=b:2", std::nullopt},
    };
    for (const auto& [list, expected] : cases) EXPECT_EQ(parse_system_proxy(list), expected) << list;
}

TEST(proxy_records, are_never_read_or_written_beyond_their_fields) {
    proxy_record record{};
    // Host and password are cut to 255 characters, which leaves room for a zero in fields of 256.
    write_proxy_record({HTTP_PROXY, std::string(300, 'h'), 80, "me", std::string(256, 'p')}, record);
    EXPECT_EQ(read_proxy_record(record),
              (proxy_info{HTTP_PROXY, std::string(255, 'h'), 80, "me", std::string(255, 'p')}));
    // A length that is too large is limited to the field, so the terminating zero is returned as
    // its 256th character.
    record.password.length = 0xFFFFFFFF;
    EXPECT_EQ(read_proxy_record(record).password, std::string(255, 'p') + '\0');
}

} // namespace
} // namespace halvesta
