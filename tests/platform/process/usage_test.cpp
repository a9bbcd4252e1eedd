#include "platform/process/usage.h"

#include <array>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <string>
#include <sys/mman.h>
#include <unistd.h>

namespace {

using namespace platform;

constexpr std::uint64_t mebibyte = 1 << 20;

// The kernel's own account of the processor time, which counts in longer steps.
struct coarse_time {
    std::uint64_t user, kernel, step;
};

coarse_time read_coarse_time() {
    std::ifstream stat("/proc/self/stat");
    std::string skipped;
    for (int field = 1; field < 14; ++field) stat >> skipped;
    std::uint64_t user = 0, kernel = 0;
    stat >> user >> kernel;
    const std::uint64_t step = 1000 / static_cast<std::uint64_t>(sysconf(_SC_CLK_TCK));
    return {user * step, kernel * step, step};
}

TEST(process_usage, measures_processor_time) {
    while (used_processor_time().user < 50 || used_processor_time().kernel < 50) counted_transfers();
    const coarse_time before = read_coarse_time();
    const processor_time used = used_processor_time();
    const coarse_time after = read_coarse_time();
    EXPECT_GE(used.user + before.step, before.user);
    EXPECT_LE(used.user, after.user + after.step);
    EXPECT_GE(used.kernel + before.step, before.kernel);
    EXPECT_LE(used.kernel, after.kernel + after.step);
}

TEST(process_usage, measures_memory) {
    constexpr std::uint64_t size = 64 * mebibyte,
                            tolerance = 8 * mebibyte; // the kernel's counters are a bit late
    const auto before = used_memory();
    void* const block =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_POPULATE, -1, 0);
    ASSERT_NE(block, MAP_FAILED);
    const auto after = used_memory();
    munmap(block, size);
    ASSERT_TRUE(before && after);
    EXPECT_NEAR(after->resident - before->resident, size, tolerance);
    EXPECT_NEAR(after->private_memory - before->private_memory, size, tolerance);
    EXPECT_LE(after->private_memory, after->resident + tolerance) << "as nothing is swapped out";
}

TEST(process_usage, counts_reads_and_writes) {
    const int zeros = open("/dev/zero", O_RDWR | O_CLOEXEC);
    std::array<char, 300> buffer{};
    const auto before = counted_transfers();
    for (int i = 0; i < 5000; ++i) {
        EXPECT_EQ(write(zeros, buffer.data(), 200), 200);
        EXPECT_EQ(read(zeros, buffer.data(), 300), 300);
        EXPECT_EQ(read(zeros, buffer.data(), 300), 300);
    }
    const auto after = counted_transfers();
    close(zeros);
    ASSERT_TRUE(before && after);
    // Other threads may have added a few.
    EXPECT_NEAR(after->read_count - before->read_count, 10'000, 500);
    EXPECT_NEAR(after->read_bytes - before->read_bytes, 3'000'000, 100'000);
    EXPECT_NEAR(after->write_count - before->write_count, 5000, 500);
    EXPECT_NEAR(after->write_bytes - before->write_bytes, 1'000'000, 100'000);
}

} // namespace
