#pragma once

#include "download/tasks/progress/cfgfile_manager.h"
#include "download/tasks/records/error_info.h"
#include "platform/handle.h"
#include "plugin_support/framework_client/asyn_message_handler.h"

#include <cstdint>
#include <functional>

namespace ferrant {

// Keeps the progress file of a running download up to date, without making the frame thread wait for the
// disk.
//
// Saves are written by a worker thread, one at a time. Each holds the record as it was when the save began,
// and all that are asked for meanwhile become one. Frame thread only.
class progress_saver final : private plugin_support::asyn_message_handler {
public:
    // Called on the frame thread with error_disk_full or error_cannot_write. It must not destroy the saver.
    using failure_callback = std::function<void(task_error)>;

    // Takes over a progress file that holds the record. The record must outlive the saver.
    progress_saver(cfgfile_manager file, const cfgdata_info& record, failure_callback on_failure);
    // Waits for the save under way and closes the file. A save that is still owed is dropped.
    ~progress_saver() override;

    // Saves as soon as possible. For changes that make the file wrong: ranges taken back, another kind.
    void save_now();
    // Owes a save, for changes that only make the file old. It begins once the disk cache has confirmed 256
    // times the record's length since the last one, which keeps saves below 0.4 % of what a download writes.
    // Pass the number of bytes that the cache has just confirmed, if any.
    void save_later(std::uint64_t confirmed_bytes = 0);
    // Waits for the save under way, then writes one that is still owed before it returns. If that fails, it
    // returns false: the older file stays and the callback is not called.
    bool write_owed_save();

private:
    void on_message(std::uint32_t type, std::intptr_t save_number, std::intptr_t) override;
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}

    void start_save_if_due();
    std::string begin_save();
    void write(std::string_view content);
    void wait_for_worker();
    bool end_save();

    const cfgdata_info& record_;
    const failure_callback on_failure_;

    // These two belong to the worker while there is one.
    cfgfile_manager file_;
    std::uint32_t error_ = 0; // of the last save

    platform::unique_handle worker_;
    bool running_ = false;          // a save has begun, and its end has not been handled
    std::intptr_t save_number_ = 0; // of the last save begun
    std::uint64_t record_length_;   // as it was saved last
    std::uint64_t confirmed_ = 0;   // bytes, since the last save began
    bool owed_ = false;             // the record has changed since then, or that save failed
    bool urgent_ = false;           // and the next one is not to be put off
    bool failure_logged_ = false;
    bool is_reporting_ = false; // calls on_failure_
};

} // namespace ferrant
