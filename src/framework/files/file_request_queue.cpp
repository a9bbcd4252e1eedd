#include "framework/files/file_request_queue.h"

namespace framework {
namespace {

template <class Queue>
file_request pop_front(Queue& queue) {
    file_request first = std::move(queue.front());
    queue.pop_front();
    return first;
}

} // namespace

void file_request_queue::place_create(file_request request) {
    creations_.push_back(std::move(request));
}

void file_request_queue::place_io(file_request request) {
    const platform::handle file = request.record->device();
    const std::uint64_t position = request.record->position;
    batch* const last = find_last_batch(file);
    const bool in_progress = last && last == &batches_.front() && creations_.empty();
    if (last && !in_progress)
        last->transfers.emplace_hint(last->transfers.lower_bound(position), position, std::move(request));
    else
        add_batch({.file = file, .transfers = {{position, std::move(request)}}});
}

void file_request_queue::place_flush(file_request request) {
    const platform::handle file = request.record->device();
    if (batch* const last = find_last_batch(file))
        last->flushes.push_back(std::move(request));
    else
        add_batch({.file = file, .flushes = {std::move(request)}});
}

std::optional<file_request> file_request_queue::take_next() {
    if (!creations_.empty()) return pop_front(creations_);
    if (batches_.empty()) return std::nullopt;
    auto& [file, transfers, flushes] = batches_.front();
    file_request next =
        transfers.empty() ? pop_front(flushes) : std::move(transfers.extract(transfers.begin()).mapped());
    if (transfers.empty() && flushes.empty()) remove_first_batch();
    return next;
}

file_request_queue::batch* file_request_queue::find_last_batch(platform::handle file) const {
    const auto found = last_batches_.find(file);
    return found == last_batches_.end() ? nullptr : found->second;
}

// Allocates before it links the batch in, so that std::bad_alloc leaves the queue as it was.
void file_request_queue::add_batch(batch added) {
    std::list<batch> node;
    batch& last = node.emplace_back(std::move(added));
    last_batches_[last.file] = &last;
    batches_.splice(batches_.end(), node);
}

void file_request_queue::remove_first_batch() {
    const batch& first = batches_.front();
    if (find_last_batch(first.file) == &first) last_batches_.erase(first.file);
    batches_.pop_front();
}

} // namespace framework
