// The small texts that status, notices and file names are made of.
#pragma once

#include "platform/threads/clock.h"
#include "sync_engine/session/texts/locale_module.h"
#include "sync_engine/state/tree/file_node.h"

#include <string_view>

namespace halvesta {

// Both change to the next unit at 1000 of the smaller one: "999 B", "0.98 KB"; "< 1 KB/s", "12 MB/s".
std::u16string format_size_text(std::uint64_t bytes);
std::u16string format_speed_text(std::uint64_t bytes_per_second);

std::string_view file_state_name(file_state state);

// Returns the name that the user has given this computer in the program's options, or an empty string.
std::u16string read_computer_name();

// Returns the path for a local file that has to make room for the service's version:
// "report(PC1 conflict 2011-03-05-14-07-09).doc".
std::u16string
make_conflict_name(std::u16string_view path, const locale_module& locale,
                   std::u16string_view computer_name = read_computer_name(),
                   const platform::calendar_time& time = platform::to_local(platform::current_file_time()));

// Returns the installed version, or else the running program's, or an empty string.
std::u16string version_text();
// Returns the first line of every status: the product's name and version.
std::u16string version_header(const locale_module& locale);

} // namespace halvesta
