#pragma once

#include "sync_engine/base/files/file_path.h"

#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace halvesta {

// One section of an INI file that only its owner may read: the account's "info.dat", which holds the proxy's
// password. Every call goes to the disk. Thread-safe.
class ini_file {
public:
    // Selects the file and the section. A missing file is created by the first write.
    void open(const file_path& file, std::string_view section);
    // Forgets the file, so that one account's values are not written into another's.
    void close();

    // Returns the whole value, or nullopt if the key is missing or no file is open.
    std::optional<std::string> find(std::string_view key) const;
    std::string read_string(std::string_view key, std::string_view fallback) const;

    // Stores the value. Returns false if no file is open, or if writing fails, which is logged.
    bool write_string(std::string_view key, std::string_view value);

private:
    bool is_open() const { return !file_.empty() && !section_.empty(); }

    mutable std::mutex lock_;
    std::string file_;
    std::string section_;
};

} // namespace halvesta
