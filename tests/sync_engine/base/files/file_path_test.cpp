/*
 * Checks how paths are split, joined, compared and rewritten as UTF-16 text, using literal paths
 * that need not exist on any disk. Both slashes separate names on input, while separators that are
 * added come out as backslashes. Splitting and joining run through tables of input and expected
 * text, and the other tests check single cases, including the empty results that stand for a
 * request that makes no sense.
 */
#include "sync_engine/base/files/file_path.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

file_path path(std::u16string_view text) {
    return file_path(std::u16string(text));
}

TEST(file_path, takes_paths_apart) {
    // Absolute means a drive letter followed by a separator, or two leading separators; "\a",
    // "C:a" and "1:\a" are not. A trailing separator is dropped before splitting, so "C:\a\" gives
    // the folder "C:\" and the name "a". Exactly two leading separators survive as a root, while
    // three shrink to one.
    const struct {
        // An extension may span two dots, as in ".TAR.GZ", but "f.longer.gz" and "f..gz" yield
        // only ".gz". A leading dot counts, so ".profile" is all extension.
        std::u16string text, folder, name, extension;
        bool absolute;
    } cases[] = {
        {u"", u".", u"", u"", false},
        {u".", u".", u".", u"", false},
        {u"..", u".", u"..", u"", false},
        {u"a", u".", u"a", u"", false},
        {u"a\\", u".", u"a", u"", false},
        {u"\\", u"\\", u"\\", u"", false},
        {u"\\\\", u"\\\\", u"\\\\", u"", true},
        {u"\\\\\\", u"\\", u"\\", u"", true},
        {u"\\\\a", u"\\\\", u"a", u"", true},
        {u"\\a", u"\\", u"a", u"", false},
        {u"C:", u"C:", u"", u"", false},
        {u"C:\\", u"C:\\", u"\\", u"", true},
        {u"C:a", u"C:", u"a", u"", false},
        {u"C:\\a\\", u"C:\\", u"a", u"", true},
        {u"C:\\\\a", u"C:\\\\", u"a", u"", true},
        {u"c:/a/b/", u"c:/a", u"b", u"", true},
        {u"1:\\a", u"1:", u"a", u"", false},
        {u"x.TAR.GZ", u".", u"x.TAR.GZ", u".TAR.GZ", false},
        {u"f.longer.gz", u".", u"f.longer.gz", u".gz", false},
        {u"f..gz", u".", u"f..gz", u".gz", false},
        {u".profile", u".", u".profile", u".profile", false},
        {u"d.x\\y.gz", u"d.x", u"y.gz", u".gz", false},
    };
    for (const auto& each : cases) {
        const file_path tested(each.text);
        SCOPED_TRACE(tested.utf8());
        EXPECT_EQ(tested.dir_name().text(), each.folder);
        EXPECT_EQ(tested.base_name().text(), each.name);
        EXPECT_EQ(tested.extension(), each.extension);
        EXPECT_EQ(tested.is_absolute(), each.absolute);
    }
}

