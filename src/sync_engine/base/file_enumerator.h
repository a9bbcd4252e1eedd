#pragma once

#include "platform/files/directory.h"
#include "sync_engine/base/file_path.h"
#include "sync_engine/base/time_value.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace halvesta::file_util {

enum enumerated_types : std::uint32_t {
    enum_files = 1,
    enum_directories = 2,
    enum_dot_dot = 4, // shows the folder above, too
};

// Walks a folder, and the folders below it if asked, one entry a call. A folder comes before what is in it.
// Links are left out, so that no walk leaves its tree or goes round in circles; and so is what cannot be
// looked at, which would pass for an empty file.
class FileEnumerator {
public:
    // The pattern, such as *.txt, is for the names in the root alone; folders below are listed whole.
    FileEnumerator(file_path root, bool recursive, std::uint32_t types, std::u16string_view pattern = {});
    FileEnumerator(const FileEnumerator&) = delete;
    FileEnumerator& operator=(const FileEnumerator&) = delete;
    virtual ~FileEnumerator() = default;

    // The whole path of the next entry; empty at the end.
    file_path Next();

    // What the folder told of the entry that Next returned last. Null when there is none.
    const platform::directory_entry* find_info() const {
        return listing_ ? &(*listing_)[next_ - 1] : nullptr;
    }
    static bool info_is_directory(const platform::directory_entry& entry) {
        return entry.info.is_directory();
    }
    static file_path info_file_name(const platform::directory_entry& entry) {
        return file_path::from_utf8(entry.name);
    }
    static bool info_modified_since(const platform::directory_entry& entry, time_value time) {
        return entry.info.written >= time_to_file_time(time);
    }

    // Whether the walk has shown all there was. False once it left something out, met a folder that cannot be
    // read, or a name that cannot be expressed here: what it did not show may exist all the same.
    bool complete() const { return complete_; }

protected:
    // Whether an entry of this name is neither shown nor entered.
    virtual bool SkipEntry(const file_path& name) const;

private:
    bool advance();
    void open_folder();

    const bool recursive_;
    const std::uint32_t types_;
    std::string pattern_;
    std::vector<file_path> pending_; // folders still to list; the last one comes next
    file_path folder_;               // the one being listed
    std::optional<platform::directory_listing> listing_;
    std::size_t next_ = 0; // in the listing
    bool complete_ = true;
};

} // namespace halvesta::file_util
