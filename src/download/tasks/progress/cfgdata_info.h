#pragma once

#include "download/tasks/content_ids/bcid_calculator.h"
#include "download/tasks/content_ids/hub_bcid_record.h"
#include "download/tasks/progress/hub_statistic.h"
#include "plugin_support/base/assertion.h"

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace ferrant {

// The source that error correction has settled on. The numbers are stored.
enum class source_kind : std::uint8_t {
    unset = 0,
    plain = 1,  // none in particular
    other = 2,  // the server of `other_url`
    origin = 3, // the origin
};

// The ranges of a data file that are on the disk, and the sources that delivered them.
struct range_maps {
    range_queue downloaded;
    std::map<std::string, range_queue, std::less<>> by_url;

    bool operator==(const range_maps&) const = default;

    // Returns the ranges of a source, adding an empty entry if it has none.
    range_queue& range_map(const std::string& url) { return by_url[url]; }
    // Removes the ranges from every source and from the downloaded ranges.
    void subtract_all(const range_queue& ranges);
    // Removes all other sources, and their ranges from the downloaded ranges. Returns those ranges.
    range_queue keep_only(std::string_view url);
    void clear() { *this = {}; }

    // Returns the number of bytes that a source delivered.
    std::uint64_t total_of(std::string_view url) const;
    // Returns that number for every source.
    std::vector<std::pair<std::string, std::uint64_t>> url_totals() const;
    // Returns, for one range after another, the sources that delivered a part of it. One may appear
    // repeatedly.
    std::vector<std::string> urls_overlapping(const range_queue& ranges) const;
};

// The progress record of a download: all that is needed to continue it. The progress file stores it, except
// where a field says otherwise. Frame thread only.
struct cfgdata_info {
    std::uint64_t file_size = 0; // 0 while it is unknown
    bool uses_temp_suffix = false;
    std::string data_path; // not stored

    std::string name;           // as the caller gave it, before it was cut or numbered
    bool is_name_given = false; // not stored: a record that was read has it if it has a name
    std::string alternative_name;
    std::string forced_name;

    std::string origin_url;
    std::string referrer;
    source_kind kind = source_kind::unset;
    std::string other_url; // both stored only with source_kind::other
    std::string other_referrer;

    range_maps ranges;

    // The verified and the calculated BCIDs are stored as one list, which is read back as the calculator's.
    bcids_info verified_bcids;
    bcid_calculator calculator;
    hub_bcid_record hub_bcids; // not stored

    hub_statistic statistic;
    std::uint8_t data_file_byte = 0; // the client's, for the report to the hub

    bool is_size_known() const { return file_size != 0; }
    std::uint32_t block_size() const {
        debug_assert(verified_bcids.block_size() == calculator.get_bcids().block_size());
        return verified_bcids.block_size();
    }
    // Sets the block size of the verified and of the calculated BCIDs.
    void set_block_size(std::uint32_t size) {
        verified_bcids.set_block_size(size);
        calculator.get_bcids().set_block_size(size);
    }
};

} // namespace ferrant
