#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_file.h"

#include <functional>
#include <string>

namespace brundle {

// Creates a file device that is not open yet, or returns null.
using file_factory = std::function<com_ptr<IAsynFile>()>;

// Which file a unit has, and how it is opened.
struct file_options {
    std::string path; // empty when there is no file
    bool keep_open = true;
    bool read_only = false;
};

// The file of a unit, opened on demand so that a completed write is on the disk. Closing it waits for the
// transfers that are running and aborts the others: none touches its memory afterwards.
class unit_file {
public:
    explicit unit_file(const file_factory& factory) : factory_(factory) {}
    unit_file(const unit_file&) = delete;
    unit_file& operator=(const unit_file&) = delete;
    ~unit_file() { close(); }

    // Closes the present file and names another one, or none.
    void assign(file_options options);
    bool has_path() const { return !options_.path.empty(); }
    // Returns a number that changes with every assign.
    std::uint32_t generation() const { return generation_; }

    // Returns the device for one transfer, or null if the file cannot be opened. Either way, release_device
    // must follow.
    IAsynFile* acquire_device();
    void release_device();

private:
    void open();
    void close();

    const file_factory& factory_;
    file_options options_;
    com_ptr<IAsynFile> device_; // null while closed
    std::uint32_t uses_ = 0;
    std::uint32_t generation_ = 0;
    bool failure_logged_ = false;
};

} // namespace brundle
