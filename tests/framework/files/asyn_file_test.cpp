// Asynchronous files on a real frame, with and without a port.
#include "framework/request.h"
#include "interfaces/frame/asyn_file.h"
#include "mempool/mempool.h"
#include "platform/error.h"
#include "platform/files/file.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"
#include "support/watched_syncs.h"

#include <deque>

namespace framework {
namespace {

using testing::AnyOf;

// Every expectation compares an error and a byte count together, so this one matches only a
// success that reports no bytes, as a flush or a change of size does.
constexpr outcome done{0, 0};

outcome moved(std::size_t bytes) {
    return {0, static_cast<std::uint32_t>(bytes)};
}

// A failed request can still have moved bytes: a read that meets the end of the file may report
// both end_of_file and the 2048 bytes before it.
outcome failure(platform::error_code error, std::uint32_t bytes = 0) {
    return {static_cast<std::int32_t>(error), bytes};
}

// Returns bytes in which no two slips are alike.
std::string pattern(std::size_t size) {
    std::string bytes(size, 0);
    // The first term repeats every 251 bytes, so on its own it would make slips that are 251 apart
    // equal. The second term shifts the sequence after each 65521 bytes: byte 250 is 250, byte 251
    // is 0 again, and byte 65521 is 10 + 1 = 11.
    for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(i % 251 + i / 65521);
    return bytes;
}

// A request whose segments are slips of its own.
class slip_request : public request {
public:
    // The count is set first, because the span covers the array that the operation then hands out.
    // Storing the allocated slips through the span puts them straight into the operation.
    slip_request(started_frame& frame, std::size_t count) : request(frame) {
        scatter->SetSegmentCount(static_cast<std::uint32_t>(count));
        void** segments = nullptr;
        scatter->GetSegments(nullptr, &segments);
        slips_ = {segments, count};
        std::ranges::generate(slips_, slip_alloc);
    }
    // This runs before the base class is destroyed, while the operation that holds the array still
    // exists. The request must have ended by then, or a transfer would use freed slips.
    ~slip_request() { std::ranges::for_each(slips_, slip_free); }

    // The bytes must reach at least to the start of the last slip, since copy throws for a
    // position behind their end. A shorter last piece leaves the rest of its slip as it was.
    void fill(std::string_view bytes) {
        for (std::size_t i = 0; i < slips_.size(); ++i)
            bytes.copy(static_cast<char*>(slips_[i]), slip_size(), i * slip_size());
    }
    std::string content() const {
        std::string bytes;
        for (void* const slip : slips_) bytes.append(static_cast<char*>(slip), slip_size());
        return bytes;
    }

    // Initialised before the constructor body, which uses it, and after the base class, whose
    // operation it asks for its second interface.
    const com_ptr<IAsynFileScatterOperation> scatter =
        com_ptr<IAsynIoOperation>(get()).as<IAsynFileScatterOperation>();

private:
    std::span<void*> slips_;
};

enum class mode { port, port_less };

// The result becomes part of the test name, where GoogleTest accepts only letters, digits and
// underscores, and each name must be unique.
std::string name_of(const testing::TestParamInfo<mode>& tested) {
    return tested.param == mode::port ? "port" : "port_less";
}

// Runs each test once per mode. A test builds an action with at, lets a request run it and
// compares the outcome. Direct calls to the file go through call, because the file refuses other
// threads.
class asyn_file : public testing::TestWithParam<mode> {
protected:
    asyn_file() {
        EXPECT_EQ(call([&] { return started.frame->CreateFile(file.out()); }), S_OK);
    }

    bool has_port() const { return GetParam() == mode::port; }

    // Runs the action on the frame thread and returns its result.
    HRESULT call(const std::function<HRESULT()>& action) {
        // The action writes to this local variable from the frame thread, so the method depends on
        // run returning only after the action has finished.
        HRESULT result{};
        started.run([&] { result = action(); });
        return result;
    }

    // open_always creates a missing file, so many tests open the path without writing it first.
    // Sharing is limited to reading: while the file is open, others cannot open it for writing.
    HRESULT open(const std::string& name, std::uint32_t flags = 0,
                 std::uint32_t access = platform::access_read | platform::access_write) {
        return call([&] {
            return file->Open(static_cast<std::uint32_t>(name.size()), name.data(), access,
                              platform::share_read, platform::open_always, flags);
        });
    }

