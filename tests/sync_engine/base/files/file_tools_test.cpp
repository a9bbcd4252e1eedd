/*
 * Exercises helpers that combine path text with work on the disk: measuring folders, deleting
 * empty ones, copying, replacing and making temporary entries. Each test prepares its own scratch
 * folder, and several check the outcome with std::filesystem, so that a helper is not judged by
 * its own library alone. Steps within a test build on each other, for example when a replaced file
 * is later expected to be gone.
 */
#include "sync_engine/base/files/file_tools.h"

#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace halvesta::file_util {
namespace {

namespace fs = std::filesystem;

file_path path(const std::string& text) {
    return file_path::from_utf8(text);
}

TEST(file_tools, work_on_paths) {
    const scratch_folder scratch;
    EXPECT_EQ(directory_of(path("C:\\a\\b")), path("C:\\a"));
    // Here only the text after the last separator goes, so the result is "C:\a", where dir_name of
    // file_path would give "C:\".
    EXPECT_EQ(directory_of(path("C:\\a\\")), path("C:\\a"));
    // Case is ignored in every name here, not just in the drive letter as is_parent_of does.
    EXPECT_TRUE(path_lies_under(path("C:\\a"), path("c:\\A\\x\\..\\b")));
    EXPECT_FALSE(path_lies_under(path("C:\\a"), path("C:\\ab")));
    file_path folder = path(scratch.path());
    // The second call finds the separator already there and must not add another.
    EXPECT_TRUE(ensure_trailing_separator(folder) && ensure_trailing_separator(folder));
    EXPECT_EQ(folder, path(scratch.path() + '\\'));
    // Just the part after the last dot counts, where extension of file_path gives ".tar.gz". Dots
    // in folder names do not matter.
    EXPECT_EQ(extension_without_dot(path("a.b\\c.tar.gz")), u"gz");
    EXPECT_EQ(extension_without_dot(path("a.b\\c")), u"");
    EXPECT_EQ(insert_before_last_dot(u"a.b\\c.d", u"1"), u"a.b\\c1.d");
    EXPECT_EQ(insert_before_last_dot(u"a.b\\c", u"1"), u"a.b\\c1");
}

TEST(file_tools, measure_folders) {
    const scratch_folder scratch;
    scratch.write("a.txt", "12345");
    scratch.write("b.doc", "123");
    scratch.write("c/d.txt", "1");
    // The target is relative to the folder c, so the link leads to the 5 bytes of a.txt. Following
    // it would make the total 14 instead of 5 + 3 + 1 = 9.
    fs::create_symlink("../a.txt", scratch.native() / "c/link");
    const file_path folder = path(scratch.path());
    EXPECT_EQ(compute_directory_size(folder), 9);
    // Looks at the folder itself and not below it, so c/d.txt does not add its byte. The count
    // that follows likewise covers just a.txt, b.doc and c.
    EXPECT_EQ(compute_files_size(folder, u"*.txt"), 5);
    EXPECT_EQ(count_entries_created_since(folder, time_now() - 60 * microseconds_per_second), 3);
    EXPECT_EQ(count_entries_created_since(folder, time_now() + 60 * microseconds_per_second), 0);
}

TEST(file_tools, delete_only_empty_folders) {
    const scratch_folder scratch;
    fs::create_directories(scratch.native() / "empty");
    // The backslash belongs to the file's own name, which a path with backslash separators cannot
    // express. The folder must still count as filled, or its content would be lost.
    scratch.write("hidden/back\\slash");
    std::int32_t code = 7;
    // The first round deletes the folder and the second finds nothing. A missing folder counts as
    // empty, and deleting it as done.
    for (const char* name : {"empty", "empty", "missing\\empty"}) {
        EXPECT_TRUE(is_directory_empty(path(scratch.path(name))));
        EXPECT_TRUE(delete_empty_directory(path(scratch.path(name)), code));
    }
    EXPECT_FALSE(is_directory_empty(path(scratch.path("hidden"))));
    EXPECT_FALSE(delete_empty_directory(path(scratch.path("hidden")), code));
    EXPECT_EQ(code, folder_not_empty);
    EXPECT_TRUE(fs::exists(scratch.native() / "hidden/back\\slash"));
    scratch.write("file");
    EXPECT_FALSE(delete_empty_directory(path(scratch.path("file")), code));
    EXPECT_NE(code, 0);
}

TEST(file_tools, change_files) {
    const scratch_folder scratch;
    scratch.write("a", "new");
    scratch.write("b", "old");
    EXPECT_TRUE(copy_file(path(scratch.path("a")), path(scratch.path("b"))));
    EXPECT_EQ(fs::file_size(scratch.native() / "b"), 3);
    EXPECT_TRUE(touch_file(path(scratch.path("b")), unix_epoch_time()));
    time_value written = 0;
    EXPECT_TRUE(get_last_modified(path(scratch.path("b")), written));
    EXPECT_EQ(written, unix_epoch_time());
    // The target comes first and the source second. A missing source must not leave an empty
    // target behind.
    EXPECT_FALSE(replace_file(path(scratch.path("c")), path(scratch.path("missing"))));
    EXPECT_FALSE(fs::exists(scratch.native() / "c"));
    EXPECT_TRUE(replace_file(path(scratch.path("a")), path(scratch.path("b"))));
    EXPECT_FALSE(fs::exists(scratch.native() / "b"));
    EXPECT_TRUE(path_is_writable(path(scratch.path("a"))) && path_is_writable(path(scratch.path())));
    EXPECT_FALSE(path_is_writable(path(scratch.path("b"))));
    calendar_time created;
    EXPECT_TRUE(get_local_creation_time(path(scratch.path("a")), created));
    EXPECT_GE(created.year, 2020);
}

TEST(file_tools, make_temporary_files_and_folders) {
    const scratch_folder scratch;
    file_path file, folder, other;
    EXPECT_TRUE(create_temp_file_in_dir(path(scratch.path()), file));
    EXPECT_TRUE(create_temp_dir_in_dir(path(scratch.path()), u"x", folder));
    EXPECT_TRUE(create_temp_dir_in_dir(path(scratch.path()), u"x", other));
    EXPECT_TRUE(path_exists(file) && directory_exists(folder) && directory_exists(other));
    EXPECT_NE(folder, other);
    EXPECT_FALSE(create_temp_file_in_dir(path(scratch.path("missing")), file));

    // These two are given no parent folder, so the test deletes what they made itself.
    EXPECT_TRUE(create_temp_file(file) && create_new_temp_dir(u"norvek", folder));
    EXPECT_TRUE(shell_delete(file, false) && shell_delete(folder, true));
    EXPECT_TRUE(get_data_folder(folder, true));
    EXPECT_TRUE(folder.utf8().ends_with("\\Norvek Network\\Norvek"));
}

} // namespace
} // namespace halvesta::file_util
