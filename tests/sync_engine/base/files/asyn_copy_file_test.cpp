/*
 * Tests CAsynCopyFile on real files: which requests it refuses, which error a copy ends with, and
 * what Stop and destruction do to running and waiting copies. A test hands the operation of a new
 * request to the copier and waits for the future that the operation's sink fulfils.
 */
#include "sync_engine/base/files/asyn_copy_file.h"

#include "framework/loaded_frame.h"
#include "support/scratch_folder.h"

#include <algorithm>
#include <future>
#include <thread>

namespace halvesta {
namespace {

namespace fs = std::filesystem;

// Copies within a scratch folder. Every request has its own operation, whose result is returned as a future.
class asyn_copy_file : public testing::Test {
protected:
    struct request {
        com_ptr<IAsynIoOperation> operation;
        std::future<std::int32_t> error;
    };

    request new_request() {
        // The callback runs after this function has returned, so it shares ownership of the
        // promise.
        auto ended = std::make_shared<std::promise<std::int32_t>>();
        request made{nullptr, ended->get_future()};
        const auto sink = platform::make_object<framework::operation_sink>();
        sink->on_complete = [ended](IAsynIoOperation* operation) {
            // The tests expect 0, 80 or -1. The 7 therefore exposes a result that GetIoResult has
            // not filled in, and below it also reports an unexpected byte count.
            std::int32_t error = 7;
            std::uint32_t bytes = 7;
            operation->GetIoResult(&error, &bytes);
            ended->set_value(bytes == 0 ? error : 7);
        };
        frame_.run([&] { frame_.frame->CreateAsynIoOperation(sink.get(), made.operation.out()); });
        made.operation->SetOpParam(0);
        return made;
    }

    std::future<std::int32_t> copy(const std::string& from, const std::string& to) {
        request made = new_request();
        EXPECT_TRUE(copier_->CopyAsync(made.operation.get(), path(from), path(to)));
        return std::move(made.error);
    }

    file_path path(const std::string& name) const { return file_path::from_utf8(scratch_.path(name)); }
    bool exists(const char* name) const { return fs::exists(scratch_.native() / name); }

    // Destruction runs in reverse: first the copier, then the frame that it was given, then the
    // folder. The optional lets a test destroy the copier earlier.
    const scratch_folder scratch_;
    framework::loaded_frame frame_;
    std::optional<CAsynCopyFile> copier_{std::in_place, frame_.frame};
};

TEST_F(asyn_copy_file, refuses_what_cannot_be_a_copy) {
    scratch_.write("a");
    // One operation serves all these calls, because a refusal shows in the return value and its
    // future is not awaited.
    const request one = new_request();
    const file_path a = path("a"), b = path("b");
    EXPECT_FALSE(copier_->CopyAsync(nullptr, a, b));
    EXPECT_FALSE(copier_->CopyAsync(one.operation.get(), file_path(u"a"), b));
    EXPECT_FALSE(copier_->CopyAsync(one.operation.get(), a, file_path(u"b")));
    // Differs from the valid path of "a" in the drive letter alone, which is lower case here.
    EXPECT_FALSE(copier_->CopyAsync(one.operation.get(), a, file_path(u'c' + a.text().substr(1))));
    EXPECT_FALSE(copier_->CopyAsync(one.operation.get(), path("missing"), b));
    EXPECT_FALSE(copier_->CopyFilesAsync(one.operation.get(), {}, {}));
    EXPECT_FALSE(copier_->CopyFilesAsync(one.operation.get(), {a}, {b, path("c")}));
    copier_->Stop(); // never started
}

TEST_F(asyn_copy_file, copies_to_free_places_only) {
    scratch_.write("a", "new");
    scratch_.write("b", "old!");
    // The folders c and d do not exist yet, so the copy has to create them.
    EXPECT_EQ(copy("a", "c\\d\\a").get(), 0);
    EXPECT_EQ(fs::file_size(scratch_.native() / "c/d/a"), 3);
    // An existing target ends the copy with 80. Its size stays 4, for "old!", and does not become
    // 3, for "new".
    EXPECT_EQ(copy("a", "b").get(), 80);
    EXPECT_EQ(fs::file_size(scratch_.native() / "b"), 4);
    EXPECT_EQ(copy("a", "b\\a").get(), -1); // no folder can be made there

    const request two = new_request();
    EXPECT_TRUE(copier_->CopyFilesAsync(two.operation.get(), {path("a"), path("b")}, {path("e"), path("f")}));
    two.error.wait();
    EXPECT_TRUE(exists("e") && exists("f"));
}

TEST_F(asyn_copy_file, stops_the_running_copy_and_keeps_the_others) {
    scratch_.write("small");
    scratch_.write("endless");
    // Makes a file of 2^40 bytes, which takes no such space where files can be sparse. Its copy
    // lasts long enough to be interrupted.
    fs::resize_file(scratch_.native() / "endless", std::uintmax_t(1) << 40);
    const auto wait_for_a_running_copy = [&] {
        const auto is_unfinished = [](const fs::path& file) { return file.extension() == ".tmp"; };
        // An unfinished copy shows as a ".tmp" file in the folder. Without this wait, Stop could
        // come before the copy has begun.
        while (std::ranges::none_of(fs::directory_iterator(scratch_.native()), is_unfinished))
            std::this_thread::yield();
    };

    auto endless = copy("endless", "copy");
    auto queued = copy("small", "queued");
    wait_for_a_running_copy();
    copier_->Stop();
    EXPECT_TRUE(copier_->stop_requested());
    EXPECT_EQ(endless.get(), -1);
    // Stop ends the running copy, while the waiting one is neither failed nor started. It is
    // expected to succeed after the next request, for "later".
    EXPECT_FALSE(exists("copy") || exists("queued"));
    EXPECT_EQ(copy("small", "later").get(), 0);
    EXPECT_EQ(queued.get(), 0);

    endless = copy("endless", "copy");
    queued = copy("small", "never");
    wait_for_a_running_copy();
    // Unlike Stop, destruction also ends the waiting copy with -1, so neither future is left
    // without a result.
    copier_.reset();
    EXPECT_EQ(endless.get(), -1);
    EXPECT_EQ(queued.get(), -1);
    EXPECT_FALSE(exists("copy") || exists("never"));
}

} // namespace
} // namespace halvesta
