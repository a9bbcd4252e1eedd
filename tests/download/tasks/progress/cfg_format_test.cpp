#include "download/tasks/progress/cfg_format.h"

#include "download/tasks/progress/sample_record.h"
#include "plugin_support/base/exceptions.h"
#include "support/failure_of.h"

#include <gmock/gmock.h>

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

std::string number(std::uint64_t value, int width) {
    std::string bytes;
    for (; width > 0; --width, value >>= 8) bytes += static_cast<char>(value);
    return bytes;
}
std::string u32(std::uint64_t value) {
    return number(value, 4);
}
std::string u64(std::uint64_t value) {
    return number(value, 8);
}
std::string zeros(std::size_t count) {
    return std::string(count, '\0');
}
std::string text(const std::string& value) {
    return u32(value.size()) + value;
}
std::string missing_range(std::uint64_t position, std::uint64_t length) {
    return u64(position) + u64(length) + zeros(1);
}
std::string bcid_entry(std::uint32_t index, std::uint8_t first_byte, std::size_t length = 20) {
    return u32(index) + number(first_byte, 1) + zeros(length);
}

// The progress file of the sample record, spelled out in parts that a test can replace.
struct sample_bytes {
    std::uint32_t version = 101;
    std::uint64_t file_size = 1'000'000;
    std::string name = "name";
    std::string kind = "\2" + text("other") + text("oref");
    std::uint32_t block_size = 262'144;
    std::string missing = u32(2) + missing_range(100, 100) + missing_range(300, 999'700);
    std::string sources = u32(2) + text("a") + zeros(2) + u32(1) + u64(0) + u64(100) + //
                          text("b") + zeros(2) + u32(1) + u64(200) + u64(100);
    std::string bcids = u32(20) + u32(3) + bcid_entry(0, 0xA0) + bcid_entry(1, 0xC1) + bcid_entry(3, 0xC3);
    std::uint32_t milliseconds = 5000;
    std::string names = text("alt") + text("forced");

    std::string all() const {
        return zeros(1) + u32(version) + zeros(2) + u64(file_size) + "\1" + text(name) + kind +
               text("origin") + zeros(4) + text("ref") + u32(block_size) + missing + sources + bcids +
               u64(11) + u32(12) + u32(milliseconds) + zeros(18 * 4) + u32(13) + u32(1) + text("n") + u64(7) +
               zeros(2) + "\16" + zeros(4) + names;
    }
};

std::string failure_of_reading(const std::string& content) {
    cfgdata_info record;
    return failure_of<plugin_support::file_exception>([&] { decode_cfg(content, record); });
}

// Checks that the record is written as the sample. Only its download time may have gone on.
void expect_sample(const cfgdata_info& record) {
    const std::string written = encode_cfg(record);
    cfgdata_info read;
    decode_cfg(written, read);
    const std::uint32_t milliseconds = read.statistic.counters[hub_statistic::download_time];
    EXPECT_GE(milliseconds, 5000);
    EXPECT_EQ(written, sample_bytes{.milliseconds = milliseconds}.all());
}

TEST(cfg_format, writes_and_reads_every_field) {
    cfgdata_info written, read;
    fill_sample(written);
    expect_sample(written);

    decode_cfg(sample_bytes().all() + "the tail of a longer record", read);
    expect_sample(read);
    EXPECT_TRUE(read.is_name_given);
    EXPECT_EQ(read.calculator.get_bcids().size(), 3);
    EXPECT_TRUE(read.verified_bcids.empty()); // stored BCIDs are checked again
}

TEST(cfg_format, download_time_counts_on) {
    cfgdata_info written, read;
    written.statistic.last_tick -= 7000;
    decode_cfg(encode_cfg(written), read);
    EXPECT_GE(read.statistic.elapsed_seconds(), 7);
}

TEST(cfg_format, reads_version_1_and_refuses_a_newer_one) {
    cfgdata_info record;
    EXPECT_EQ(failure_of<cfgversion_error>([&] { decode_cfg(sample_bytes{.version = 102}.all(), record); }),
              "cfgfile error version: 102");
    EXPECT_EQ(record.file_size, 0);

    record.alternative_name = "set for this run";
    decode_cfg(
        sample_bytes{.version = 1, .kind = "\2" + text("other"), .names = text("") + text({"a\0b", 3})}.all(),
        record);
    EXPECT_EQ(record.origin_url, "origin");
    EXPECT_EQ(record.alternative_name, "set for this run");
    EXPECT_EQ(record.forced_name, "a");
}

TEST(cfg_format, an_unknown_size_loads_no_progress) {
    cfgdata_info record;
    decode_cfg(sample_bytes{.file_size = 0, .block_size = 0}.all(), record);
    EXPECT_EQ(record.ranges, range_maps());
    EXPECT_EQ(record.calculator.get_bcids(), bcids_info(262'144));
}

TEST(cfg_format, refuses_a_file_that_is_cut_anywhere) {
    const std::string whole = sample_bytes().all();
    for (std::size_t length = 0; length < whole.size(); ++length)
        EXPECT_THAT(failure_of_reading(whole.substr(0, length)),
                    HasSubstr("cfg_file::read, _pos + length > _end"));
}

TEST(cfg_format, refuses_damaged_fields) {
    const std::pair<sample_bytes, const char*> cases[] = {
        {{.name = std::string(2048, 'x')}, "no failure"},
        {{.name = std::string(2049, 'x')}, "text too long"},
        {{.block_size = 0}, "wrong block size"},
        {{.block_size = 128 << 10}, "wrong block size"},
        {{.block_size = 768 << 10}, "wrong block size"},
        {{.block_size = 4 << 20}, "wrong block size"},
        {{.file_size = range::open}, "too many blocks"},
        {{.bcids = u32(19) + u32(1) + bcid_entry(0, 1, 19)}, "BCID too short"},
        {{.bcids = u32(0xFFFFFFFF) + u32(1) + bcid_entry(0, 1)}, "> _end"},
        {{.missing = u32(0xFFFFFFFF)}, "> _end"},
    };
    for (const auto& [file, failure] : cases) EXPECT_THAT(failure_of_reading(file.all()), HasSubstr(failure));
}

TEST(cfg_format, merges_ranges_and_keeps_everything_inside_the_file) {
    const sample_bytes file{
        .missing = u32(5) + missing_range(900'000, range::open - 1) + missing_range(50, 100) +
                   missing_range(100, 100) + missing_range(500, 0) + missing_range(2'000'000, 1),
        .sources = u32(2) + text("a") + zeros(2) + u32(2) + u64(999'999) + u64(5) + u64(0) + u64(1) + //
                   text("b") + zeros(2) + u32(1) + u64(1'000'000) + u64(5),
        .bcids = u32(24) + u32(2) + bcid_entry(4, 1, 24) + bcid_entry(3, 2, 24)};
    cfgdata_info record;
    decode_cfg(file.all(), record);
    EXPECT_THAT(record.ranges.downloaded.ranges(), ElementsAre(range(0, 50), range::between(200, 900'000)));
    EXPECT_THAT(record.ranges.url_totals(), ElementsAre(Pair("a", 2)));
    const bcids_info& bcids = record.calculator.get_bcids();
    EXPECT_THAT(std::vector(bcids.begin(), bcids.end()), ElementsAre(Pair(3, content_id{2})));
}

TEST(cfg_format, a_url_that_is_too_long_does_not_cost_the_progress) {
    cfgdata_info written, read;
    fill_sample(written);
    written.origin_url.assign(3000, 'u');
    written.ranges.range_map(written.origin_url) = range(0, 10);
    written.ranges.range_map(written.origin_url + '2') = range(10, 20);
    decode_cfg(encode_cfg(written), read);
    EXPECT_EQ(read.origin_url, "");
    EXPECT_EQ(read.ranges.downloaded, written.ranges.downloaded);
    EXPECT_EQ(read.ranges.keep_only("a"), range_queue(range_list{{0, 30}, {200, 100}}));
}

TEST(range_maps, takes_back_ranges_and_sources) {
    range_maps maps{.downloaded = range(0, 300)};
    maps.range_map("a") = range_list{{0, 100}, {250, 50}};
    maps.range_map("b") = range(100, 100);
    maps.range_map("c") = range(200, 50);
    EXPECT_THAT(maps.urls_overlapping(range_list{{99, 2}, {299, 1}}), ElementsAre("a", "b", "a"));

    maps.subtract_all(range(90, 20));
    EXPECT_EQ(maps.total_of("b"), 90);
    EXPECT_EQ(maps.keep_only("a"), range::between(110, 250));
    EXPECT_THAT(maps.url_totals(), ElementsAre(Pair("a", 140)));
    EXPECT_EQ(maps.downloaded, maps.range_map("a"));
}

} // namespace
} // namespace ferrant
