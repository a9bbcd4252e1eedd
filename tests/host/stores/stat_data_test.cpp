/*
 * Checks the encrypted statistics file in two layers. The stat_data_file tests call
 * write_stat_data and read_stat_data on plain bytes and fix the format, what it leaves out and how
 * it answers damage. The statistics tests use stat_data on a real file and cover signatures,
 * permissions, a full disk, an unreadable file and a process killed while saving. There, open()
 * reads the file anew each time, and a store that goes out of scope has saved its changes.
 */
#include "host/stores/stat_data.h"

#include "host/stores/stat_data_file.h"
#include "support/enforced_permissions.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <gmock/gmock.h>
#include <random>
#include <sys/mman.h>
#include <sys/wait.h>

namespace {

using namespace pindrel;

TEST(stat_data_file, has_a_form_that_others_rely_on) {
    constexpr std::string_view key = "3C81B2E94D07FA6C";
    const auto counted = [](std::string_view text) {
        // Puts the length before the text as four bytes, lowest first. Only one byte is filled,
        // which is enough for the short texts here.
        return std::string{static_cast<char>(text.size()), 0, 0, 0}.append(text);
    };
    const std::string bytes = counted("\x9c\xa6\xd4\xe2\x23\x12\xcb\x57\xf0\x94\xe9\x7b\xb5\x30\x3a\x0d") +
                              counted("Lz/vXoO77cUCT+tnOo4mHA==") + counted("WI6Sb7+XQp1ANtSb1D6yqA==") +
                              counted("zvkXbSVPFakCwc3p65ooEEbSRFMWHfY/RPROhP0P/JjXTAeE7c10iYJPI4KwaBtX") +
                              counted("+KuD6WKDabI458zW9v2aQw==") + counted("");
    const value_sections sections{{"A", {{"K", "a value of more than a block"}, {"L", ""}}}};
    EXPECT_EQ(write_stat_data(sections, key), bytes);
    EXPECT_EQ(read_stat_data(bytes, key), sections);
    // Without sections only the first field is left: 4 bytes of length and 16 of content.
    EXPECT_EQ(write_stat_data({}, key).size(), 20);
    // A wrong key is noticed and gives no sections at all, rather than garbled ones.
    EXPECT_EQ(read_stat_data(bytes, "another key"), std::nullopt);
}

TEST(stat_data_file, leaves_out_what_could_not_be_read_back) {
    // A key is dropped if it is empty or enclosed in brackets like a section line; a single "[" or
    // "]" stays. Sections left without keys vanish, and a_once is left out whole.
    const value_sections written{{"a", {{"", "x"}, {"[x]", "x"}, {"[", "x"}, {"]", "y"}}},
                                 {"a_once", {{"k", "v"}}},
                                 {"emptied", {}},
                                 {"only bad keys", {{"[]", "x"}}},
                                 {"z emptied", {}}};
    const value_sections read{{"a", {{"[", "x"}, {"]", "y"}}}};
    EXPECT_EQ(read_stat_data(write_stat_data(written, "key"), "key"), read);
}

TEST(stat_data_file, detects_any_damage) {
    const value_sections sections{{"a", {{"k", "value"}}}, {"b", {{"k", "a longer value"}, {"l", ""}}}};
    const std::string bytes = write_stat_data(sections, "key");
    // Flips each bit in turn, those of the length fields included, and cuts the data at each
    // length, from no bytes at all to one short of the end.
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        for (int bit = 0; bit < 8; ++bit) {
            std::string damaged = bytes;
            damaged[i] ^= 1 << bit;
            EXPECT_EQ(read_stat_data(damaged, "key"), std::nullopt) << i;
        }
        EXPECT_EQ(read_stat_data(bytes.substr(0, i), "key"), std::nullopt) << i;
    }
}

class statistics : public testing::Test {
protected:
    stat_data open() const { return stat_data(folder.path("norvek.dat"), settings); }

    const scratch_folder folder;
    const std::filesystem::path file = folder.native() / "norvek.dat";
    const setting settings{""};
};

TEST_F(statistics, survive_the_process_with_their_signatures) {
    {
        stat_data store = open();
        store.set_int64("a", "number", -5);
        store.set_string("a", "forged", "value");
        // Section a_e holds the signatures for a. Writing there replaces the signature of
        // a/forged, so the value no longer counts, at once and after reopening.
        store.set_string("a_e", "forged", "value");
        store.set_string("a", "deleted", "value");
        EXPECT_TRUE(store.delete_key("a", "deleted"));
        // The result tells whether there was something to delete.
        EXPECT_FALSE(store.delete_key("a", "deleted"));
        EXPECT_FALSE(store.find_string("a", "forged"));
    }
    const stat_data store = open();
    EXPECT_EQ(store.find_int64("a", "number"), -5);
    EXPECT_EQ(store.find_int("a", "number"), -5);
    EXPECT_FALSE(store.find_string("a", "forged"));
    EXPECT_FALSE(store.find_string("a", "deleted"));
}

TEST_F(statistics, are_private_because_they_hold_the_proxy_password) {
    // The first pass creates the file and the second replaces it; both ways must end with access
    // for the owner only.
    for (const char* password : {"new", "rewritten"}) {
        open().set_string("env", "proxy_info", password);
        EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));
    }
}

