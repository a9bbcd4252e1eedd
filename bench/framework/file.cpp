// The frame's files beside plain system calls. Each run creates a file with its size and fills it; the file
// is made in the current folder.
//
// Compare medians of interleaved runs; "CPU" is the time of all threads:
//   build/release/bin/bench_file --benchmark_repetitions=9
//       --benchmark_enable_random_interleaving=true --benchmark_report_aggregates_only=true
#include "platform/files/file.h"
#include "interfaces/frame/asyn_file.h"
#include "mempool/mempool.h"
#include "platform/assertion.h"
#include "running_frame.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstring>
#include <fcntl.h>
#include <random>
#include <semaphore>
#include <unistd.h>

namespace {

constexpr std::string_view file_name = "bench_file.tmp";

// The file size must be a multiple of the piece size, because frame_writer stops when its position
// equals the file size. The workloads below make 4096 pieces, 128 pieces and one piece.
struct workload {
    std::uint32_t file_size;
    std::uint32_t piece_size;
    int outstanding; // requests of the frame
    bool unbuffered; // the frame then gathers slips
};

constexpr workload buffered{1 << 30, 256 << 10, 4, false};
constexpr workload unbuffered{1 << 30, 8 << 20, 1, true};
constexpr workload unbuffered_small{12 << 10, 12 << 10, 1, true};

void require(bool success) {
    if (!success) platform::fail("the benchmark's file cannot be written");
}

// One blocking call after the other, from one buffer.
class plain_writer {
public:
    explicit plain_writer(const workload& work) : work_(work) {
        std::memset(buffer_.get(), 'x', work.piece_size);
    }

    void write_file() {
        const int file =
            open(file_name.data(), O_RDWR | O_CREAT | (work_.unbuffered ? O_DIRECT | O_DSYNC : 0), 0666);
        // Reserves the whole file first, as the frame does with CreateFileWithSize, so that the
        // writes don't have to extend it.
        require(fallocate(file, 0, 0, work_.file_size) == 0);
        for (off_t position = 0; position < work_.file_size; position += work_.piece_size)
            require(pwrite(file, buffer_.get(), work_.piece_size, position) == work_.piece_size);
        close(file);
    }

private:
    const workload work_;
    // O_DIRECT needs an aligned buffer, hence the alignment to a slip.
    const std::unique_ptr<void, decltype(&free)> buffer_{aligned_alloc(slip_size(), work_.piece_size), free};
};

// Starts an operation's next write when its last one has completed.
class frame_writer : platform::com_object<IAsynIoOperationEvents> {
public:
    // Prepares and fills the operations once; each write_file then reuses them with their data, so
    // that filling isn't part of the measured time.
    explicit frame_writer(const workload& work) : work_(work), operations_(work.outstanding) {
        AddRef(); // not on the heap
        for (com_ptr<IAsynFileScatterOperation>& operation : operations_) {
            frame_->CreateScatterOperation(this, operation.out());
            operation->SetOpParam(0);
            work_.unbuffered ? add_slips(*operation) : add_buffer(*operation);
        }
        frame_.run([&] { frame_->CreateFile(file_.out()); });
    }
    // The operations go first, and on the frame's thread, because their segments point to the
    // slips that are freed next.
    ~frame_writer() override {
        frame_.run([&] { operations_.clear(); });
        std::ranges::for_each(slips_, slip_free);
    }

    // Only starts the creation. The rest happens in OnIoComplete, which releases closed_ after the
    // last write.
    void write_file() {
        frame_.run([&] {
            // One writer writes the file many times, so both counters start again. The first
            // operation is borrowed for the creation and writes data afterwards.
            next_ = written_ = 0;
            frame_->CreateFileWithSize(operations_[0].get(), work_.file_size, 0, file_name.size(),
                                       file_name.data());
        });
        closed_.acquire();
    }

private:
    void add_buffer(IAsynIoOperation& operation) {
        char* data = nullptr;
        operation.NewOpBuffer(work_.piece_size);
        operation.SetOpBufferRange(0, work_.piece_size);
        operation.GetOpBuffer(&data, nullptr);
        std::memset(data, 'x', work_.piece_size);
    }

