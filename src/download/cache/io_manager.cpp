#include "download/cache/io_manager.h"

#include "interfaces/frame/asyn_io_operation_events.h"
#include "plugin_support/com/module_frame.h"

#include <array>

namespace brundle {
namespace {

using plugin_support::module_frame;

constexpr std::uint32_t start_failed_message = 1;
constexpr std::uint32_t transfer_error = IFileIoSystemEvents::transfer_error;

// The size of the parts, in pages, after the first and after the second failure.
constexpr std::array<std::size_t, 2> retry_part_pages{32, 1};

// Returns true if a transfer that came as far as `bytes` has moved the whole payload. A file may end inside
// the last page.
bool covers_payload(const io_request& request, std::uint64_t bytes) {
    return request.payload.span().end() <= request.bytes().pos() + bytes;
}

void show_to_hook(const io_request& read, IFileIoHook& hook) {
    for (std::size_t i = 0; i < read.pages.size(); ++i)
        hook.OnReadPage(page_bytes(read.first + i).pos(), page_size, read.pages[i]->data());
}

} // namespace

// Passes completions on to the manager, which detaches its operations before it is destroyed.
class io_manager::completion_sink final : public platform::com_object<IAsynIoOperationEvents> {
public:
    explicit completion_sink(io_manager& manager) : manager_(manager) {}

    HRESULT OnIoComplete(IAsynIoOperation* operation) override {
        std::intptr_t number = 0;
        std::int32_t error = 0;
        std::uint32_t bytes = 0;
        operation->GetOpParam(&number);
        operation->GetIoResult(&error, &bytes);
        manager_.on_operation_end(number, static_cast<std::uint32_t>(error), bytes);
        return S_OK;
    }

private:
    io_manager& manager_;
};

io_manager::io_manager(unit_table& units, std::function<void()> after_result)
    : units_(units), after_result_(std::move(after_result)),
      sink_(platform::make_object<completion_sink>(*this)) {}

io_manager::~io_manager() {
    // The transfers' memory may be freed only when their files are closed.
    units_.for_each([](file_io_unit& unit) { unit.detach_file(); });
    for (const auto& [number, running] : transfers_)
        if (running.operation) running.operation->Detach();
}

void io_manager::submit(std::vector<io_request> requests) {
    for (io_request& request : requests) add(std::move(request), 0);
}

void io_manager::drop_ranges(unit_id unit, io_type type, const range_queue& ranges) {
    for (auto& [number, running] : transfers_) {
        io_request& request = running.request;
        if (request.unit == unit && request.type == type)
            request.payload.subtract(parts_in(ranges, request.bytes()));
    }
}

void io_manager::cancel_unit(unit_id unit) {
    for (auto& [number, running] : transfers_)
        if (running.request.unit == unit) running.cancelled = true;
}

void io_manager::add(io_request request, std::uint32_t failures) {
    debug_assert(!request.pages.empty() && request.pages.size() <= io_request::max_pages);
    debug_assert(range_queue(request.bytes()).contains(request.payload));
    if (request.type == io_type::write) pages_being_written_ += request.pages.size();
    start(transfers_.emplace_hint(transfers_.end(), next_number_++, transfer{std::move(request), failures}));
}

auto io_manager::remove(transfer_map::iterator entry) -> transfer {
    transfer removed = std::move(transfers_.extract(entry).mapped());
    if (removed.request.type == io_type::write) pages_being_written_ -= removed.request.pages.size();
    return removed;
}

void io_manager::start(transfer_map::iterator entry) {
    unit_file& file = units_[entry->second.request.unit].file();
    entry->second.file_generation = file.generation();
    IAsynFile* const device = file.acquire_device();
    if (!device || !start_operation(entry, *device)) post_message(start_failed_message, entry->first, 0);
}

bool io_manager::start_operation(transfer_map::iterator entry, IAsynFile& device) {
    auto& [number, running] = *entry;
    const io_request& request = running.request;
    com_ptr<IAsynFileScatterOperation>& operation = running.operation;
    const auto pages = std::span(request.pages).subspan(running.pages_done);
    auto count = static_cast<std::uint32_t>(pages.size());
    if (failed(module_frame->CreateScatterOperation(sink_.get(), operation.out())) ||
        failed(operation->SetSegmentCount(count)))
        return false;

    void** segments = nullptr;
    operation->GetSegments(&count, &segments);
    std::ranges::transform(pages, segments, &page_memory::data);
    const std::uint64_t position = page_bytes(request.first + running.pages_done).pos();
    operation->SetOpPosition(static_cast<std::uint32_t>(position),
                             static_cast<std::uint32_t>(position >> 32));
    operation->SetOpParam(number);
    return succeeded(request.type == io_type::write ? device.WriteGather(operation.get())
                                                    : device.ReadScatter(operation.get()));
}

void io_manager::on_message(std::uint32_t, std::intptr_t number, std::intptr_t) {
    on_operation_end(number, transfer_error, 0);
}

void io_manager::on_operation_end(std::intptr_t number, std::uint32_t error, std::uint32_t bytes) {
    using enum io_result::kind;
    const auto entry = transfers_.find(number);
    debug_assert(entry != transfers_.end());
    transfer& running = entry->second;
    const io_request& request = running.request;
    if (const auto operation = std::move(running.operation)) operation->Detach();
    if (running.cancelled) return finish(entry, {cancelled});

    file_io_unit& unit = units_[request.unit];
    unit.file().release_device();
    const bool file_changed = running.file_generation != unit.file().generation();
    if (request.type == io_type::read) {
        if (request.payload.ranges().empty()) return finish(entry, {completed}); // all of it was discarded
        if (file_changed) { // what it brought may not be what the next file holds
            running.pages_done = 0;
            return start(entry);
        }
    }
    if (error == 0 && covers_payload(request, std::uint64_t{running.pages_done} * page_size + bytes)) {
        if (request.type == io_type::read && unit.hook()) show_to_hook(request, *unit.hook());
        return finish(entry, {completed});
    }
    // Its memory may have zeros where the next file has valid bytes.
    if (request.type == io_type::write && file_changed) return finish(entry, {interrupted});
    if (error != 0) return retry(entry, error);
    if (bytes < page_size) return finish(entry, {failed, transfer_error});
    running.pages_done += bytes / page_size;
    start(entry);
}

void io_manager::retry(transfer_map::iterator entry, std::uint32_t error) {
    if (entry->second.failures == retry_part_pages.size())
        return finish(entry, {io_result::kind::failed, error});
    const transfer whole = remove(entry);
    for (io_request& part : split(whole.request, retry_part_pages[whole.failures]))
        add(std::move(part), whole.failures + 1);
}

void io_manager::finish(transfer_map::iterator entry, io_result result) {
    debug_assert(!is_reporting_);
    io_request request = remove(entry).request;
    debug_assert(result.outcome == io_result::kind::cancelled || is_payload_valid(request));
    // Writers that the listener wakes find the memory free already.
    if (request.type == io_type::write) std::ranges::fill(request.pages, nullptr);
    is_reporting_ = true;
    request.listener(request, result);
    is_reporting_ = false;
    after_result_();
}

// What a unit discards must leave the payloads too, or it would be loaded or reported again.
bool io_manager::is_payload_valid(const io_request& request) const {
    return units_[request.unit].valid_ranges().contains(request.payload);
}

} // namespace brundle
