#include "platform/settings/profile.h"

#include "platform/error.h"
#include "support/enforced_permissions.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <thread>

using testing::ElementsAre;
using testing::IsEmpty;

namespace platform {
namespace {

class profile : public testing::Test {
protected:
    std::string content(const std::string& name = "a.ini") const {
        return content_on_disk(folder_.native() / name);
    }

    scratch_folder folder_;
    const std::string path_ = folder_.path("a.ini");
};

constexpr std::string_view sample = "; settings of a test\r\n"
                                    "lost=before any section\r\n"
                                    "[Env]\r\n"
                                    "  user name = \t Jo = Ann  \r\n"
                                    ";user name=nobody\r\n"
                                    "quoted=\"  two words \"\r\n"
                                    "single='x'\r\n"
                                    "half=\"x\r\n"
                                    "empty=\r\n"
                                    "no equals sign\r\n"
                                    "QUOTED=second\r\n"
                                    "\r\n"
                                    "[ numbers ]\r\n"
                                    "low=-12 apples\r\n"
                                    "high=4294967295\r\n"
                                    "text=abc\r\n"
                                    "[env]\r\n"
                                    "late=1";

TEST_F(profile, reads_single_values) {
    folder_.write("a.ini", sample);
    const struct {
        std::string_view section, key;
        std::optional<std::string> value;
    } cases[] = {
        {"env", "User Name", "Jo = Ann"},
        {"ENV", "quoted", "  two words "},
        {"Env", "single", "x"},
        {"Env", "half", "\"x"},
        {"Env", "empty", ""},
        {"Env", "missing", std::nullopt},
        {"Env", "lost", std::nullopt},
        {"Env", "no equals sign", std::nullopt},
        {"numbers", "empty", std::nullopt},
        {"nowhere", "empty", std::nullopt},
    };
    for (const auto& [section, key, value] : cases)
        EXPECT_EQ(read_profile(path_, section, key), value) << key;

    EXPECT_EQ(read_profile_int(path_, "numbers", "low", 7), -12);
    EXPECT_EQ(read_profile_int(path_, "numbers", "high", 7), -1);
    EXPECT_EQ(read_profile_int(path_, "numbers", "text", 7), 0);
    EXPECT_EQ(read_profile_int(path_, "numbers", "missing", 7), 7);
    EXPECT_EQ(read_profile_int(path_, "env", "empty", 7), 0);
}

TEST_F(profile, reads_whole_sections) {
    folder_.write("a.ini", sample);
    EXPECT_THAT(profile_sections(path_), ElementsAre("Env", "numbers", "env"));
    EXPECT_THAT(profile_section(path_, "env"),
                ElementsAre("user name=Jo = Ann", "quoted=\"  two words \"", "single='x'", "half=\"x",
                            "empty=", "no equals sign", "QUOTED=second"));
    EXPECT_THAT(profile_section(path_, "nowhere"), IsEmpty());
    EXPECT_THAT(profile_sections(folder_.path("missing.ini")), IsEmpty());
}

TEST_F(profile, cuts_values_between_characters) {
    folder_.write("a.ini", "[a]\nk=ab\u4E2D\n");
    EXPECT_EQ(read_profile(path_, "a", "k", 5), "ab\u4E2D");
    EXPECT_EQ(read_profile(path_, "a", "k", 4), "ab");
    EXPECT_EQ(read_profile(path_, "a", "k", 1), "a");
}

TEST_F(profile, writes_one_line_and_keeps_the_rest) {
    const struct {
        std::string_view before, section, key, value, after;
    } cases[] = {
        {"", "a", "k", "1", "[a]\r\nk=1\r\n"},
        {"[a]\r\nK = old ; odd\r\n\r\n[b]", "A", "k", "new", "[a]\r\nK=new\r\n\r\n[b]"},
        {"[a]\r\nj=1\r\n\r\n; on b\r\n[b]\r\n", "a", "k", "2", "[a]\r\nj=1\r\nk=2\r\n\r\n; on b\r\n[b]\r\n"},
        {"[a]", "a", "k", "", "[a]\r\nk="},
        {"; x\n[a]\nk=1\n", "a", "l", "2", "; x\n[a]\nk=1\nl=2\n"},
        {"junk", "a", "k", "1", "junk\r\n[a]\r\nk=1\r\n"},
        {"\xEF\xBB\xBF[a]\r\n", "a", "k", "1", "\xEF\xBB\xBF[a]\r\nk=1\r\n"},
        {"[a]\r\nx=\xFF\xD6\r\nk=1\r\n", "a", "k", "2", "[a]\r\nx=\xFF\xD6\r\nk=2\r\n"},
    };
    for (const auto& [before, section, key, value, after] : cases) {
        folder_.write("a.ini", before);
        EXPECT_TRUE(write_profile(path_, section, key, value));
        EXPECT_EQ(content(), after);
        EXPECT_EQ(read_profile(path_, section, key), value);
    }
}

TEST_F(profile, writes_all_values_of_a_set_or_none) {
    folder_.write("a.ini", "[a]\r\nk=1\r\n");
    const profile_value set[] = {{"k", "2"}, {"new", "3"}, {"K", "4"}},
                        unsafe[] = {{"k", "5"}, {"l", "6\nm=7"}};
    EXPECT_TRUE(write_profile(path_, "a", set));
    EXPECT_EQ(content(), "[a]\r\nk=4\r\nnew=3\r\n");
    EXPECT_FALSE(write_profile(path_, "a", unsafe));
    EXPECT_EQ(content(), "[a]\r\nk=4\r\nnew=3\r\n");
}

TEST_F(profile, keeps_utf16_files_in_utf16) {
    const auto utf16 = [](std::u16string_view text) {
        return "\xFF\xFE" + std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
    };
    folder_.write("a.ini", "\xFF\xFE");
    EXPECT_TRUE(write_profile(path_, "a", "name", "\u4E2D\U0001F600"));
    EXPECT_TRUE(write_profile(path_, "a", "\u010A", "1")); // its bytes hold a line feed
    EXPECT_EQ(content(), utf16(u"[a]\r\nname=\u4E2D\U0001F600\r\n\u010A=1\r\n"));
    EXPECT_TRUE(write_profile(path_, "a", "NAME", "x"));
    EXPECT_EQ(content(), utf16(u"[a]\r\nname=x\r\n\u010A=1\r\n"));
    EXPECT_EQ(read_profile(path_, "a", "\u010A"), "1");
}

TEST_F(profile, refuses_to_write_further_lines) {
    folder_.write("a.ini", "[a]\r\n");
    EXPECT_FALSE(write_profile(path_, "a", "k", "1\r\n[admin]"));
    EXPECT_EQ(last_error(), invalid_parameter);
    EXPECT_EQ(content(), "[a]\r\n");
    EXPECT_FALSE(write_profile(folder_.path(), "a", "k", "1")); // what cannot be read is not replaced
    EXPECT_FALSE(write_profile(folder_.path("missing\\a.ini"), "a", "k", "1"));
    EXPECT_EQ(last_error(), path_not_found);
}

TEST_F(profile, replaces_the_file_and_keeps_what_it_was) {
    folder_.write("real/a.ini", "[a]\r\nk=1\r\n");
    const auto real = folder_.native() / "real/a.ini";
    chmod(real.c_str(), 0640);
    std::filesystem::create_symlink("real/a.ini", folder_.native() / "a.ini");
    std::ifstream reader(real); // sees the old file, whole

    EXPECT_TRUE(write_profile(path_, "a", "k", "2"));
    EXPECT_TRUE(std::filesystem::is_symlink(folder_.native() / "a.ini"));
    EXPECT_EQ(content("real/a.ini"), "[a]\r\nk=2\r\n");
    EXPECT_EQ(std::filesystem::status(real).permissions(), std::filesystem::perms(0640));
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(reader), {}), "[a]\r\nk=1\r\n");
    EXPECT_THAT(names_on_disk(folder_.native() / "real"), ElementsAre("a.ini"));
}

TEST_F(profile, loses_nothing_between_two_writers) {
    const auto write = [this](const std::string& key) {
        for (int i = 0; i < 20; ++i) EXPECT_TRUE(write_profile(path_, "a", key + std::to_string(i), "1"));
    };
    std::thread other(write, "other");
    write("mine");
    other.join();
    EXPECT_EQ(profile_section(path_, "a").size(), 40u);
}

TEST(read_only_profile, loses_nothing_between_writers_either) {
    const small_volume volume("tmpfs"); // fast enough for the writers to collide
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const std::string path = volume.path("a.ini");
    ASSERT_TRUE(write_profile(path, "a", "old", "1"));
    std::filesystem::permissions(volume.native() / "a.ini", std::filesystem::perms::owner_read);
    std::vector<std::thread> writers;
    for (const char* const key : {"b", "c", "d", "e", "f", "g"})
        writers.emplace_back([&path, key] {
            const enforced_permissions plain;
            for (int i = 0; i < 100; ++i) EXPECT_TRUE(write_profile(path, "a", key, std::to_string(i)));
        });
    for (std::thread& writer : writers) writer.join();
    EXPECT_EQ(profile_section(path, "a").size(), 7u);
}

} // namespace
} // namespace platform
