/*
 * Runs the hasher on real files in a scratch folder and checks the ids it computes, the changes it
 * notices and the codes it gives for files it cannot read. The tests share one path: write_old
 * makes a file with an old time, request records its size and time, and hash passes that record to
 * the hasher. The request has to be taken before a test alters the file, since the hasher judges
 * the file against it. A callback that runs during the reading lets a test make its change in the
 * middle.
 */
#include "sync_engine/state/hashing/file_hasher.h"

#include "support/enforced_permissions.h"
#include "support/fast_clock.h"
#include "support/scratch_folder.h"
#include "sync_engine/base/files/file_handle.h"
#include "sync_engine/base/numbers.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace halvesta {
namespace {

// This is 4,194,304 bytes. The sizes below lie at this border and just past it.
constexpr std::size_t chunk = 4 << 20;

// Returns bytes that repeat only every 251, so that no two blocks of a chunk are equal.
std::string make_content(std::size_t size) {
    std::string content(size, '\0');
    for (std::size_t i = 0; i < size; ++i) content[i] = static_cast<char>(i % 251);
    return content;
}

class file_hasher_test : public testing::Test {
protected:
    // Writes the file as it was a day ago, so that any further write changes its time.
    void write_old(const std::string& name, std::size_t size) {
        folder_.write(name, make_content(size));
        // Has to follow the write, which sets the time to the present.
        fs::last_write_time(native(name), long_ago_);
    }
    fs::path native(const std::string& name) const { return folder_.native() / name; }

    // Returns the request for a file as it is now.
    hash_request request(const std::string& name) const {
        // Puts the path into the service's form, so "d/a" becomes "/d/a", which make_local_path
        // turns back into a place on disk.
        const file_path path(u'/' + file_path::from_utf8(name).text());
        file_util::file_info info;
        EXPECT_TRUE(file_util::get_file_info(root_.make_local_path(path.text()), info));
        return {{}, {}, path.text(), info.size, info.last_modified};
    }
    hash_result hash(hash_request request, const std::function<void()>& after_read = [] {}) {
        hash_result result;
        result.request = std::move(request);
        // The callback returns true each time, so the hasher is never told to stop.
        hasher_.hash(result, [&] {
            after_read();
            return true;
        });
        return result;
    }

