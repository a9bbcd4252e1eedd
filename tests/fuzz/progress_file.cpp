// Fuzzes the reader of progress files. What it accepts must be a sound record that can be stored again.
#include "download/tasks/progress/cfg_format.h"
#include "download/tasks/progress/sample_record.h"
#include "fuzz/fuzzer.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/base/exceptions.h"

using namespace ferrant;

namespace {

void check_inside(const range_queue& ranges, std::uint64_t file_size) {
    vorhelm_assert(range_queue(ranges.ranges()) == ranges); // sorted and merged
    for (const range& r : ranges.ranges())
        vorhelm_assert(r.length() != 0 && r.pos() < file_size && r.length() <= file_size - r.pos());
}

} // namespace

std::vector<std::string> fuzz_seeds() {
    cfgdata_info record;
    const std::string empty = encode_cfg(record);
    fill_sample(record);
    return {empty, encode_cfg(record)};
}

void fuzz_one(std::string_view input) {
    cfgdata_info record, again;
    try {
        decode_cfg(input, record);
    } catch (const plugin_support::file_exception&) {
        return;
    } catch (const cfgversion_error&) {
        return;
    }
    check_inside(record.ranges.downloaded, record.file_size);
    for (const auto& [url, ranges] : record.ranges.by_url) check_inside(ranges, record.file_size);
    const bcids_info& bcids = record.calculator.get_bcids();
    for (const auto& [index, bcid] : bcids)
        check_inside(bcids.block_range(index, record.file_size), record.file_size);

    decode_cfg(encode_cfg(record), again);
    vorhelm_assert(again.ranges == record.ranges && again.calculator.get_bcids() == bcids);
}