    // Position and method are copied, but the file is looked up when the action is called. The
    // position travels in two halves: 5 GiB becomes 1 GiB in the lower 32 bits and 1 in the upper.
    template <class Method>
    std::function<HRESULT(IAsynIoOperation*)> at(std::uint64_t position, Method method) {
        return [=, this](IAsynIoOperation* operation) {
            operation->SetOpPosition(static_cast<std::uint32_t>(position), position >> 32);
            return (file.get()->*method)(operation);
        };
    }

    // Both ways of giving a file its size take the same arguments, so the method is passed in.
    // They belong to the frame and take a name, so no open file is needed.
    outcome give_size(decltype(&IAsynFrame::CreateFileWithSize) method, const std::string& name,
                      std::uint32_t size) {
        return request(started).run([&](IAsynIoOperation* operation) {
            const auto length = static_cast<std::uint32_t>(name.size());
            return (started.frame.get()->*method)(operation, size, 0, length, name.data());
        });
    }
    outcome create(const std::string& name, std::uint32_t size) {
        return give_size(&IAsynFrame::CreateFileWithSize, name, size);
    }
    outcome resize(const std::string& name, std::uint32_t size) {
        return give_size(&IAsynFrame::CreateFileWithSizeChecked, name, size);
    }

    std::string on_disk() const { return content_on_disk(folder.native() / "file"); }

