#pragma once

#include "download/cache/io_request.h"
#include "download/cache/unit_table.h"
#include "interfaces/frame/asyn_io_operation.h"
#include "plugin_support/framework_client/asyn_message_handler.h"

namespace brundle {

// Runs requests as scatter reads and gather writes of the frame. It continues a transfer that stops short,
// and tries one that fails three times: whole, in parts of 32 pages, and page by page.
//
// Every page of a request reaches its listener exactly once, and never from inside a call to this class.
// Destroying the manager closes all files and ends the remaining requests without a call.
class io_manager : private plugin_support::asyn_message_handler {
public:
    // `after_result` is called after every listener.
    io_manager(unit_table& units, std::function<void()> after_result);
    ~io_manager() override;

    void submit(std::vector<io_request> requests);
    // Removes the ranges from the payloads of the unit's requests of one type.
    void drop_ranges(unit_id unit, io_type type, const range_queue& ranges);
    // Makes the unit's requests end as cancelled.
    void cancel_unit(unit_id unit);

    // Returns the number of pages that writes hold, those of closed units too.
    std::size_t pages_being_written() const { return pages_being_written_; }
    // Returns true while a listener is called.
    bool is_reporting() const { return is_reporting_; }

private:
    class completion_sink;

    // A request from its submission to its result.
    struct transfer {
        io_request request;
        std::uint32_t failures = 0;
        std::uint32_t pages_done = 0;
        std::uint32_t file_generation = 0; // of the file that it was last started on
        bool cancelled = false;
        com_ptr<IAsynFileScatterOperation> operation; // while one is under way
    };
    // Transfers are numbered as they come. The number is their operation's parameter.
    using transfer_map = std::map<std::intptr_t, transfer>;

    void add(io_request request, std::uint32_t failures);
    transfer remove(transfer_map::iterator entry);
    void start(transfer_map::iterator entry);
    bool start_operation(transfer_map::iterator entry, IAsynFile& device);
    void on_operation_end(std::intptr_t number, std::uint32_t error, std::uint32_t bytes);
    void retry(transfer_map::iterator entry, std::uint32_t error);
    void finish(transfer_map::iterator entry, io_result result);
    bool is_payload_valid(const io_request& request) const;

    // A message stands in for the completion of a transfer that could not be started.
    void on_message(std::uint32_t, std::intptr_t number, std::intptr_t) override;
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}

    unit_table& units_;
    const std::function<void()> after_result_;
    const com_ptr<completion_sink> sink_;
    transfer_map transfers_;
    std::intptr_t next_number_ = 0;
    std::size_t pages_being_written_ = 0;
    bool is_reporting_ = false;
};

} // namespace brundle