TEST(file_path, joins_with_one_separator) {
    // Separators at the end of the folder are replaced by one backslash, so "a//" and "b" give
    // "a\b". After a bare "C:" none is added, because "C:\a" would name a different place than
    // "C:a".
    const struct {
        std::u16string folder, component, joined;
    } cases[] = {
        {u".", u"a", u"a"},      {u"", u"a", u"a"}, {u"C:", u"a", u"C:a"},     {u"C:\\", u"a", u"C:\\a"},
        {u"a//", u"b", u"a\\b"}, {u"a", u"", u"a"}, {u"\\\\", u"a", u"\\\\a"}, {u"C:\\a", u"b", u"C:\\a\\b"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(file_path(each.folder).append(each.component).text(), each.joined);
    // The two UTF-8 bytes of the letter become one UTF-16 unit, so the input is decoded and not
    // widened byte by byte.
    EXPECT_EQ(path(u"a").append_ascii("ü").text(), u"a\\ü");
}

TEST(file_path, compares_only_the_drive_in_any_case) {
    EXPECT_TRUE(path(u"C:\\a") == path(u"c:\\a"));
    for (const std::u16string other : {u"C:\\A", u"C:/a", u"C:\\a\\", u"D:\\a"})
        EXPECT_FALSE(path(u"C:\\a") == file_path(other));
    EXPECT_EQ(compare_paths_ignore_case(u"a\\B", u"A\\b"), 0);
    EXPECT_EQ(compare_paths_ignore_case(u"a", u"Ab"), -1);
    EXPECT_EQ(compare_paths_ignore_case(u"b", u"Ab"), 1);
}

TEST(file_path, lists_its_names_from_the_root_on) {
    // The drive and the root separators are elements of their own, and a doubled root stays
    // doubled.
    EXPECT_THAT(path(u"C:\\a\\b").components(), ElementsAre(u"C:", u"\\", u"a", u"b"));
    EXPECT_THAT(path(u"C:\\\\").components(), ElementsAre(u"C:", u"\\\\"));
    EXPECT_THAT(path(u"\\\\srv\\x").components(), ElementsAre(u"\\\\", u"srv", u"x"));
    EXPECT_THAT(path(u"a\\..\\b").components(), ElementsAre(u"a", u"..", u"b"));
    EXPECT_THAT(path(u".").components(), IsEmpty());
    EXPECT_THAT(path(u"").components(), IsEmpty());
    // The root keeps the slash it was written with, while the names after it are joined again by
    // single backslashes.
    EXPECT_EQ(path(u"c:/a//b/").rebuild().text(), u"c:/a\\b");
    EXPECT_TRUE(path(u"a\\..").references_parent());
    EXPECT_FALSE(path(u"a\\..b").references_parent());
}

TEST(file_path, knows_what_lies_below_it) {
    const file_path parent(u"C:\\a");
    for (const std::u16string child : {u"c:\\a\\b", u"C:\\a\\b\\c"})
        EXPECT_TRUE(parent.is_parent_of(file_path(child)));
    // A shared beginning is not enough, as "C:\ab" shows, and a path is not its own parent. Beyond
    // the drive letter, case counts.
    for (const std::u16string other : {u"C:\\ab", u"C:\\A\\b", u"C:\\a", u"C:\\", u"D:\\a\\b", u"a\\b"})
        EXPECT_FALSE(parent.is_parent_of(file_path(other)));
    EXPECT_FALSE(file_path().is_parent_of(parent));

    // The part below the parent is appended to what the target already holds, without its leading
    // separator. In contrast, remove_prefix only cuts the text and leaves that separator in place.
    file_path joined(u"X:\\");
    EXPECT_TRUE(parent.append_relative_path(path(u"c:\\a\\b\\c"), &joined));
    EXPECT_EQ(joined.text(), u"X:\\b\\c");
    EXPECT_EQ(path(u"C:\\a\\b").remove_prefix(parent).text(), u"\\b");
    EXPECT_EQ(path(u"C:\\b").remove_prefix(parent).text(), u"C:\\b");
}

TEST(file_path, rewrites_texts) {
    EXPECT_EQ(path(u"//a/b").to_backslashes().text(), u"\\\\a\\b");
    EXPECT_EQ(path(u"//a/b").to_relative_backslashes().text(), u"\\a\\b");
    // Only ASCII letters change, so the umlaut keeps its case.
    EXPECT_EQ(path(u"ÄB\\c").to_lower().text(), u"Äb\\c");

    EXPECT_EQ(path(u"a\\b.tar.gz").insert_before_extension(u"_1").text(), u"a\\b_1.tar.gz");
    EXPECT_EQ(path(u"a\\b.").insert_before_extension_ascii("_1").text(), u"a\\b_1.");
    // Without a name that can carry an extension, as in "C:" or "a\..", the result is an empty
    // path.
    EXPECT_EQ(path(u"C:").insert_before_extension(u"_1").text(), u"");
    EXPECT_EQ(path(u"x.tar.gz").replace_extension(u"zip").text(), u"x.zip");
    EXPECT_EQ(path(u"x.tar.gz").replace_extension(u".").text(), u"x");
    EXPECT_EQ(path(u"a\\..").replace_extension(u"zip").text(), u"");
    EXPECT_EQ(path(u".profile").remove_extension().text(), u"");
    EXPECT_TRUE(path(u"a.TXT").matches_extension(u".txt"));
}

} // namespace
} // namespace halvesta
