/*
 * Passes results that carry an id to flush_hashed and checks that those whose path has gone lose
 * the id and become unreadable, while the others keep it.
 */
#include "sync_engine/state/hashing/flush_hashed.h"

#include "support/enforced_permissions.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace halvesta {
namespace {

TEST(flush_hashed_test, reports_what_cannot_be_flushed) {
    const scratch_folder folder;
    const sync_folder root{file_path::from_utf8(folder.path())};
    folder.write("d/file", "content");
    folder.write("d/empty", "");
    // With mode 0 the file cannot be opened, so the case passes only if a size of 0 makes opening
    // unnecessary.
    chmod((folder.native() / "d/empty").c_str(), 0);
    struct path_case {
        std::u16string path;
        std::uint64_t size;
        bool is_folder;
        hash_code code;
    };
    const path_case cases[] = {
        {u"/d/file", 7, false, hash_code::hashed},  {u"/d/renamed since", 7, false, hash_code::unreadable},
        {u"/d/empty", 0, false, hash_code::hashed}, // which needs no permission
        {u"/d", 0, true, hash_code::hashed},        {u"/renamed since/d", 0, true, hash_code::unreadable},
    };
    std::vector<hash_result> results;
    for (const auto& [path, size, is_folder, code] : cases)
        results.push_back(
            {.request = {.path = path, .size = size, .is_folder = is_folder}, .content_id = "id"});
    // These point into results, which must not grow from here on.
    std::vector<hash_result*> hashed;
    for (hash_result& result : results) hashed.push_back(&result);

    const enforced_permissions rights;
    // The callback that returns false ends the work, and the call says so. The same results are
    // used again below, so this call must not spoil them. The second call returns true although
    // two paths fail: failures show in the codes, not in the return value.
    EXPECT_FALSE(flush_hashed(root, hashed, [] { return false; }));
    EXPECT_TRUE(flush_hashed(root, hashed, [] { return true; }));
    for (std::size_t i = 0; i < results.size(); ++i) {
        EXPECT_EQ(results[i].code, cases[i].code) << i;
        EXPECT_EQ(results[i].content_id.empty(), cases[i].code != hash_code::hashed) << i;
    }
}

} // namespace
} // namespace halvesta
