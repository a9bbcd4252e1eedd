/*
 * Pins how byte counts, speeds and progress turn into text, with sizes and speeds side by side in
 * one table.
 */
#include "client/dialogs/transfers/transfer_texts.h"

#include <gtest/gtest.h>

namespace {

using namespace client;

TEST(transfer_texts, word_sizes_and_speeds) {
    // The unit changes at 1000 but the divisor is 1024, so 1000 bytes are 0 KB. From MB on, a size
    // is rounded to one decimal while a speed drops the fraction: 1'024'000 bytes are 0.98 MB,
    // shown as 1.0 MB and 0 MB/s.
    constexpr struct {
        std::uint64_t bytes;
        const char *size, *speed;
    } cases[] = {
        {0, "0 B", "0 B/s"},
        {999, "999 B", "999 B/s"},
        {1000, "0 KB", "0 KB/s"},
        {1'023'999, "999 KB", "999 KB/s"},
        {1'024'000, "1.0 MB", "0 MB/s"},
        {1'572'864, "1.5 MB", "1 MB/s"},
        {1'048'575'999, "1000.0 MB", "999 MB/s"},
        {1'048'576'000, "1.0 GB", "0 GB/s"},
        {5'000'000'000'000, "4656.6 GB", "4656 GB/s"},
    };
    for (const auto& [bytes, size, speed] : cases) {
        EXPECT_EQ(FormatTransferSize(bytes), size);
        EXPECT_EQ(FormatTransferSpeed(bytes), speed);
    }
}

TEST(transfer_texts, word_progress) {
    EXPECT_EQ(FormatTransferPercent(0, 0), "0%");
    EXPECT_EQ(FormatTransferPercent(579, 1000), "57%");
    EXPECT_EQ(FormatTransferPercent(1000, 1000), "100%");
    EXPECT_EQ(FormatTransferPercent(3000, 1000), "100%"); // the file has shrunk meanwhile
}

} // namespace
