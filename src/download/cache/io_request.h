#pragma once

#include "download/cache/page.h"

#include <functional>
#include <vector>

namespace brundle {

enum class io_type { read, write };

// How a request ended.
struct io_result {
    enum class kind {
        completed,
        failed,
        interrupted, // writes only: the unit's file was detached or replaced first
        cancelled,   // the unit was closed, and its id may be another's by now
    };

    kind outcome;
    std::uint32_t error = 0;
};

struct io_request;

// Receives a request that has ended. A request that is retried ends in parts, each with a call of its own;
// together they have the pages of the whole.
using io_result_listener = std::function<void(io_request&, io_result)>;

// A transfer of adjacent pages between memory and a unit's file. It keeps its memory until it has ended,
// whatever happens to the unit meanwhile.
struct io_request {
    // An operation counts its bytes in 32 bits.
    static constexpr std::size_t max_pages = 1 << 18;

    io_type type;
    unit_id unit;
    io_result_listener listener;
    page_index first = 0;
    std::vector<shared_page> pages;
    // The valid bytes that the transfer is for. Bytes that are discarded meanwhile leave it, so they are
    // neither loaded nor reported.
    range_queue payload;

    range bytes() const { return page_bytes(first, pages.size()); }
    // Returns true if the page can be appended.
    bool continues_with(page_index index) const {
        return index == first + pages.size() && pages.size() < max_pages;
    }
};

// Returns the requests that read a set of bytes into new memory: one for each run of adjacent pages.
std::vector<io_request> make_read_requests(unit_id unit, const range_queue& bytes,
                                           const io_result_listener& listener);

// Cuts a request into consecutive parts of at most `part_pages` pages.
std::vector<io_request> split(const io_request& whole, std::size_t part_pages);

} // namespace brundle
