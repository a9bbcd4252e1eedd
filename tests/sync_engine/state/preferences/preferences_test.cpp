#include "platform/settings/registry.h"
#include "support/scratch_folder.h"
#include "sync_engine/state/preferences/ini_file.h"
#include "sync_engine/state/preferences/pref_cache.h"
#include "sync_engine/state/preferences/product_key.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

namespace fs = std::filesystem;

TEST(pref_cache, converts_between_numbers_and_texts) {
    pref_cache cache;
    EXPECT_EQ(cache.get_int("limit", -1), -1);
    cache.set_int("limit", -20);
    EXPECT_EQ(cache.get_string("limit", ""), "-20");
    cache.set_string("limit", "abc");
    EXPECT_EQ(cache.get_int("limit", -1), 0);
}

TEST(pref_cache, replaces_the_transfer_list_and_hands_out_copies) {
    pref_cache cache;
    cache.set_transfer_list({{u"a", {.size = 7}}});
    const transfer_list before = cache.get_transfer_list();
    cache.set_transfer_list({});
    EXPECT_TRUE(cache.get_transfer_list().empty());
    EXPECT_TRUE(before.contains(u"a"));
}

TEST(ini_file, reads_whole_values_and_only_while_it_is_open) {
    const scratch_folder folder;
    const std::string proxy = "2;" + std::string(255, 'h') + ";80;user; \"pass;word\" ;0;";
    ini_file file;
    EXPECT_FALSE(file.write_string("proxy_info", "lost"));
    file.open(file_path::from_utf8(folder.path("info.dat")), "config");
    EXPECT_EQ(file.find("proxy_info"), std::nullopt);
    EXPECT_TRUE(file.write_string("proxy_info", proxy));
    EXPECT_EQ(file.read_string("proxy_info", "none"), proxy);
    file.close();
    EXPECT_EQ(file.read_string("proxy_info", "none"), "none");
}

TEST(ini_file, is_private_when_new_and_when_rewritten) {
    const scratch_folder folder;
    folder.write("old.dat", "[config]\r\nkey=1\r\n");
    fs::permissions(folder.native() / "old.dat", fs::perms(0664));
    for (const char* name : {"new.dat", "old.dat"}) {
        ini_file file;
        file.open(file_path::from_utf8(folder.path(name)), "config");
        EXPECT_TRUE(file.write_string("key", "2"));
        EXPECT_EQ(fs::status(folder.native() / name).permissions(), fs::perms(0600)) << name;
    }
}

TEST(product_key, gives_the_default_channel_only_while_it_is_missing) {
    using platform::registry_key;
    constexpr auto machine = platform::registry_root::local_machine;
    const registry_key first(machine, "SOFTWARE\\Norvek Network\\Norvek");
    const registry_key second(machine, "SOFTWARE\\Wow6432Node\\Norvek Network\\Norvek");
    EXPECT_EQ(read_channel(), "10001");
    EXPECT_EQ(read_product_reg_value("Version"), "");

    EXPECT_TRUE(second.create() && second.write_text("Channel", "7"));
    EXPECT_EQ(read_channel(), "7");

    EXPECT_TRUE(first.create() && first.write_text("Version", "1.2") && first.write_text("", "default"));
    EXPECT_EQ(read_channel(), "");
    EXPECT_EQ(read_product_reg_value("Version"), "1.2");
    EXPECT_EQ(read_product_reg_value(""), "");
    EXPECT_TRUE(first.write_text("Version", std::string(65, '1')));
    EXPECT_EQ(read_product_reg_value("Version"), "");
    EXPECT_TRUE(registry_key(machine, "SOFTWARE").delete_tree());
}

} // namespace
} // namespace halvesta
