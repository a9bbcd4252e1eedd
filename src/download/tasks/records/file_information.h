#pragma once

#include "download/tasks/range_types.h"
#include "download/tasks/records/guarded.h"

#include <cstdint>
#include <string>

namespace ferrant {

// The file of a task: its place, its size and the ranges that were received, which need not be on the disk
// yet. A size of 0 is an unknown size. Any thread may call.
class file_information {
public:
    // Borrows the mutex of the task information.
    explicit file_information(plugin_support::mutex& lock)
        : lock_(lock), created_(lock), name_(lock), folder_(lock), size_(lock) {}

    // The data file exists.
    bool is_created() const { return created_.get(); }
    void set_created(bool created) { created_.set(created); }

    std::string get_file_name() const { return name_.get(); }
    void set_file_name(std::string name) { name_.set(std::move(name)); }
    std::string get_folder() const { return folder_.get(); }
    void set_folder(std::string folder) { folder_.set(std::move(folder)); } // with its last separator
    // Returns the folder followed directly by the name.
    std::string get_full_path() const;

    std::uint64_t get_file_size() const { return size_.get(); }
    void set_file_size(std::uint64_t size) { size_.set(size); }
    bool is_size_known() const { return get_file_size() != 0; }

    range_queue get_received() const;
    void set_received(range_queue ranges);
    void clear_received() { set_received({}); }
    void add_received(const range_queue& ranges);
    void remove_received(const range_queue& ranges);

    // Returns the number of bytes received, or 0 while the size is unknown.
    std::uint64_t received_length() const;
    // Returns true if the size is known and every byte was received.
    bool is_complete() const;
    // Returns true if the size is known and the bytes that the CID is made of were received.
    bool holds_cid_samples() const;

private:
    plugin_support::mutex& lock_;
    guarded<bool> created_;
    guarded<std::string> name_;
    guarded<std::string> folder_;
    guarded<std::uint64_t> size_;
    range_queue received_;
};

} // namespace ferrant
