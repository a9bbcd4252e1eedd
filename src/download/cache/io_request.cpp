#include "download/cache/io_request.h"

namespace brundle {

std::vector<io_request> make_read_requests(unit_id unit, const range_queue& bytes,
                                           const io_result_listener& listener) {
    std::vector<io_request> requests;
    page_index next = 0; // two ranges may share a page
    for (const range& piece : bytes.ranges()) {
        for (next = std::max(next, first_page(piece)); next < end_page(piece); ++next) {
            if (requests.empty() || !requests.back().continues_with(next))
                requests.push_back({io_type::read, unit, listener, next});
            requests.back().pages.push_back(std::make_shared<page_memory>());
        }
    }
    for (io_request& request : requests) request.payload = parts_in(bytes, request.bytes());
    return requests;
}

std::vector<io_request> split(const io_request& whole, std::size_t part_pages) {
    std::vector<io_request> parts;
    for (std::size_t offset = 0; offset < whole.pages.size(); offset += part_pages) {
        const std::size_t end = std::min(offset + part_pages, whole.pages.size());
        io_request part{whole.type, whole.unit, whole.listener, whole.first + offset};
        part.pages.assign(whole.pages.begin() + offset, whole.pages.begin() + end);
        part.payload = parts_in(whole.payload, part.bytes());
        parts.push_back(std::move(part));
    }
    return parts;
}

} // namespace brundle
