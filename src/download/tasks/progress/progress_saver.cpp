#include "download/tasks/progress/progress_saver.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/threads/wait.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/base/exceptions.h"

#include <utility>

namespace ferrant {
namespace {

constexpr std::uint64_t confirmed_bytes_per_saved_byte = 256;
constexpr std::uint32_t message_save_ended = 1;

} // namespace

progress_saver::progress_saver(cfgfile_manager file, const cfgdata_info& record, failure_callback on_failure)
    : record_(record), on_failure_(std::move(on_failure)), file_(std::move(file)),
      record_length_(file_.length()) {}

progress_saver::~progress_saver() {
    debug_assert(!is_reporting_);
    wait_for_worker();
    close();
}

void progress_saver::save_now() {
    urgent_ = true;
    save_later();
}

void progress_saver::save_later(std::uint64_t confirmed_bytes) {
    owed_ = true;
    confirmed_ += confirmed_bytes;
    start_save_if_due();
}

bool progress_saver::write_owed_save() {
    if (running_) end_save();
    if (!owed_) return true;
    write(begin_save());
    return end_save();
}

void progress_saver::on_message(std::uint32_t, std::intptr_t save_number, std::intptr_t) {
    if (save_number != save_number_ || !running_) return; // write_owed_save has ended it
    if (!end_save()) {
        is_reporting_ = true;
        on_failure_(error_ == platform::disk_full ? error_disk_full : error_cannot_write);
        is_reporting_ = false;
    }
    start_save_if_due();
}

void progress_saver::start_save_if_due() {
    const bool due = urgent_ || confirmed_ >= confirmed_bytes_per_saved_byte * record_length_;
    if (running_ || !due) return;
    const std::function<void()> save = [this, content = begin_save(), number = ++save_number_] {
        write(content);
        post_message(message_save_ended, number, 0);
    };
    running_ = true;
    worker_ = platform::start_thread(save);
    if (!worker_) save(); // slower, but the progress is kept
}

// Returns the content to write, and counts everything asked for so far as done.
std::string progress_saver::begin_save() {
    debug_assert(!running_);
    std::string content = encode_cfg(record_);
    record_length_ = content.size();
    confirmed_ = 0;
    owed_ = urgent_ = false;
    return content;
}

void progress_saver::write(std::string_view content) {
    try {
        file_.write_encoded(content);
        error_ = platform::no_error;
    } catch (const plugin_support::file_exception& failure) {
        error_ = static_cast<std::uint32_t>(failure.code());
    }
}

void progress_saver::wait_for_worker() {
    if (worker_) platform::wait(worker_.get());
    worker_.reset();
}

// Returns false if the save failed. It is then owed again.
bool progress_saver::end_save() {
    wait_for_worker();
    running_ = false;
    if (error_ == platform::no_error) return true;
    owed_ = true;
    if (!std::exchange(failure_logged_, true))
        platform::write_debug_text(plugin_support::with_error_code(
            "cannot save the progress of " + record_.data_path, static_cast<std::int32_t>(error_)));
    return false;
}

} // namespace ferrant
