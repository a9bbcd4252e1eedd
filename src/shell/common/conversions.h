// Converts between the texts of windows and those of the engine, and words sizes, percentages and paths.
#pragma once

#include <QString>
#include <cstdint>
#include <string>
#include <string_view>

namespace shell {

// Both convert the text up to its first NUL. Malformed input is replaced by U+FFFD.
QString to_qstring(std::string_view utf8);
std::string to_utf8(const QString& text);

// Returns a size in the unit in which it stays below 1000, or is nearest to that: "999B", "0.98KB", "1.50GB".
std::string FormatSize(std::uint64_t bytes);
// Returns "12.5%"; at least "0.1%", and "99.9%" for a part that is not below the whole.
std::string FormatPercent(std::uint64_t part, std::uint64_t whole);

// Returns the Linux path that people see, which need not exist, or the text itself if it is not a full path.
QString shown_path(std::string_view path);

} // namespace shell
