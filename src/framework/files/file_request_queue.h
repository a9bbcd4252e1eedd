#pragma once

#include "framework/devices/asyn_io_operation.h"

#include <deque>
#include <list>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>

namespace framework {

// One piece of blocking file work. The record's type says what to do; its device and position say where.
struct file_request {
    asyn_io_operation* record = nullptr; // pending until the request has been carried out
    std::span<char> buffer;              // read_file, write_file
    std::span<void* const> slips;        // read_pages, write_pages
    std::uint64_t size = 0;              // create_file, resize_file
    std::string path;                    // create_file, resize_file
};

// Orders file requests so that the disk seeks little. Creations come first, in order of arrival. The other
// requests form batches, each for one file: its transfers by position, then its flushes. The batch in
// progress takes no more transfers, so a busy file cannot starve the others. A flush never overtakes an
// earlier request of its file.
class file_request_queue {
public:
    void place_create(file_request request);
    void place_io(file_request request);
    void place_flush(file_request request);

    // Removes and returns the next request, or nothing if the queue is empty.
    std::optional<file_request> take_next();

private:
    struct batch {
        platform::handle file;
        std::multimap<std::uint64_t, file_request> transfers; // by position
        std::list<file_request> flushes;
    };

    batch* find_last_batch(platform::handle file) const;
    void add_batch(batch added);
    void remove_first_batch();

    std::deque<file_request> creations_;
    std::list<batch> batches_;                                  // none is empty
    std::unordered_map<platform::handle, batch*> last_batches_; // by file
};

} // namespace framework
