#include "platform/settings/registry.h"

#include "platform/error.h"
#include "support/enforced_permissions.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>
#include <list>

namespace platform {
namespace {

namespace fs = std::filesystem;

registry_key user_key(std::string_view path) {
    return {registry_root::current_user, path};
}

class registry : public testing::Test {
protected:
    ~registry() override { fs::remove_all(folder_); }

    const fs::path folder_ = fs::path(std::getenv("HOME")) / ".config/Norvek Network/Norvek";
    const fs::path file_ = folder_ / "registry.json";
    const registry_key key_ = user_key("Software\\Maker\\Product");
};

TEST_F(registry, holds_texts_and_numbers_under_names_in_any_case) {
    EXPECT_FALSE(key_.exists());
    EXPECT_FALSE(key_.write_text("Name", "early"));
    EXPECT_EQ(last_error(), file_not_found);

    const std::string awkward(" \"云\"\\\n\0=", 10);
    ASSERT_TRUE(key_.create());
    EXPECT_TRUE(key_.write_text("", "default"));
    EXPECT_TRUE(key_.write_text("Name", awkward));
    EXPECT_TRUE(key_.write_text("Flags", "a text at first"));
    EXPECT_TRUE(key_.write_number("FLAGS", 0xF8800148));
    EXPECT_FALSE(key_.write_text("Name", "\xFF"));
    EXPECT_EQ(last_error(), invalid_parameter);

    const registry_key same = user_key("\\SOFTWARE\\\\maker\\product\\");
    EXPECT_TRUE(same.create());
    EXPECT_EQ(same.read_text(""), "default");
    EXPECT_EQ(same.read_text("name"), awkward);
    EXPECT_EQ(same.read_number("flags"), 0xF8800148);
    EXPECT_EQ(same.read_text("flags"), std::nullopt);
    EXPECT_TRUE(same.delete_value("NAME"));
    EXPECT_FALSE(same.delete_value("NAME"));
    EXPECT_EQ(key_.read_text("Name"), std::nullopt);

    EXPECT_FALSE(registry_key(registry_root::local_machine, "Software\\Maker\\Product").exists());
    EXPECT_TRUE(registry_key(registry_root::classes_root, "AppID").create());
    EXPECT_TRUE(user_key("Software\\Classes\\AppID").exists());
    EXPECT_EQ(fs::status(file_).permissions(), fs::perms(0600));
}

TEST_F(registry, deletes_a_subtree_and_keeps_its_empty_parents_and_its_neighbours) {
    for (const char* path : {"A\\B\\C\\D", "A\\BC", "E\\F"}) ASSERT_TRUE(user_key(path).create());
    EXPECT_THAT(user_key("a").subkeys(), testing::ElementsAre("B", "BC"));
    EXPECT_THAT(user_key("E\\F").subkeys(), testing::IsEmpty());
    EXPECT_TRUE(user_key("a\\b").delete_tree());
    EXPECT_TRUE(user_key("e\\f").delete_tree());
    EXPECT_FALSE(user_key("a\\b").delete_tree());
    for (const char* path : {"A\\B", "A\\B\\C\\D", "E\\F"}) EXPECT_FALSE(user_key(path).exists()) << path;
    for (const char* path : {"A", "A\\BC", "E"}) EXPECT_TRUE(user_key(path).exists()) << path;
}

TEST_F(registry, sets_a_damaged_file_aside_at_the_next_change) {
    ASSERT_TRUE(key_.create());
    for (const char* damaged : {"", "{\"cut", "[]", R"({"k": 1})", R"({"k": {"v": 4294967296}})"}) {
        std::ofstream(file_) << damaged;
        EXPECT_FALSE(key_.exists());
        EXPECT_EQ(last_error(), registry_corrupt) << damaged;
        EXPECT_TRUE(key_.create());
        EXPECT_TRUE(key_.exists());
        EXPECT_EQ(content_on_disk(folder_ / "registry.json.bad"), damaged);
    }
}

TEST_F(registry, keeps_a_file_that_it_cannot_read) {
    ASSERT_TRUE(key_.create());
    fs::permissions(file_, fs::perms::none);
    {
        const enforced_permissions unprivileged;
        EXPECT_FALSE(user_key("Other").create());
        EXPECT_EQ(last_error(), access_denied);
    }
    fs::permissions(file_, fs::perms::owner_read);
    EXPECT_TRUE(key_.exists());
}

// The other process of the next test: adds values to a key of its own, and reports each.
TEST(registry_writer, DISABLED_writes) {
    const char* const name = std::getenv("REGISTRY_WRITER");
    if (!name) GTEST_SKIP() << "started by another test";
    const registry_key key = user_key(name);
    ASSERT_TRUE(key.create());
    for (std::uint32_t i = 0; i < 100; ++i) {
        ASSERT_TRUE(key.write_number(std::to_string(i), i));
        std::printf("wrote %u.\n", i);
        std::fflush(stdout);
    }
}

TEST_F(registry, loses_no_value_when_processes_write_at_once_and_are_killed) {
    const std::string names[] = {"one", "two", "three"};
    {
        std::list<running_program> writers;
        for (const std::string& name : names)
            writers.emplace_back("env REGISTRY_WRITER=" + name + ' ' +
                                 fs::read_symlink("/proc/self/exe").string() +
                                 " --gtest_also_run_disabled_tests --gtest_filter='registry_writer.*'");
        for (running_program& writer : writers) {
            ASSERT_NE(writer.find_line("wrote 9."), "");
            writer.kill_now();
        }
    }
    EXPECT_TRUE(key_.create());
    for (const std::string& name : names)
        for (std::uint32_t i = 0; i <= 9; ++i)
            EXPECT_EQ(user_key(name).read_number(std::to_string(i)), i) << name;
    EXPECT_THAT(names_on_disk(folder_), testing::ElementsAre("registry.json"));
}

} // namespace
} // namespace platform
