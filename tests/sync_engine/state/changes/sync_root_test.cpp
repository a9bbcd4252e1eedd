#include "sync_engine/state/changes/sync_root.h"

#include "support/small_volume.h"
#include "sync_engine/state/changes/watched_folder.h"
#include "sync_engine/state/stores/store_files.h"

namespace halvesta {
namespace {

using finding = sync_root::finding;
namespace fs = std::filesystem;

// A root that was taken, and whose journal has a row.
class sync_roots : public testing::TestWithParam<const char*> {
protected:
    void SetUp() override {
        if (!volume_) GTEST_SKIP() << "mounting is not allowed here";
        EXPECT_EQ(root_.check(true), finding::missing);
        fs::create_directory(folder_.native());
        EXPECT_FALSE(root_.is_known());
        EXPECT_EQ(root_.check(false), finding::taken);
        EXPECT_TRUE(root_.is_known());
        const std::vector<file_node> nodes = numbered_nodes(0, 1);
        EXPECT_TRUE(folder_.database().write_nodes(pointers(nodes), store_error_code::uncounted, 7));
    }
    // Moves the root away and makes another one.
    void replace_root() {
        fs::rename(folder_.native(), folder_.native().parent_path() / "away");
        fs::create_directory(folder_.native());
    }

    const small_volume volume_{GetParam()};
    watched_folder folder_{volume_.path("root")};
    sync_root root_{folder_.folder(), folder_.database()};
};

TEST_P(sync_roots, are_known_however_empty_they_are) {
    EXPECT_EQ(root_.check(true), finding::known);
    // Without times of creation, only the cache folder tells.
    fs::remove(folder_.native() / ".norvek.cache");
    EXPECT_EQ(root_.is_known(), std::string_view(GetParam()) == "tmpfs");
}

TEST_P(sync_roots, are_missing_when_another_folder_stands_there) {
    replace_root();
    for (const bool is_starting : {false, true}) EXPECT_EQ(root_.check(is_starting), finding::missing);
    EXPECT_TRUE(fs::is_empty(folder_.native()));

    fs::remove(folder_.native());
    EXPECT_EQ(root_.check(true), finding::missing);
    fs::rename(folder_.native().parent_path() / "away", folder_.native());
    EXPECT_EQ(root_.check(false), finding::known);
    folder_.database().close();
    EXPECT_FALSE(root_.is_known());
}

TEST_P(sync_roots, are_taken_anew_when_nothing_is_known) {
    EXPECT_TRUE(folder_.database().clear_journal());
    replace_root();
    EXPECT_EQ(root_.check(false), finding::taken);
    EXPECT_TRUE(root_.is_known());
}

INSTANTIATE_TEST_SUITE_P(volumes, sync_roots, testing::Values("tmpfs", "ramfs"),
                         [](const auto& info) { return info.param; });

TEST(sync_root, forgets_the_journal_for_a_copy_only_at_a_start) {
    watched_folder folder;
    sync_root root(folder.folder(), folder.database());
    EXPECT_EQ(root.check(false), finding::taken);
    const std::vector<file_node> nodes = numbered_nodes(0, 1);
    EXPECT_TRUE(folder.database().write_nodes(pointers(nodes), store_error_code::uncounted, 7));
    const fs::path away = folder.native().parent_path() / "away";
    fs::rename(folder.native(), away);
    fs::copy(away, folder.native(), fs::copy_options::recursive);
    EXPECT_EQ(root.check(false), finding::missing);
    EXPECT_FALSE(folder.database().is_journal_empty());
    EXPECT_EQ(root.check(true), finding::taken);
    EXPECT_TRUE(folder.database().is_journal_empty());
    EXPECT_EQ(folder.database().get_root_version(), 0);
}

} // namespace
} // namespace halvesta
