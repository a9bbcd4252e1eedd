// The bytes of a progress file.
#pragma once

#include "download/tasks/progress/cfgdata_info.h"

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>

namespace ferrant {

// The progress file was written by a newer program.
class cfgversion_error : public std::runtime_error {
public:
    explicit cfgversion_error(std::uint32_t version)
        : std::runtime_error("cfgfile error version: " + std::to_string(version)) {}
};

inline constexpr std::size_t max_text_length = 2048; // which readers accept

// Returns the content of the record's progress file. A text that is longer is left out.
std::string encode_cfg(const cfgdata_info& record);

// Fills the record from the content of a progress file. Throws cfgversion_error for a newer format, and a
// file_exception if the content is cut or damaged; the record then has the fields read so far. Ranges and
// BCIDs come out inside the file size, and there are none with an unknown size.
void decode_cfg(std::string_view content, cfgdata_info& record);

} // namespace ferrant
