#pragma once

#include "platform/files/directory.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/base/files/file_path.h"
#include "sync_engine/base/time_value.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace halvesta::file_util {

enum enumerated_types : std::uint32_t {
    enum_files = 1,
    enum_directories = 2,
    enum_dot_dot = 4, // also lists ".."
};

// Walks a folder, optionally recursively, one entry per call. A folder comes before its content. Links are
// skipped, so that a walk never leaves its tree or loops; so are entries that cannot be examined, which would
// look like empty files.
class FileEnumerator {
public:
    // The pattern, such as *.txt, applies only to names in the root; subfolders are listed in full.
    FileEnumerator(file_path root, bool recursive, std::uint32_t types, std::u16string_view pattern = {});
    FileEnumerator(const FileEnumerator&) = delete;
    FileEnumerator& operator=(const FileEnumerator&) = delete;
    virtual ~FileEnumerator() = default;

    // Returns the full path of the next entry, or an empty path at the end.
    file_path Next();

    // Returns the listing's data for the entry that Next returned last, or null if there is none.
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

    // Returns true if the walk, which must be at its end, has missed nothing. It is false after a skipped
    // link or entry, an unreadable folder or a name that cannot be represented: what the walk did not return
    // may then still exist.
    bool complete() const {
        debug_assert(is_at_end());
        return complete_;
    }

protected:
    // Returns true if an entry of this name is neither to be returned nor entered.
    virtual bool SkipEntry(const file_path& name) const;

private:
    bool is_at_end() const { return !listing_ && pending_.empty(); }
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
