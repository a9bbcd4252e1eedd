#include "sync_engine/state/cache/guarded_folder.h"

#include "platform/error.h"
#include "sync_engine/state/cache/cleared_folder.h"

#include <gmock/gmock.h>
#include <unistd.h>

namespace halvesta {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

// A sync folder with a folder that others may write to. Right before the engine's next change there, they put
// a link to one of the user's own folders in the place of "album".
class exchanged_folder : public testing::Test {
protected:
    exchanged_folder() {
        for (const char* folder : {"root/shared/album", "own"}) {
            scratch.write(folder + std::string("/a.txt"), "same size");
            fs::create_directory(scratch.native() / folder / "empty");
            last_write_time(scratch.native() / folder / "a.txt", fs::file_time_type::clock::now());
        }
        last_write_time(own / "a.txt", last_write_time(in.disk / "shared/album/a.txt"));
    }
    void exchange_before_next_change() {
        in.before_look = [this] {
            in.before_look = nullptr;
            fs::rename(in.disk / "shared/album", in.disk / "shared/old");
            fs::create_directory_symlink(own, in.disk / "shared/album");
        };
    }
    file_path local(std::u16string_view path) const { return in.folder.make_local_path(path); }

    const scratch_folder scratch;
    const fs::path own = scratch.native() / "own";
    cleared_folder in{scratch.path("root"), scratch.native() / "root"};
};

TEST_F(exchanged_folder, leads_no_change_to_the_users_own_files) {
    scratch.write("root/new.txt", "new");
    const struct {
        const char* what;
        std::function<bool()> change;
    } cases[] = {
        {"moving there", [&] { return in.root.move(local(u"/new.txt"), local(u"/shared/album/new.txt")); }},
        {"moving from there", [&] { return in.root.move(local(u"/shared/album/a.txt"), local(u"/a.txt")); }},
        {"creating", [&] { return in.root.create_folders(local(u"/shared/album/new/folder")); }},
        {"removing", [&] { return in.root.remove_folder(local(u"/shared/album/empty")); }},
    };
    for (const auto& c : cases) {
        exchange_before_next_change();
        EXPECT_FALSE(c.change()) << c.what;
        EXPECT_EQ(platform::last_error(), platform::name_unresolvable) << c.what;
        EXPECT_THAT(names_on_disk(own), UnorderedElementsAre("a.txt", "empty")) << c.what;
        fs::remove(in.disk / "shared/album");
        fs::rename(in.disk / "shared/old", in.disk / "shared/album");
        EXPECT_TRUE(c.change()) << c.what;
    }
}

// The user's own file has the name, size and time of the one that was deleted elsewhere.
TEST_F(exchanged_folder, leads_no_deletion_there) {
    const file_node node = in.synced_node(u"/shared/album/a.txt", content_id(1));
    exchange_before_next_change();
    EXPECT_EQ(in.clearer.keep_copy(node), clear_result::try_later);
    EXPECT_THAT(names_on_disk(own), UnorderedElementsAre("a.txt", "empty"));
    EXPECT_THAT(in.kept(), testing::IsEmpty());
}

// Others may also be able to write to the sync folder itself, and put a folder of theirs there right after
// the engine's own was looked at.
TEST_F(exchanged_folder, leads_no_old_version_to_a_stranger) {
    const fs::path kept = in.disk / ".norvek.cache/.delete";
    ASSERT_TRUE(in.root.create_folders(local(u"/.norvek.cache/.delete")));
    bool is_root = false;
    in.before_look = [&] { is_root = chown(kept.c_str(), 4711, -1) == 0; };
    const bool is_moved = in.root.move(local(u"/shared/album/a.txt"), local(u"/.norvek.cache/.delete/a.txt"));
    if (!is_root) GTEST_SKIP() << "giving folders to others needs root";
    EXPECT_FALSE(is_moved);
    EXPECT_EQ(platform::last_error(), platform::access_denied);
    EXPECT_THAT(names_on_disk(kept), testing::IsEmpty());
}

} // namespace
} // namespace halvesta
