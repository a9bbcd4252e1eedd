#include "sync_engine/state/cache/cleared_folder.h"

#include <atomic>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <set>
#include <stdio.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace halvesta {
namespace {

namespace fs = std::filesystem;

// A program that keeps saving one file. Each version has a content of its own, and a size of its own, which
// is also its number. It knows which versions it has overwritten itself.
class editor {
public:
    explicit editor(fs::path file) : file_(std::move(file)) {}
    virtual ~editor() = default;

    // Takes a break now and then until a whole round of clearing has passed, so that some versions are
    // removed.
    void run(std::size_t versions, const std::atomic<std::size_t>& rounds) {
        for (std::size_t version = 1; version <= versions; ++version) {
            save(version);
            std::this_thread::sleep_for(std::chrono::microseconds(version % 4 * 50));
            if (version % 100 != 0) continue;
            for (const std::size_t begun = rounds; rounds < begun + 2;) std::this_thread::yield();
        }
    }
    const std::set<std::size_t>& overwritten() const { return overwritten_; }

protected:
    virtual void save(std::size_t version) = 0;

    const fs::path file_;
    std::set<std::size_t> overwritten_;
};

// Writes another file and gives it the old one's name.
class replacing_editor : public editor {
public:
    using editor::editor;

private:
    void save(std::size_t version) override {
        const fs::path next = file_.string() + ".new";
        std::ofstream(next) << std::string(version, 'x');
        for (;;) {
            if (renameat2(AT_FDCWD, next.c_str(), AT_FDCWD, file_.c_str(), RENAME_NOREPLACE) == 0) return;
            if (renameat2(AT_FDCWD, next.c_str(), AT_FDCWD, file_.c_str(), RENAME_EXCHANGE) == 0) break;
        }
        overwritten_.insert(fs::file_size(next));
        fs::remove(next);
    }
};

// Opens the file and writes its new content over the old one.
class overwriting_editor : public editor {
public:
    using editor::editor;

private:
    void save(std::size_t version) override {
        const int file = open(file_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
        std::this_thread::sleep_for(std::chrono::microseconds(100)); // it may be moved before it is written
        struct stat old{};
        fstat(file, &old);
        if (old.st_size > 0) overwritten_.insert(static_cast<std::size_t>(old.st_size));
        const std::string content(version, 'x');
        if (ftruncate(file, 0) != 0 || pwrite(file, content.data(), content.size(), 0) < 0) abort();
        close(file);
    }
};

template <class Editor>
class concurrent_saves : public testing::Test {};
using editors = testing::Types<replacing_editor, overwriting_editor>;
TYPED_TEST_SUITE(concurrent_saves, editors, );

TYPED_TEST(concurrent_saves, are_never_lost) {
    constexpr std::size_t versions = 1000;
    const scratch_folder scratch;
    fs::create_directory(scratch.native() / "root");
    cleared_folder in(scratch.path("root"), scratch.native() / "root");
    TypeParam program(in.disk / "a.txt");
    std::atomic<std::size_t> rounds = 0;
    std::atomic<bool> has_ended = false;
    std::thread thread([&] {
        program.run(versions, rounds);
        has_ended = true;
    });

    int moved_aside = 0;
    std::map<clear_result, int> results;
    for (; !has_ended; ++rounds) {
        file_node node = in.synced_node(u"/a.txt", "");
        node.local.gcid = content_id(static_cast<std::size_t>(node.local.size));
        ++results[in.clearer.keep_copy(node)];
        if (rounds % 16 == 0 && moved_aside < 30)
            moved_aside += in.clearer.move_aside(node.path) == clear_result::moved_aside;
    }
    thread.join();
    EXPECT_GT(results[clear_result::removed], 0);

    std::set<std::size_t> found = program.overwritten();
    for (const std::string& name : in.names()) found.insert(fs::file_size(in.disk / name));
    for (const fs::path& kept : in.kept()) {
        found.insert(fs::file_size(kept));
        EXPECT_FALSE(in.cache.copies_of(content_id(fs::file_size(kept))).empty())
            << "a version that was not the synced one";
    }
    found.erase(0); // a file that was opened and not written yet
    EXPECT_EQ(found.size(), versions);
}

} // namespace
} // namespace halvesta
