#pragma once

#include "download/tasks/progress/cfgdata_info.h"

namespace ferrant {

// Gives every stored field of the record a value of its own.
inline void fill_sample(cfgdata_info& record) {
    record.file_size = 1'000'000;
    record.uses_temp_suffix = true;
    record.name = "name";
    record.alternative_name = "alt";
    record.forced_name = "forced";
    record.origin_url = "origin";
    record.referrer = "ref";
    record.kind = source_kind::other;
    record.other_url = "other";
    record.other_referrer = "oref";
    record.set_block_size(min_block_size);
    record.ranges.downloaded = range_list{{0, 100}, {200, 100}};
    record.ranges.range_map("b") = range(200, 100);
    record.ranges.range_map("a") = range(0, 100);
    record.verified_bcids.set(0, {0xA0});
    record.verified_bcids.set(3, {0xA3});
    record.calculator.get_bcids().set(3, {0xC3});
    record.calculator.get_bcids().set(1, {0xC1});
    record.statistic.total = 11;
    record.statistic.value = 12;
    record.statistic.counters[hub_statistic::download_time] = 5000;
    record.statistic.counters.back() = 13;
    record.statistic.add_named("n", 3);
    record.statistic.add_named("n", 4);
    record.data_file_byte = 14;
}

} // namespace ferrant
