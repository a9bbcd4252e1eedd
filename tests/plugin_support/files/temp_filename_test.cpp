#include "plugin_support/files/temp_filename.h"

#include "plugin_support/base/exceptions.h"
#include "plugin_support/files/files.h"
#include "support/failure_of.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(temp_filename, takes_names_apart) {
    const struct {
        const char *name, *without_suffix, *ext, *without_ext;
    } cases[] = {
        {"a.TXT.vq.cfg", "a.TXT", "cfg", "a.TXT.vq"},
        {"a.TXT.vq", "a.TXT", "vq", "a.TXT"},
        {"a.TXT", "a.TXT", "txt", "a"},
        {"a.cfg", "a.cfg", "cfg", "a"},
        {"a", "a", "", "a"},
        {"a.", "a.", "", "a"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(strip_temp_suffix(c.name), c.without_suffix) << c.name;
        EXPECT_EQ(get_file_ext_lower(c.name), c.ext) << c.name;
        EXPECT_EQ(strip_file_ext(c.name), c.without_ext) << c.name;
    }
}

TEST(temp_filename, knows_numbered_names) {
    const struct {
        const char *first, *second;
        bool same;
    } cases[] = {
        {"a.txt", "a.txt", true},    {"a.txt", "a(12).txt", true},  {"a", "a(1)", true},
        {"a.txt", "a().txt", false}, {"a.txt", "a(1).doc", false},  {"a.txt", "a(1)(2).txt", false},
        {"a.txt", "b.txt", false},   {"a.txt", "a(1x).txt", false}, {"a(1).txt", "a.txt", false},
        {"a.txt", "a1).txt", false}, {"a.txt", "a(1.txt", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(is_same_or_numbered_name(c.first, c.second), c.same) << c.first << ' ' << c.second;
}

TEST(temp_filename, finds_a_free_name) {
    const scratch_folder folder;
    for (const char* name : {"a.txt", "a(1).txt.vq.cfg", "a(2).txt.vq", "plain", "new.vq.cfg"})
        folder.write(name);
    const std::string place = folder.path("");
    EXPECT_EQ(get_unique_file_name(place, "free.txt", true), "free.txt");
    EXPECT_EQ(get_unique_file_name(place, "?.txt", true), "?.txt");
    EXPECT_EQ(get_unique_file_name(place, "a.txt", false), "a(2).txt");
    EXPECT_EQ(get_unique_file_name(place, "a.txt", true), "a(3).txt");
    EXPECT_EQ(get_unique_file_name(place, "plain", true), "plain(1)");
    EXPECT_EQ(get_unique_file_name(place, "new", true), "new(1)");
}

TEST(temp_filename, gives_a_finished_download_its_name) {
    const scratch_folder folder;
    const std::string path = folder.path("film.avi");
    for (const char* final_name : {"film.avi", "film(1).avi", "film(2).avi"}) {
        folder.write("film.avi.vq", final_name);
        EXPECT_EQ(make_final_name(data_file_name(path)), folder.path(final_name));
        EXPECT_FALSE(file_exists(data_file_name(path)));
        EXPECT_EQ(get_file_size_by_name(folder.path(final_name)), std::string(final_name).size());
    }
    EXPECT_EQ(failure_of<std::logic_error>([&] { make_final_name(path); }), path + " not have .vq postfix");
    EXPECT_THROW(make_final_name(data_file_name(path)), file_exception);
}

} // namespace
} // namespace plugin_support
