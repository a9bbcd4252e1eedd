/*
 * Checks the functions that work on the text of a path and need no file on disk: the key that a
 * path is stored under, the names and paths that are kept out of the sync, and the translation
 * between local paths and the service's.
 */
#include "sync_engine/base/numbers.h"
#include "sync_engine/state/paths/path_filter.h"
#include "sync_engine/state/paths/path_key.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <gtest/gtest.h>

#include <set>

namespace halvesta {
namespace {

TEST(path_key, folds_a_to_z_and_no_other_character) {
    // A journal that is stored already has this key.
    EXPECT_EQ(hex_encode(make_path_key(u"/").bytes()), "6b92bb2c65a19276df9388e936ccd25c");
    EXPECT_EQ(make_path_key(u"/Docs/A.TXT"), make_path_key(u"/docs/a.txt"));
    // The empty path gives a key that tests as false, unlike the root "/".
    EXPECT_FALSE(make_path_key(u""));
    std::set<path_key> keys;
    // The counter is wider than the character: a 16-bit one would wrap from 0xFFFF to 0 and the
    // loop would not end.
    for (char32_t c = 1; c <= 0xFFFF; ++c) {
        const char16_t path[] = {u'/', static_cast<char16_t>(c)};
        keys.insert(make_path_key({path, 2}));
    }
    // Of 65,535 characters the 26 capitals A to Z share their keys with the small letters, which
    // leaves 65,509.
    EXPECT_EQ(keys.size(), 0xFFFF - 26);
}

TEST(path_filter, knows_the_names_that_are_never_synced) {
    // "desktop.ini" and its like must match as a whole but in any case, while "download.fcg"
    // counts as an ending.
    for (const char16_t* name : {u"DESKTOP.INI", u"Thumbs.DB", u"pagefile.sys", u".Norvek.Cache",
                                 u"download.fcg", u"movie.avidownload.fcg", u"~WRL0004.tmp", u"~$",
                                 u"~$report.docx", u".fuse_hidden0000000d00000002"})
        EXPECT_TRUE(is_ignored_name(name)) << platform::to_utf8(name);
    // Near misses: a further extension, a trailing space, an ending in capitals, and a "~" or a
    // ".tmp" without the other.
    for (const char16_t* name :
         {u"desktop.ini.bak", u"Desktop.ini ", u"download.FCG", u"~", u"~x.TMP", u"backup.tmp"})
        EXPECT_FALSE(is_ignored_name(name)) << platform::to_utf8(name);
}

TEST(path_filter, knows_the_paths_that_other_clients_cannot_have) {
    const std::u16string folder = u"C:\\Norvek\\";
    for (const char16_t* name : {u"con", u"NUL", u"Com0", u"lpt9", u"a:b", u"x?", u"a|b"})
        EXPECT_TRUE(is_reserved_device_name(file_path(folder + name))) << platform::to_utf8(name);
    // A device name counts only as the whole name with at most one digit, so an extension, a final
    // dot or "10" makes it an ordinary one.
    for (const char16_t* name : {u"con.txt", u"com", u"com10", u"con.", u"comx", u"ünï"})
        EXPECT_FALSE(is_reserved_device_name(file_path(folder + name))) << platform::to_utf8(name);
    // The folder has 10 characters, so a full path of 244 is still accepted and one of 245 is not.
    EXPECT_FALSE(is_reserved_device_name(file_path(folder + std::u16string(234, u'x'))));
    EXPECT_TRUE(is_reserved_device_name(file_path(folder + std::u16string(235, u'x'))));
}

TEST(sync_folder, translates_between_local_paths_and_those_of_the_service) {
    const struct {
        const char16_t *root, *local, *path;
    } cases[] = {
        {u"C:\\Norvek\\", u"C:\\Norvek", u"/"},
        {u"C:\\Norvek", u"C:\\Norvek\\a\\b.txt", u"/a/b.txt"},
        {u"Z:\\", u"Z:\\", u"/"},
        {u"Z:\\", u"Z:\\a", u"/a"},
        {u"C:", u"C:a", u"/a"}, // as earlier versions have stored it
    };
    // Each row is checked in both directions. A final backslash on the root makes no difference
    // except for a whole drive, and "C:" is joined to the name without a separator.
    for (const auto& c : cases) {
        const sync_folder folder{file_path(c.root)};
        EXPECT_EQ(folder.make_local_path(c.path).text(), c.local);
        EXPECT_EQ(folder.to_server_path(file_path(c.local)), c.path);
    }
    // The root matches in any case, the rest keeps its own, and the backslash at the end is
    // dropped.
    EXPECT_EQ(sync_folder(file_path(u"C:\\Norvek")).to_server_path(file_path(u"c:\\NORVEK\\A\\")), u"/A");
}

} // namespace
} // namespace halvesta
