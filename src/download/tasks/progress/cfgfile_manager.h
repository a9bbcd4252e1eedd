#pragma once

#include "download/tasks/progress/cfg_format.h"
#include "platform/files/whole_file.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace ferrant {

// An open progress file, read and written while the caller waits. From its creation on the file holds a whole
// record, whenever the process ends or the power fails. Unless it was opened read-only, nobody else can
// write, move or delete it meanwhile. Failures throw a file_exception with the system's error.
class cfgfile_manager {
public:
    enum class access { read_write, read_only };

    // Opens an existing progress file. The path includes ".vq.cfg".
    cfgfile_manager(std::string path, access mode);
    // Creates a progress file that holds the record. Fails if there is one already. Without a flush, a power
    // cut may spoil the file until the first save.
    cfgfile_manager(std::string path, const cfgdata_info& record,
                    platform::flushing flush = platform::flushing::now);

    // Fills the record; see decode_cfg for what it throws besides.
    void read_cfg(cfgdata_info& record) const;
    // Replaces the file's content. After a failure it is still a whole record.
    void write_cfg(const cfgdata_info& record) { write_encoded(encode_cfg(record)); }
    void write_encoded(std::string_view content);

    // Returns the length of the file.
    std::uint64_t length() const;

private:
    std::string path_;
    access mode_ = access::read_write;
    platform::unique_handle file_;
};

// Deletes a progress file, and the temporary file that a save may have left in a crash. Throws a
// file_exception, also if there is no progress file.
void delete_cfg_file(std::string_view path);

} // namespace ferrant