    const fast_clock clock_{1000};
    // root_ is made from folder_, and hasher_ from root_, so they must stay in this order.
    const scratch_folder folder_;
    const sync_folder root_{file_path::from_utf8(folder_.path())};
    const fs::file_time_type long_ago_ = fs::file_time_type::clock::now() - std::chrono::hours(24);
    file_hasher hasher_{root_};
};

TEST_F(file_hasher_test, computes_the_ids_of_the_service) {
    struct content_case {
        std::size_t size;
        std::size_t chunks;
        std::string content_id;
    };
    // A chunk that has been begun counts in full: chunk + 1 bytes give 2 group hashes and 2 *
    // chunk + 5000 give 3, while an empty file has an id but no group hash.
    const content_case cases[] = {
        {0, 0, "ffffffffffffffffffffffffffffffffffffffff"},
        {1, 1, "a02e773aa4298e88a15d07419ee9c90db32d2688"},
        {4096, 1, "8b2806055d2f6d7076d5c7c30a24e2a40a5584f5"},
        {4097, 1, "4f9f4bccf2d893dfe0c0e2b22b2975fe16def11f"},
        {chunk, 1, "370093aaed7548f2630bff8aa0b1ad44ceb72823"},
        {chunk + 1, 2, "95748961b624c32bc48cd29615692ebb8cb521bf"},
        {2 * chunk + 5000, 3, "b378e691b65a595368cc801263ada33e539fe20c"},
    };
    for (const auto& [size, chunks, content_id] : cases) {
        SCOPED_TRACE(size);
        write_old("a", size);
        const hash_result result = hash(request("a"));
        EXPECT_EQ(result.code, hash_code::hashed);
        EXPECT_EQ(hex_encode(result.content_id), content_id);
        EXPECT_EQ(result.group_hashes.size(), chunks);
    }
}

// Makes each change once before the hashing and once during it. Either way the result must be
// "changed" and hold neither an id nor group hashes, even if a chunk had been read by then.
TEST_F(file_hasher_test, accepts_only_the_version_that_was_asked_for) {
    struct change_case {
        std::string what;
        std::function<void()> change; // of d/a
    };
    const fs::path file = native("d/a");
    // Growing and shrinking alter the size. Writing "other" over the start keeps the size, so the
    // time has to give it away.
    const change_case cases[] = {
        {"grows", [&] { std::ofstream(file, std::ios::app) << "more"; }},
        {"shrinks", [&] { fs::resize_file(file, chunk); }},
        {"is written", [&] { std::fstream(file, std::ios::in | std::ios::out) << "other"; }},
        {"is replaced by an older version",
         [&] {
             // Has the size that was asked for and a time one hour before the old one. A check for
             // newer files alone would miss it.
             folder_.write("old", make_content(chunk + 1));
             fs::last_write_time(native("old"), long_ago_ - std::chrono::hours(1));
             fs::rename(native("old"), file);
         }},
        {"becomes a folder",
         [&] {
             fs::remove(file);
             fs::create_directory(file);
         }},
        {"becomes a link",
         [&] {
             // The target keeps its size and time, so what differs is that the path now leads
             // through a link.
             fs::rename(file, native("target"));
             fs::create_symlink(native("target"), file);
         }},
        {"lies behind a link",
         [&] {
             // Here the file itself is untouched and the link is a folder above it.
             fs::rename(native("d"), native("target"));
             fs::create_symlink(native("target"), native("d"));
         }},
    };
    for (const auto& [what, change] : cases) {
        for (const bool while_hashing : {false, true}) {
            SCOPED_TRACE(what + (while_hashing ? " while it is hashed" : " before"));
            // The previous round may have left a link, a folder or a target behind. remove_all
            // deletes a link itself and not what it points to.
            for (const std::string& name : names_on_disk(folder_.native())) fs::remove_all(native(name));
            write_old("d/a", chunk + 1);
            const hash_request asked = request("d/a");
            if (!while_hashing) change();
            bool is_first_read = true;
            const hash_result result = hash(asked, [&] {
                // The callback may run after several reads, but the change must happen once: a
                // second rename would start from what the first one left.
                if (while_hashing && std::exchange(is_first_read, false)) change();
            });
            EXPECT_EQ(result.code, hash_code::changed);
            EXPECT_EQ(result.content_id, "");
            EXPECT_TRUE(result.group_hashes.empty());
        }
    }
}

TEST_F(file_hasher_test, is_not_misled_when_another_file_takes_the_place_of_the_one_that_it_reads) {
    write_old("a", 5);
    // The new file has the same size, content and time as the request, so a look at the path finds
    // nothing wrong. The file being read has grown from 5 to 9 bytes, and that has to be noticed.
    const hash_result result = hash(request("a"), [&] {
        std::ofstream(native("a"), std::ios::app) << "more";
        write_old("b", 5);
        fs::rename(native("b"), native("a"));
    });
    EXPECT_EQ(result.code, hash_code::changed);
}

TEST_F(file_hasher_test, says_why_a_file_cannot_be_read) {
    for (const std::string name : {"missing", "forbidden", "d/a", "open"}) write_old(name, 5);
    // Taken while the files can still be reached, because request expects the file's details to be
    // readable.
    const hash_request missing = request("missing"), forbidden = request("forbidden"), below = request("d/a"),
                       open = request("open");
    fs::remove(native("missing"));
    EXPECT_EQ(hash(missing).code, hash_code::unreadable);

    // Keeps the file open with reading denied to others until the end of the test.
    const scoped_handle exclusive =
        file_util::open_file(root_.make_local_path(open.path),
                             file_util::open_if_exists | file_util::access_read | file_util::deny_read);
    EXPECT_EQ(hash(open).code, hash_code::locked);

    const enforced_permissions rights;
    chmod(native("forbidden").c_str(), 0);
    EXPECT_EQ(hash(forbidden).code, hash_code::locked);
    // The mode of d/a itself is unchanged. Without rights on the folder the path cannot be
    // followed to it.
    chmod(native("d").c_str(), 0);
    EXPECT_EQ(hash(below).code, hash_code::locked);
    // Gives the rights back, so that the scratch folder can be emptied afterwards.
    chmod(native("d").c_str(), 0700);
}

} // namespace
} // namespace halvesta