TEST_F(statistics, accept_a_value_signed_by_an_earlier_version) {
    // The SHA-1 digest of "f8Qz3LwT0vXm6RbYa valueK".
    const value_sections kept{{"A", {{"K", "a value"}}},
                              {"A_e", {{"K", "0D4FB428BB1968DAB67F555729CBC04205D407B2"}}}};
    // The file itself is intact and uses the store's key, so the result depends on the signature
    // alone.
    folder.write("norvek.dat", write_stat_data(kept, "3C81B2E94D07FA6C"));
    EXPECT_EQ(open().find_string("A", "K"), "a value");
}

TEST_F(statistics, start_anew_when_their_file_is_damaged) {
    open().set_string("a", "k", "value");
    std::string damaged = content_on_disk(file);
    // One bit in the last byte is enough to make the whole file unreadable.
    damaged.back() ^= 1;
    folder.write("norvek.dat", damaged);
    EXPECT_FALSE(open().find_string("a", "k"));
    // Opening has already replaced the file by an empty one, whose size is 20.
    EXPECT_EQ(std::filesystem::file_size(file), 20);
    open().set_string("a", "k", "value");
    EXPECT_TRUE(open().find_string("a", "k"));
}

TEST_F(statistics, survive_a_full_disk) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const std::string path = volume.path("norvek.dat");
    stat_data store(path, settings);
    store.set_int("a", "k", 1);
    EXPECT_TRUE(store.save());

    const std::filesystem::path filler = volume.native() / "glutton";
    // As large as the whole volume, so no space remains for the next save.
    std::ofstream(filler) << std::string(small_volume::size, 'x');
    store.set_int("a", "k", 2);
    EXPECT_FALSE(store.save());
    // The failed save must leave the previous file complete.
    EXPECT_EQ(stat_data(path, settings).find_int("a", "k"), 1);
    std::filesystem::remove(filler);
    // The store still holds the 2 and knows that it is unsaved, so no new set_int is needed.
    EXPECT_TRUE(store.save());
    EXPECT_EQ(stat_data(path, settings).find_int("a", "k"), 2);
}

TEST_F(statistics, keep_a_file_that_they_cannot_read) {
    folder.write("norvek.dat", "content");
    std::filesystem::permissions(file, std::filesystem::perms::none);
    {
        // Root may read a file whatever its mode, so the test needs this guard for the mode to
        // count.
        const enforced_permissions unprivileged;
        stat_data store = open();
        EXPECT_TRUE(store.save());
        // The 7 bytes of "content" are still in place, as a store without changes has nothing to
        // write.
        EXPECT_EQ(std::filesystem::file_size(file), 7); // nothing was changed yet
        // With a change to save, the unreadable file is moved to norvek.dat.bad and a new one
        // takes its name.
        store.set_int("a", "k", 1);
        EXPECT_TRUE(store.save());
    }
    const auto kept = folder.native() / "norvek.dat.bad";
    // The moved file kept its empty mode, so the test must first allow itself to read it.
    std::filesystem::permissions(kept, std::filesystem::perms::owner_read);
    EXPECT_EQ(content_on_disk(kept), "content");
    EXPECT_EQ(open().find_int("a", "k"), 1);
}

// Saves increasing numbers, each twice, and reports which were saved.
[[noreturn]] void save_for_ever(stat_data store, std::atomic<std::int32_t>& saved) {
    // Goes on from the number on disk, so the numbers keep rising from one child to the next.
    for (std::int32_t number = store.get_int("a", "k", 0) + 1;; ++number) {
        store.set_int("a", "k", number);
        store.set_int("z", "k", number);
        // _exit leaves the child at once, without running the test program's own cleanup in the
        // copy.
        if (!store.save()) _exit(1);
        // Set only after the save, so the file can be one number ahead of it but not behind.
        saved = number;
    }
}

TEST_F(statistics, survive_a_kill_at_any_moment) {
    // Shared memory stays common after fork, so the parent sees what the child reports.
    void* const shared = mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    auto& saved = *new (shared) std::atomic<std::int32_t>(0);
    std::minstd_rand random(std::random_device{}());
    for (int i = 0; i < 20; ++i) {
        const std::int32_t before = saved;
        const pid_t child = fork();
        if (child == 0) save_for_ever(open(), saved);
        int status = 0;
        while (saved == before && waitpid(child, &status, WNOHANG) == 0) usleep(100);
        ASSERT_NE(saved, before) << "it ended by itself: " << status;
        // Up to 2 ms more lets the kill hit any step of a save.
        usleep(random() % 2000);
        kill(child, SIGKILL);
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));

        const stat_data store = open();
        const std::int32_t found = store.get_int("a", "k", 0);
        // With 41 reported, the file may hold 41, or 42 if the kill came after that save but
        // before its report.
        ASSERT_THAT(found, testing::AnyOf(saved.load(), saved + 1));
        // Both sections are written by one save, so different numbers would mean a mixture of two
        // saves.
        ASSERT_EQ(store.get_int("z", "k", 0), found);
    }
    munmap(shared, 4096);
}

} // namespace
