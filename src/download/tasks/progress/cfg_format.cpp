// Numbers are little-endian and unaligned. A text is a u32 length and that many bytes. Fillers are zeros.
//
//   filler 1, u32 version, filler 2, u64 file size, u8 temporary suffix, text name
//   u8 kind; for source_kind::other: text URL, text referrer (not in version 1)
//   text origin URL, filler 4, text referrer, u32 block size
//   u32 count of missing ranges, each: u64 position, u64 length, filler 1
//   u32 count of sources, each: text URL, filler 2, u32 count of ranges, each: u64 position, u64 length
//   u32 length of a BCID, u32 count of BCIDs, each: u32 block index, the BCID, filler 1
//   u64 total, u32 value, 20 x u32 counter, u32 count of named counters, each: text name, u64 value, filler 2
//   u8 data file byte, filler 4, text alternative name, text forced name
#include "download/tasks/progress/cfg_format.h"

#include "plugin_support/base/exceptions.h"
#include "plugin_support/wire/byte_stream.h"

#include <algorithm>
#include <bit>
#include <limits>

namespace ferrant {
namespace {

using plugin_support::byte_stream;
using plugin_support::file_exception;

constexpr std::uint32_t format_version = 101;
constexpr std::uint32_t version_without_other_referrer = 1;

// Appends fields to a buffer that grows.
class cfg_writer {
public:
    void u8(std::uint8_t value) { bytes(&value, sizeof value); }
    void u32(std::uint32_t value) { bytes(&value, sizeof value); }
    void u64(std::uint64_t value) { bytes(&value, sizeof value); }
    void count(std::size_t value) { u32(static_cast<std::uint32_t>(value)); }
    void bytes(const void* data, std::size_t size) { content_.append(static_cast<const char*>(data), size); }
    void filler(std::size_t size) { content_.append(size, '\0'); }
    void text(std::string_view value) {
        if (value.size() > max_text_length) value = {}; // a part of a URL would be another URL
        count(value.size());
        content_.append(value);
    }
    void byte_range(range value) {
        u64(value.pos());
        u64(value.length());
    }

