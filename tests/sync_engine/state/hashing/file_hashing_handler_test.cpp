/*
 * Feeds requests to the handler on the frame thread and checks which of them come back, and in
 * which order. Results arrive in batches at the fixture's callback, which notes their tags and
 * releases idle_ once the handler has nothing left. The test thread reads reported_ after it has
 * acquired idle_ or after a run on the frame thread, since the vector has no lock. A test that
 * waits for idle_ acquires it once for each round of work.
 */
#include "sync_engine/state/hashing/file_hashing_handler.h"

#include "framework/loaded_frame.h"
#include "support/fast_clock.h"
#include "support/scratch_folder.h"
#include "sync_engine/base/files/file_util.h"

#include <gmock/gmock.h>
#include <semaphore>

using testing::ElementsAre;
using testing::IsEmpty;

namespace halvesta {
namespace {

class file_hashing_handler_test : public testing::Test {
protected:
    // The frame has to be in place before the handler is made, and the handler is made on the
    // frame thread, where it is used.
    file_hashing_handler_test() {
        plugin_support::module_frame = frame_.frame.get();
        frame_.run([&] {
            handler_.emplace(root_, [this](std::vector<hash_result> results) {
                for (const hash_result& result : results) {
                    reported_.push_back(result.request.tag);
                    // Holds in both directions: a hashed file has an id of 20 bytes, and a file
                    // with any other code must not have one.
                    EXPECT_EQ(result.code == hash_code::hashed, result.content_id.size() == 20);
                }
                // Asked within the callback, so the handler must already have counted off the
                // results that it is passing. A batch with others still to come releases nothing.
                if (handler_->is_idle()) idle_.release();
            });
        });
    }
    ~file_hashing_handler_test() override {
        // The handler goes first and on its own thread, while module_frame still points to the
        // frame.
        frame_.run([&] { handler_.reset(); });
        plugin_support::module_frame = nullptr;
    }

    // Returns the request for a file that may be missing; its tag is the name.
    hash_request request(const std::string& name) const {
        const std::u16string path = u'/' + file_path::from_utf8(name).text();
        file_util::file_info info;
        // The outcome is ignored, so that a request can be made for a missing file too.
        file_util::get_file_info(root_.make_local_path(path), info);
        return {make_path_key(path), name, path, info.size, info.last_modified};
    }
    // Makes a file that takes hours to hash.
    hash_request endless_request(const std::string& name) const {
        folder_.write(name);
        // This is 1 TiB. Growing a file this way writes no content, so on a file system with
        // sparse files it takes hardly any space.
        std::filesystem::resize_file(folder_.native() / name, std::uint64_t{1} << 40);
        return request(name);
    }

    const fast_clock clock_{100};
    const scratch_folder folder_;
    const sync_folder root_{file_path::from_utf8(folder_.path())};
    framework::loaded_frame frame_;
    std::optional<FileHashingHandler> handler_; // used on the frame thread
    std::vector<std::string> reported_;         // the tags
    std::counting_semaphore<> idle_{0};         // released whenever everything has been reported
};

TEST_F(file_hashing_handler_test, reports_every_file_once) {
    std::vector<std::string> names;
    std::vector<hash_request> requests;
    for (int i = 0; i < 120; ++i) {
        folder_.write(names.emplace_back("a" + std::to_string(i)), "content");
        requests.push_back(request(names.back()));
    }
    for (const std::string name : {"missing", "missing too"}) {
        names.push_back(name);
        requests.push_back(request(name));
    }
    frame_.run([&] {
        handler_->add_requests(requests);
        // 120 files and 2 missing ones make 122. A missing file counts as pending like any other
        // and is reported with its failure.
        EXPECT_EQ(handler_->pending_count(), names.size());
    });
    idle_.acquire();
    // The order is left open, but a tag that is missing or comes twice fails the test.
    EXPECT_THAT(reported_, testing::UnorderedElementsAreArray(names));
}

// The frame thread is busy until the cancellation, so nothing can have been reported before.
TEST_F(file_hashing_handler_test, never_reports_a_cancelled_file) {
    for (const char* const name : {"a", "b"}) folder_.write(name, "content");
    for (const std::uint32_t ticks : {0, 50, 500, 5000}) { // still queued, or held, or on its way
        SCOPED_TRACE(ticks);
        // One run covers adding, waiting, cancelling and adding again. Split into several, it
        // would let results through in between.
        frame_.run([&] {
            handler_->add_requests({request("a"), request("b"), request("missing")});
            platform::sleep(ticks);
            // Of three requests two are cancelled, which leaves "b". The unknown key matches
            // nothing and must not disturb the count.
            handler_->cancel({request("a").key, request("missing").key, request("unknown").key});
            EXPECT_EQ(handler_->pending_count(), 1);
            // Has the same key as the cancelled request and differs in its tag. The cancellation
            // must hit the old request and leave this one alone.
            hash_request again = request("a");
            again.tag = "a again";
            handler_->add_requests({again});
        });
        idle_.acquire();
        // The exchange empties the list for the next round.
        EXPECT_THAT(std::exchange(reported_, {}), ElementsAre("b", "a again"));
    }
}

TEST_F(file_hashing_handler_test, ends_a_file_that_is_cancelled_while_it_is_read) {
    for (const char* const name : {"a", "b"}) folder_.write(name, "content");
    const hash_request endless = endless_request("endless");
    // The endless file stands between the others: the result of "a" shows that its turn has come,
    // and "b" can be reported only if the cancellation ends it.
    frame_.run([&] { handler_->add_requests({request("a"), endless, request("b")}); });
    // The result of "a" comes while the next file is read.
    for (bool is_reported = false; !is_reported; std::this_thread::yield())
        frame_.run([&] { is_reported = !reported_.empty(); });
    frame_.run([&] { handler_->cancel({endless.key}); });
    idle_.acquire();
    EXPECT_THAT(reported_, ElementsAre("a", "b"));
}

TEST_F(file_hashing_handler_test, drops_everything_when_it_is_destroyed) {
    folder_.write("a", "content");
    const hash_request endless = endless_request("endless");
    frame_.run([&] {
        handler_->add_requests({request("a"), request("missing"), endless, request("a")});
        // Gives the first results time to be finished. The frame thread is held here, so they
        // cannot be delivered before the handler is gone.
        platform::sleep(5000);
        handler_.reset();
    });
    frame_.run([] {}); // after all that was posted
    EXPECT_THAT(reported_, IsEmpty());
}

TEST_F(file_hashing_handler_test, takes_very_many_files) {
    folder_.write("last", "content");
    std::vector<hash_request> requests;
    std::vector<path_key> keys;
    for (int i = 0; i < 100'000; ++i) {
        // The length gives i % 100 and the last character i / 100, so no two paths are equal: 205
        // becomes "/missing", five x and the character 2. Keys fold A to Z, however, so paths that
        // differ in the case of that character share one.
        const std::u16string path =
            u"/missing" + std::u16string(i % 100, u'x') + static_cast<char16_t>(i / 100);
        keys.push_back(requests.emplace_back(make_path_key(path), "", path).key);
    }
    requests.push_back(request("last"));
    // Adding and cancelling in one run leaves no moment for a missing file to be reported, so
    // "last" alone remains.
    frame_.run([&] {
        handler_->add_requests(std::move(requests));
        handler_->cancel(keys);
    });
    idle_.acquire();
    EXPECT_THAT(reported_, ElementsAre("last"));
}

} // namespace
} // namespace halvesta