    // Members are destroyed in reverse order: the file is released first, then the frame goes, and
    // the folder goes last, when nothing uses its content.
    scratch_folder folder;
    const std::string path = folder.path("file");
    started_frame started{has_port() ? setting_values{} : port_less_mode};
    com_ptr<IAsynFile> file;
};

INSTANTIATE_TEST_SUITE_P(modes, asyn_file, testing::Values(mode::port, mode::port_less), name_of);

TEST_P(asyn_file, transfers_the_window_at_the_position) {
    folder.write("file", "0123456789");
    ASSERT_EQ(open(path), S_OK);
    // The range picks three bytes from offset 2, "abc", which replace "456" in the file. The
    // dashes around them must neither be written nor, later, be overwritten by the read.
    request transfer(started, "--abc--");
    transfer->SetOpBufferRange(2, 3);
    EXPECT_EQ(transfer.run(at(4, &IAsynFile::Write)), moved(3));
    EXPECT_EQ(request(started).run(at(0, &IAsynFile::Flush)), done);
    EXPECT_EQ(on_disk(), "0123abc789");

    transfer->SetOpBufferRange(1, 4);
    // Position 6 holds "c789", which lands at offset 1 of the buffer. The dash before it and the
    // two behind it stay.
    EXPECT_EQ(transfer.run(at(6, &IAsynFile::Read)), moved(4));
    EXPECT_EQ(transfer.text(7), "-c789--");
}

TEST_P(asyn_file, reaches_beyond_four_gigabytes) {
    // A position cut to 32 bits would land at 1 GiB, inside the same file, and the write would
    // still succeed. The size and the bytes read back expose that.
    constexpr std::uint64_t far = 5ull << 30;
    folder.write("file");
    std::filesystem::resize_file(folder.native() / "file", far + 100); // sparse
    ASSERT_EQ(open(path), S_OK);
    EXPECT_EQ(request(started, "far").run(at(far, &IAsynFile::Write)), moved(3));
    // The upper half 1 stands for 4 GiB and the lower half adds 1 GiB and 2 bytes. This cuts the
    // "r" off the "far" just written.
    EXPECT_EQ(call([&] { return file->SetFileSize((1u << 30) + 2, 1); }), S_OK);
    std::uint64_t size = 0;
    EXPECT_EQ(call([&] { return file->GetFileSize(&size); }), S_OK);
    EXPECT_EQ(size, far + 2);
    request read(started, 2);
    EXPECT_EQ(read.run(at(far, &IAsynFile::Read)), moved(2));
    EXPECT_EQ(read.text(2), "fa");
}

TEST_P(asyn_file, reports_its_end) {
    const outcome nothing_left = failure(platform::end_of_file);
    folder.write("file", pattern(6144));
    ASSERT_EQ(open(path), S_OK);
    request read(started, 8192);
    EXPECT_EQ(read.run(at(6144, &IAsynFile::Read)), nothing_left);
    // Only 2048 of the 8192 bytes asked for exist behind position 4096. With a port a short read
    // succeeds with what there is; without one it fails and reports no bytes.
    EXPECT_EQ(read.run(at(4096, &IAsynFile::Read)), has_port() ? moved(2048) : nothing_left);
    // With a port, ReadComplete differs from Read: the same 2048 bytes arrive, but the missing
    // rest makes the request fail.
    EXPECT_EQ(read.run(at(4096, &IAsynFile::ReadComplete)),
              has_port() ? failure(platform::end_of_file, 2048) : nothing_left);
    slip_request scatter(started, 2);
    // A scattered read that comes up short succeeds in both modes. Only a read that starts behind
    // the end tells them apart: without a port it succeeds with no bytes.
    EXPECT_EQ(scatter.run(at(4096, &IAsynFile::ReadScatter)), moved(2048));
    EXPECT_EQ(scatter.run(at(8192, &IAsynFile::ReadScatter)), has_port() ? nothing_left : done);
}

TEST_P(asyn_file, transfers_more_slips_than_one_system_call_takes) {
    // Linux takes at most 1024 buffers in one vectored read or write, so 2100 slips need at least
    // three calls whose counts add up.
    constexpr std::size_t count = 2100;
    const std::string bytes = pattern(count * slip_size());
    ASSERT_EQ(open(path, platform::flag_unbuffered), S_OK);
    slip_request gather(started, count);
    gather.fill(bytes);
    // The transfer starts with the second slip and at the second slip's place in the file. The
    // first slip is never written, and the gap it leaves in the new file reads as zeros.
    gather.scatter->SetCurrentSegment(1);
    EXPECT_EQ(gather.run(at(slip_size(), &IAsynFile::WriteGather)), moved(bytes.size() - slip_size()));
    const std::string expected = std::string(slip_size(), 0) + bytes.substr(slip_size());
    // Comparing inside EXPECT_TRUE keeps a failure from printing the whole content twice.
    EXPECT_TRUE(on_disk() == expected);

    slip_request scatter(started, count);
    EXPECT_EQ(scatter.run(at(0, &IAsynFile::ReadScatter)), moved(bytes.size()));
    EXPECT_TRUE(scatter.content() == expected);
}

TEST_P(asyn_file, stays_open_after_a_failed_request) {
    folder.write("file", "kept");
    ASSERT_EQ(open(path, 0, platform::access_read), S_OK);
    // One operation serves all four-byte requests, so this also shows that an error left by one
    // request does not leak into the next.
    request transfer(started, "lost");
    EXPECT_EQ(transfer.run(at(0, &IAsynFile::Write)), failure(platform::access_denied));
    EXPECT_EQ(transfer.run(at(4, &IAsynFile::Read)), failure(platform::end_of_file));
    EXPECT_EQ(transfer.run(at(0, &IAsynFile::Read)), moved(4));
    EXPECT_EQ(transfer.text(4), "kept");
}

TEST_P(asyn_file, succeeds_in_flushes_and_unbuffered_writes_only_when_the_disk_does) {
    const outcome lost = failure(platform::io_device_error);
    request unaligned(started, "abc");
    slip_request aligned(started, 2);
    aligned.fill(pattern(2 * slip_size()));
    // From here to the end of the test every sync fails with EIO, while the writes themselves
    // still reach the file.
    const watched_syncs failing([](int) { return EIO; });

    ASSERT_EQ(open(path), S_OK);
    // A buffered write does not wait for the disk, so it succeeds and the flush is the first to
    // report the loss.
    EXPECT_EQ(unaligned.run(at(0, &IAsynFile::Write)), moved(3));
    EXPECT_EQ(request(started).run(at(0, &IAsynFile::Flush)), lost);
    EXPECT_EQ(call([&] { return file->Close(); }), S_OK);

    ASSERT_EQ(open(path, platform::flag_unbuffered), S_OK);
    // An unbuffered write has to report the loss itself. Only the error is compared, so the byte
    // count beside it is left open.
    EXPECT_EQ(unaligned.run(at(0, &IAsynFile::Write)).error, lost.error);
    EXPECT_EQ(aligned.run(at(0, &IAsynFile::WriteGather)).error, lost.error);
}

TEST_P(asyn_file, refuses_calls_that_its_state_or_their_arguments_rule_out) {
    request plain(started, 1);
    std::uint64_t size = 0;
    // The file is not open yet, which is refused before the operation is looked at: the gather
    // call has no slips either, but gets the same result.
    EXPECT_EQ(plain.start(at(0, &IAsynFile::Flush)), E_UNEXPECTED);
    EXPECT_EQ(plain.start(at(0, &IAsynFile::WriteGather)), E_UNEXPECTED);
    EXPECT_EQ(call([&] { return file->GetFileSize(&size); }), E_UNEXPECTED);
    // The folder in this name does not exist. The failed attempt leaves the file closed, or the
    // next open would be refused.
    EXPECT_EQ(open(folder.path("missing\\file")), E_FAIL);

    ASSERT_EQ(open(path), S_OK);
    EXPECT_EQ(open(path), E_UNEXPECTED);
    // The file is open at this point, so the result shows that the arguments are checked before
    // the state.
    EXPECT_EQ(open(""), E_INVALIDARG);
    // Called directly on the test thread, unlike its neighbours, and refused for that reason
    // alone.
    EXPECT_EQ(file->Flush(plain.get()), E_ACCESSDENIED);
    EXPECT_EQ(call([&] { return file->SetFileSize(0, 0); }), E_INVALIDARG);
    EXPECT_EQ(plain.start(at(0, &IAsynFile::ReadScatter)), E_INVALIDARG);

    const auto shrunk = com_ptr<IAsynIoOperation>(plain.get()).as<IAsynFileScatterOperation>();
    // Shrinking the count leaves the current segment at 2 with only one segment in the array.
    // Starting there would read past its end, so the call must be refused.
    shrunk->SetSegmentCount(3);
    shrunk->SetCurrentSegment(2);
    shrunk->SetSegmentCount(1);
    EXPECT_EQ(plain.start(at(0, &IAsynFile::WriteGather)), E_INVALIDARG);
}

TEST_P(asyn_file, close_ends_every_request_and_frees_the_file_at_once) {
    constexpr std::uint32_t size = 65536;
    ASSERT_EQ(open(path, platform::flag_unbuffered), S_OK);
    // A deque builds its elements in place and does not move them as it grows, so the requests
    // need not be movable.
    std::deque<request> writes;
    while (writes.size() < 50) writes.emplace_back(started, std::string(size, 'x'));
    request flush(started);
    std::string at_close;
    // Everything happens in one action, so Close follows the starts directly and can meet writes
    // at any stage. The content is read right behind it, for comparison once all requests have
    // ended.
    started.run([&] {
        for (std::size_t i = 0; i < writes.size(); ++i) at(i * size, &IAsynFile::Write)(writes[i].get());
        file->Flush(flush.get());
        EXPECT_EQ(file->Close(), S_OK);
        at_close = on_disk();
        EXPECT_TRUE(platform::open_file(path, {.access = platform::access_write}));
    });
    const outcome aborted = failure(platform::operation_aborted);
    std::size_t written = 0;
    for (request& write : writes) {
        // A write is either complete or aborted without bytes; a partial one would match neither
        // outcome.
        EXPECT_THAT(write.wait(), AnyOf(moved(size), aborted));
        written += write.result().bytes;
    }
    EXPECT_THAT(flush.wait(), AnyOf(done, aborted));
    // Gaps left by aborted writes read as zeros, so the count of x equals the bytes reported as
    // written. The next check shows that no write landed after Close had returned.
    EXPECT_EQ(std::ranges::count(at_close, 'x'), written);
    EXPECT_TRUE(on_disk() == at_close);
    EXPECT_EQ(open(path), S_OK);
}

// A flush can take many seconds, and the frame thread serves every connection.
TEST_P(asyn_file, close_does_not_wait_for_a_running_flush) {
    ASSERT_EQ(open(path), S_OK);
    std::binary_semaphore flushing{0}, closed{0};
    // The sync reports that it has begun and then waits for the close. If Close waited for the
    // flush, this would end after a minute with EIO and fail the test instead of hanging it.
    const watched_syncs slow([&](int) {
        flushing.release();
        return closed.try_acquire_for(std::chrono::minutes(1)) ? 0 : EIO;
    });
    request flush(started);
    flush.start(at(0, &IAsynFile::Flush));
    flushing.acquire();
    EXPECT_EQ(call([&] { return file->Close(); }), S_OK);
    closed.release();
    // The flush was already running, so it ends with its real result and not as aborted.
    EXPECT_EQ(flush.wait(), done);
}

TEST_P(asyn_file, a_stopping_frame_releases_the_operations_of_outstanding_requests) {
    ASSERT_EQ(open(path, platform::flag_write_through), S_OK);
    const auto sink = platform::make_object<operation_sink>();
    std::vector<com_ptr<IAsynIoOperation>> operations(20);
    started.stop([&] {
        for (std::size_t i = 0; i < operations.size(); ++i) {
            started.frame->CreateAsynIoOperation(sink.get(), operations[i].out());
            operations[i]->SetOpParam(0);
            operations[i]->NewOpBuffer(100);
            operations[i]->SetOpBufferRange(0, 100);
            // Operations 0, 5, 10 and 15 are flushes and the others write 100 bytes. All are
            // started while the frame stops, so none can count on a normal completion.
            EXPECT_EQ(i % 5 == 0 ? file->Flush(operations[i].get()) : file->Write(operations[i].get()), S_OK);
        }
        started.frame->DetachOperations(sink.get());
    });
    // detach gives up the pointer without releasing it, so the explicit Release returns the count.
    // Zero means that the test held the last reference; one kept by the frame would show as 1.
    for (com_ptr<IAsynIoOperation>& operation : operations) EXPECT_EQ(operation.detach()->Release(), 0u);
}

TEST_P(asyn_file, creation_empties_a_file_and_resizing_keeps_its_bytes) {
    EXPECT_EQ(resize(path, 10), failure(platform::file_not_found));
    folder.write("file", "0123456789");
    EXPECT_EQ(resize(path, 4), done);
    EXPECT_EQ(resize(path, 6), done);
    // The length is given because a string built from the literal alone would end at the first
    // zero.
    EXPECT_EQ(on_disk(), std::string("0123\0\0", 6));
    EXPECT_EQ(create(path, 3), done);
    EXPECT_EQ(on_disk(), std::string(3, 0));
    ASSERT_EQ(open(path), S_OK);
    EXPECT_EQ(create(path, 1), failure(platform::sharing_violation));
    // Dropping the last reference closes the file without a call of Close, which is why the same
    // creation now succeeds.
    file = nullptr;
    EXPECT_EQ(create(path, 1), done);
}

// The volume is mounted before the frame starts: only threads that are started afterwards can see it.
struct mounted_volume {
    small_volume volume{"tmpfs"};
};

// Bases are built in the order listed and destroyed in reverse. Swapping them would start the
// frame before the mount and remove the volume while the frame still runs.
class asyn_file_on_small_volume : protected mounted_volume, public asyn_file {};

INSTANTIATE_TEST_SUITE_P(modes, asyn_file_on_small_volume, testing::Values(mode::port, mode::port_less),
                         name_of);

TEST_P(asyn_file_on_small_volume, a_full_disk_shows_at_creation_and_growth_and_costs_no_bytes) {
    if (!volume) GTEST_SKIP() << "mounting is not allowed";
    constexpr std::uint32_t too_large = 2 * small_volume::size;
    const outcome full = failure(platform::disk_full);
    const std::string name = volume.path("file"), bytes = pattern(10'000);
    EXPECT_EQ(create(name, too_large), full);

    // The temporary stream closes at the end of the statement, so the bytes are in the file before
    // the resize.
    std::ofstream(volume.native() / "file") << bytes;
    EXPECT_EQ(resize(name, too_large), full);
    ASSERT_EQ(open(name), S_OK);
    EXPECT_EQ(call([&] { return file->SetFileSize(too_large, 0); }), E_FAIL);
    // The single byte would fit, but growing the file up to its position would not, so the write
    // fails and the content stays as it was.
    EXPECT_EQ(request(started, "x").run(at(too_large, &IAsynFile::Write)), full);
    EXPECT_EQ(content_on_disk(volume.native() / "file"), bytes);

    // The failures have kept no space, and a creation takes all that it asks for.
    EXPECT_EQ(create(volume.path("first"), small_volume::size * 3 / 4), done);
    // Three quarters and a half exceed the volume together. This fails only because the first
    // creation really took its space instead of leaving a sparse file.
    EXPECT_EQ(create(volume.path("second"), small_volume::size / 2), full);
}

} // namespace
} // namespace framework