    std::string take() { return std::move(content_); }

private:
    std::string content_;
};

void write_head(cfg_writer& out, const cfgdata_info& record) {
    out.filler(1);
    out.u32(format_version);
    out.filler(2);
    out.u64(record.file_size);
    out.u8(record.uses_temp_suffix);
    out.text(record.name);
    out.u8(static_cast<std::uint8_t>(record.kind));
    if (record.kind == source_kind::other) {
        out.text(record.other_url);
        out.text(record.other_referrer);
    }
    out.text(record.origin_url);
    out.filler(4);
    out.text(record.referrer);
    out.u32(record.block_size() != 0 ? record.block_size() : calc_block_size(record.file_size));
}

void write_ranges(cfg_writer& out, const cfgdata_info& record) {
    range_queue missing;
    record.ranges.downloaded.gaps_in(range(0, record.file_size), missing);
    out.count(missing.ranges().size());
    for (const range& r : missing.ranges()) {
        out.byte_range(r);
        out.filler(1);
    }
    out.count(record.ranges.by_url.size());
    for (const auto& [url, delivered] : record.ranges.by_url) {
        out.text(url);
        out.filler(2);
        out.count(delivered.ranges().size());
        for (const range& r : delivered.ranges()) out.byte_range(r);
    }
}

// Merges the two sorted lists. A calculated BCID takes the place of a verified one.
void write_bcids(cfg_writer& out, const cfgdata_info& record) {
    using entry = std::pair<std::uint32_t, content_id>;
    std::vector<entry> all;
    const bcids_info& calculated = record.calculator.get_bcids();
    std::set_union(calculated.begin(), calculated.end(), record.verified_bcids.begin(),
                   record.verified_bcids.end(), std::back_inserter(all),
                   [](const auto& a, const auto& b) { return a.first < b.first; });
    out.count(sizeof(content_id));
    out.count(all.size());
    for (const auto& [index, bcid] : all) {
        out.u32(index);
        out.bytes(bcid.data(), bcid.size());
        out.filler(1);
    }
}

void write_statistic(cfg_writer& out, const hub_statistic& statistic) {
    out.u64(statistic.total);
    out.u32(statistic.value);
    auto counters = statistic.counters;
    counters[hub_statistic::download_time] = statistic.elapsed_milliseconds();
    for (const std::uint32_t counter : counters) out.u32(counter);
    out.count(statistic.named_counters.size());
    for (const auto& [name, value] : statistic.named_counters) {
        out.text(name);
        out.u64(value);
        out.filler(2);
    }
}

void require(bool condition, const char* damage) {
    if (!condition) throw file_exception(std::string("cfg_file::read, ") + damage);
}

std::string read_text(byte_stream& in) {
    const std::string text = in.read_string_host_order();
    require(text.size() <= max_text_length, "text too long");
    return text.substr(0, text.find('\0'));
}

// Reads a count and that many ranges in any order, and returns their union inside the file.
range_queue read_ranges(byte_stream& in, std::uint64_t file_size, std::size_t filler) {
    range_list ranges;
    for (std::uint32_t left = in.read_u32(); left > 0; --left) {
        const std::uint64_t position = in.read_u64();
        const std::uint64_t length = in.read_u64();
        in.skip(filler);
        if (position < file_size && length != 0)
            ranges.emplace_back(position, std::min(length, file_size - position));
    }
    return ranges;
}

void read_head(byte_stream& in, cfgdata_info& record) {
    in.skip(1);
    const std::uint32_t version = in.read_u32();
    if (version > format_version) throw cfgversion_error(version);
    in.skip(2);
    record.file_size = in.read_u64();
    record.uses_temp_suffix = in.read_u8() != 0;
    record.name = read_text(in);
    record.is_name_given = !record.name.empty();
    record.kind = static_cast<source_kind>(in.read_u8());
    if (record.kind == source_kind::other) {
        record.other_url = read_text(in);
        if (version != version_without_other_referrer) record.other_referrer = read_text(in);
    }
    record.origin_url = read_text(in);
    in.skip(4);
    record.referrer = read_text(in);
}

// Any of the block sizes goes with any file size: the size may have become known after the first blocks.
void read_block_size(byte_stream& in, cfgdata_info& record) {
    const std::uint32_t stored = in.read_u32();
    const std::uint32_t size = record.is_size_known() ? stored : min_block_size;
    require(std::has_single_bit(size) && size >= min_block_size && size <= max_block_size,
            "wrong block size");
    require(record.file_size / size < std::numeric_limits<std::uint32_t>::max(), "too many blocks");
    record.set_block_size(size);
}

void read_range_maps(byte_stream& in, cfgdata_info& record) {
    const range_queue missing = read_ranges(in, record.file_size, 1);
    if (record.is_size_known()) missing.gaps_in(range(0, record.file_size), record.ranges.downloaded);
    std::map<std::string, range_list> sources; // all URLs that were too long to store share the empty one
    for (std::uint32_t left = in.read_u32(); left > 0; --left) {
        const std::string url = read_text(in);
        in.skip(2);
        const range_queue delivered = read_ranges(in, record.file_size, 0);
        for (const range& r : delivered.ranges()) sources[url].push_back(r);
    }
    for (auto& [url, delivered] : sources) record.ranges.range_map(url) = std::move(delivered);
}

void read_bcids(byte_stream& in, cfgdata_info& record) {
    const std::uint32_t length = in.read_u32();
    require(length >= sizeof(content_id), "BCID too short");
    bcids_info& bcids = record.calculator.get_bcids();
    for (std::uint32_t left = in.read_u32(); left > 0; --left) {
        const std::uint32_t index = in.read_u32();
        content_id bcid;
        in.read_bytes(bcid.data(), bcid.size());
        in.skip(length - bcid.size() + 1);
        if (bcids.block_range(index, 0).pos() < record.file_size) bcids.set(index, bcid);
    }
}

void read_statistic(byte_stream& in, hub_statistic& statistic) {
    statistic.total = in.read_u64();
    statistic.value = in.read_u32();
    for (std::uint32_t& counter : statistic.counters) counter = in.read_u32();
    for (std::uint32_t left = in.read_u32(); left > 0; --left) {
        const std::string name = read_text(in);
        statistic.named_counters[name] = in.read_u64();
        in.skip(2);
    }
}

void read_tail(byte_stream& in, cfgdata_info& record) {
    record.data_file_byte = in.read_u8();
    in.skip(4);
    // A name that the caller has set for this run stays, unless one is stored.
    for (std::string* name : {&record.alternative_name, &record.forced_name})
        if (std::string stored = read_text(in); !stored.empty()) *name = std::move(stored);
}

} // namespace

std::string encode_cfg(const cfgdata_info& record) {
    cfg_writer out;
    write_head(out, record);
    write_ranges(out, record);
    write_bcids(out, record);
    write_statistic(out, record.statistic);
    out.u8(record.data_file_byte);
    out.filler(4);
    out.text(record.alternative_name);
    out.text(record.forced_name);
    return out.take();
}

void decode_cfg(std::string_view content, cfgdata_info& record) {
    byte_stream in(content.data(), content.size());
    try {
        read_head(in, record);
        read_block_size(in, record);
        read_range_maps(in, record);
        read_bcids(in, record);
        read_statistic(in, record.statistic);
        read_tail(in, record);
    } catch (const plugin_support::p2p_cmd_exception&) {
        throw file_exception("cfg_file::read, _pos + length > _end");
    }
}

} // namespace ferrant
