#include "plugin_support/files/files.h"

#include "platform/error.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/files/file_ex.h"
#include "support/failure_of.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

namespace plugin_support {
namespace {

std::string content_of(const std::string& path) {
    file_ex file(path, file_ex::read_only);
    std::string content(file.length(), ' ');
    file.read_all(content.data(), content.size());
    return content;
}

TEST(exceptions, carry_their_code_in_the_text) {
    const file_exception refused("remove file error", 5);
    EXPECT_EQ(refused.code(), 5);
    EXPECT_STREQ(refused.what(), "remove file error, error code: 5");
    EXPECT_STREQ(refused.std::runtime_error::what(), "remove file error");
    EXPECT_STREQ(file_exception("no code").what(), "no code, error code: 0");
    EXPECT_STREQ(socket_exception("connect", -1).what(), "connect, error code: 4294967295");
}

TEST(file_ex, transfers_from_its_position_on) {
    const scratch_folder folder;
    file_ex file(folder.path("a"), file_ex::create_new);
    file.write_all("0123456789", 10);
    EXPECT_EQ(file.write("ab", 2), 2);
    EXPECT_EQ(file.write("", 0), 0);
    EXPECT_EQ(file.position(), 12);

    char read[8] = {};
    file.seek(9);
    EXPECT_EQ(file.read(read, sizeof read), 3);
    EXPECT_STREQ(read, "9ab");
    EXPECT_EQ(file.read(read, sizeof read), 0);
    EXPECT_EQ(failure_of<file_exception>([&] { file.read_all(read, 1); }),
              "while read file, only success read part data, error code: 38");

    file.set_length(5);
    EXPECT_EQ(file.position(), 5);
    EXPECT_EQ(file.length(), 5);
    file.flush();

    file_ex other;
    other.attach(file.detach());
    EXPECT_EQ(other.position(), 0);
    EXPECT_EQ(other.length(), 5);
    EXPECT_EQ(failure_of<file_exception>([&] { file.length(); }), "get file length error, error code: 6");
}

TEST(file_ex, opens_in_four_modes) {
    const scratch_folder folder;
    const std::string path = folder.path("a");
    EXPECT_EQ(failure_of<file_exception>([&] { file_ex(path, file_ex::open_existing); }),
              "open file:" + path + " error , error code: 2");
    EXPECT_EQ(failure_of<file_exception>([] { file_ex(u"C:\\missing", file_ex::read_only); }),
              "open file: error , error code: 2");

    folder.write("a", "content");
    EXPECT_THAT(failure_of<file_exception>([&] { file_ex(path, file_ex::create_new); }),
                testing::EndsWith("error code: 80"));
    file_ex(path, file_ex::open_existing).write_all("C", 1);
    EXPECT_EQ(content_of(path), "Content");
    EXPECT_THAT(failure_of<file_exception>([&] { file_ex(path, file_ex::read_only).write_all("x", 1); }),
                testing::StartsWith("write file error"));
    file_ex(path, file_ex::create_always);
    EXPECT_EQ(content_of(path), "");
}

TEST(files, are_found_by_name_or_pattern) {
    const scratch_folder folder;
    folder.write("folder/b.txt", "four");
    folder.write("folder/c.txt");
    folder.write("folder/[?].md", "12");
    folder.write("folder/[a].md", "1");

    const struct {
        const char* name;
        std::int64_t size; // -1: not found
    } cases[] = {
        {"folder\\b.txt", 4},  {"FOLDER\\B.TXT", 4},  {"folder\\*.txt", 4}, {"folder\\?.txt", 4},
        {"folder\\a.txt", -1}, {"folder\\*.exe", -1}, {"missing\\*", -1},   {"folder\\[?].md", 2},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(get_file_size_by_name(folder.path(c.name)), c.size) << c.name;
        EXPECT_EQ(file_exists(folder.path(c.name)), c.size >= 0) << c.name;
        EXPECT_EQ(file_exists_w(platform::to_utf16(folder.path(c.name))), c.size >= 0) << c.name;
    }
    EXPECT_TRUE(file_exists(folder.path("folder\\")));
    EXPECT_TRUE(is_directory(folder.path("folder\\")));
    EXPECT_FALSE(is_directory(folder.path("folder\\b.txt")));
    EXPECT_FALSE(create_directory(folder.path("folder")));
}

TEST(files, are_copied_renamed_and_deleted) {
    const scratch_folder folder;
    const std::string a = folder.path("a"), b = folder.path("b"), c = folder.path("c");
    folder.write("a", "new");
    folder.write("b", "old");

    EXPECT_TRUE(copy_file(a, b, false));
    EXPECT_EQ(content_of(b), "old");
    EXPECT_TRUE(copy_file(a, b, true));
    EXPECT_EQ(content_of(b), "new");
    EXPECT_TRUE(copy_file(a, folder.path("?"), false)) << "a name here, not a pattern that others match";
    EXPECT_EQ(content_of(folder.path("?")), "new");

    EXPECT_EQ(failure_of<file_exception>([&] { rename_file(a, b); }),
              "rename file error, old name is: " + a + " new name is: " + b + ", error code: 183");
    EXPECT_EQ(failure_of<file_exception>([&] { rename_file_w(u"C:\\missing", u"C:\\c"); }),
              "rename file error, old name is:  new name is: , error code: 2");
    rename_file(a, c);
    EXPECT_FALSE(file_exists(a));
    EXPECT_EQ(content_of(c), "new");

    delete_file(c);
    EXPECT_EQ(failure_of<file_exception>([&] { delete_file(c); }), "remove file error, error code: 2");
    EXPECT_EQ(failure_of<file_exception>([&] { copy_file(c, a, false); }),
              "copy file error, source name is: " + c + " dest name is: " + a + ", error code: 2");
}

} // namespace
} // namespace plugin_support