    void add_slips(IAsynFileScatterOperation& operation) {
        // With slips of 4 KiB, for example, a piece of 8 MiB takes 2048 of them and one of 12 KiB
        // takes 3.
        const std::uint32_t count = work_.piece_size / slip_size();
        void** segments = nullptr;
        operation.SetSegmentCount(count);
        operation.GetSegments(nullptr, &segments);
        // Fills the operation's own array in place; slips_ keeps a second copy of each pointer for
        // the destructor.
        for (void*& slip : std::span(segments, count))
            slip = slips_.emplace_back(std::memset(slip_alloc(), 'x', slip_size()));
        std::shuffle(segments, segments + count, std::minstd_rand()); // as in a pool that has been in use
    }

    // Tells the steps apart by written_: 0 means that the creation has completed. Near the end,
    // with 4 operations, the first 3 of the last 4 completions find nothing left to start, and the
    // fourth closes the file. The counters have no lock and rely on completions arriving one at a
    // time.
    HRESULT OnIoComplete(IAsynIoOperation* operation) override {
        std::int32_t error = 0;
        std::uint32_t bytes = 0;
        operation->GetIoResult(&error, &bytes);
        require(error == 0);
        written_ += bytes;
        if (written_ == 0) {
            on_created();
        } else if (written_ < work_.file_size) {
            write_next(*operation);
        } else {
            // Closes before waking write_file, whose caller removes the file at once.
            file_->Close();
            closed_.release();
        }
        return S_OK;
    }

    void on_created() {
        using namespace platform;
        const std::uint32_t flags = work_.unbuffered ? std::uint32_t{flag_unbuffered} : 0;
        // Opens the file by name, since the creation was given no file object to open.
        require(file_->Open(file_name.size(), file_name.data(), access_read | access_write, share_read,
                            open_existing, flags) == S_OK);
        for (const auto& operation : operations_) write_next(*operation);
    }

    void write_next(IAsynIoOperation& operation) {
        if (next_ == work_.file_size) return;
        // Takes the current position and moves next_ on: the first four buffered writes go to 0,
        // 256 KiB, 512 KiB and 768 KiB. The largest position is 1 << 30, which fits in 32 bits.
        operation.SetOpPosition(std::exchange(next_, next_ + work_.piece_size), 0);
        require((work_.unbuffered ? file_->WriteGather(&operation) : file_->Write(&operation)) == S_OK);
    }

    const workload work_;
    // Declared before the file and the operations, so that the frame is destroyed after them.
    running_frame frame_;
    com_ptr<IAsynFile> file_;
    std::vector<com_ptr<IAsynFileScatterOperation>> operations_;
    std::vector<void*> slips_;
    std::uint32_t next_ = 0; // position of the next write
    std::uint32_t written_ = 0;
    std::binary_semaphore closed_{0};
};

template <class Writer>
void write_files(benchmark::State& state, const workload& work) {
    Writer writer(work);
    // Warms up: a virtual machine must fetch memory that has been free for a while from its host.
    writer.write_file();
    unlink(file_name.data());
    for (auto _ : state) {
        writer.write_file();
        state.PauseTiming();
        // Removed outside the measured time, so that the next run has to create the file again.
        unlink(file_name.data());
        state.ResumeTiming();
    }
    state.SetBytesProcessed(state.iterations() * work.file_size);
}

void compare(const std::string& name, const workload& work) {
    using benchmark::RegisterBenchmark;
    // Real time is what counts, since the frame's work happens on other threads than the one that
    // waits.
    for (auto* const run : {RegisterBenchmark((name + "/frame").c_str(), write_files<frame_writer>, work),
                            RegisterBenchmark((name + "/pwrite").c_str(), write_files<plain_writer>, work)})
        run->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);
}

} // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    compare("buffered_256k", buffered);
    compare("unbuffered_8m", unbuffered);
    compare("small_file_12k", unbuffered_small);
    benchmark::RunSpecifiedBenchmarks();
}
