#include "framework/dns/dns_local_repository.h"
#include "framework/dns/host_db.h"
#include "framework/dns/hosts_file.h"
#include "platform/settings/profile.h"
#include "platform/threads/clock.h"
#include "plugin_support/files/folders.h"

#include <gmock/gmock.h>

namespace framework {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

void advance_clock(std::uint32_t milliseconds) {
    platform::set_tick64(platform::tick64() + milliseconds);
}

TEST(hosts_file, gives_each_name_its_first_address) {
    const hosts_file file("# alpha is elsewhere\n"
                          "\t10.0.0.5   alpha\tbeta#gamma\r\n"
                          "\n"
                          "10.0.0.6 alpha Alpha d!lta\n"
                          "::1 epsilon\n"
                          "10.0.0.7 " +
                          std::string(1014, ' ') + "zeta\n" + "10.0.0.8 last");
    const std::pair<const char*, const char*> names[] = {
        {"alpha", "10.0.0.5"}, {"beta", "10.0.0.5"}, {"gamma", ""}, {"Alpha", "10.0.0.6"}, {"d!lta", ""},
        {"epsilon", ""},       {"zeta", ""},         {"", ""},      {"last", "10.0.0.8"}};
    for (const auto& [name, address] : names) {
        const std::string* const found = file.lookup(name);
        EXPECT_EQ(found ? *found : "", address) << name;
    }
}

TEST(hosts_file, ends_at_a_lone_carriage_return) {
    const hosts_file file("1.1.1.1 a\r\n1.1.1.1 b\r1.1.1.1 c\n1.1.1.1 d");
    EXPECT_TRUE(file.lookup("a"));
    for (const char* lost : {"b", "c", "d"}) EXPECT_FALSE(file.lookup(lost)) << lost;
}

TEST(dns_local_repository, keeps_addresses_for_their_ttl) {
    dns_local_repository repository;
    const rrecord brief{.ttl = 100, .address = "1.1.1.1"}, lasting{.ttl = 5000000, .address = "2.2.2.2"};
    const rrecord uncacheable{.ttl = 0, .address = "3.3.3.3"};
    repository.store("a.bc", std::vector{brief, uncacheable, lasting});
    repository.store("a.bc", std::vector{uncacheable});
    repository.store("d.ef", std::vector{brief});
    EXPECT_THAT(repository.lookup("a.bc"), ElementsAre("1.1.1.1", "2.2.2.2"));
    EXPECT_THAT(repository.lookup("d.ef"), ElementsAre("1.1.1.1"));
    advance_clock(100'000);
    EXPECT_THAT(repository.lookup("a.bc"), ElementsAre("2.2.2.2"));
    EXPECT_THAT(repository.lookup("d.ef"), IsEmpty());
}

class host_db_test : public testing::Test {
protected:
    ~host_db_test() override { plugin_support::remove_directory_tree(folder); }

    const std::string folder = plugin_support::get_app_data_dir(true, true);
    const std::string path = folder + "host_db.dat";
    std::vector<std::string> addresses;
};

TEST_F(host_db_test, saves_the_addresses_of_the_services_own_hosts) {
    host_db first_run;
    addresses = {"10.0.0.1", "10.0.0.2"};
    EXPECT_EQ(first_run.apply("sync.norvek.example", dns_result::resolved, addresses), dns_result::resolved);
    EXPECT_EQ(first_run.apply("elsewhere.example", dns_result::resolved, addresses), dns_result::resolved);
    EXPECT_THAT(platform::profile_sections(path), IsEmpty()) << "apply runs on the frame thread";
    first_run.synchronize();
    EXPECT_THAT(platform::profile_section(path, "domain_succ"),
                ElementsAre("sync.norvek.example=10.0.0.1|10.0.0.2|"));

    host_db second_run;
    second_run.synchronize();
    addresses.clear();
    EXPECT_EQ(second_run.apply("elsewhere.example", dns_result::failed, addresses), dns_result::failed);
    EXPECT_THAT(addresses, IsEmpty());
    EXPECT_EQ(second_run.apply("Sync.norvek.example", dns_result::failed, addresses), dns_result::resolved);
    EXPECT_THAT(addresses, ElementsAre("10.0.0.1", "10.0.0.2"));
    second_run.apply("sync.norvek.example", dns_result::resolved, addresses);
    EXPECT_FALSE(second_run.has_unsaved()) << "unchanged addresses are not written again";
}

TEST_F(host_db_test, remembers_failures_only_when_configured_to) {
    host_db by_default;
    by_default.synchronize();
    by_default.apply("a.bc", dns_result::failed, addresses);
    EXPECT_FALSE(by_default.recently_failed("a.bc"));

    platform::write_profile(path, "domain_fail", "enable", "1");
    host_db remembering;
    remembering.synchronize();
    remembering.apply("a.bc", dns_result::failed, addresses);
    remembering.apply("d.ef", dns_result::resolved, addresses);
    EXPECT_TRUE(remembering.recently_failed("a.bc"));
    EXPECT_FALSE(remembering.recently_failed("d.ef"));
    advance_clock(20'000);
    EXPECT_FALSE(remembering.recently_failed("a.bc"));
}

} // namespace
} // namespace framework
