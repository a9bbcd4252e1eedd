// The bytes of the file that the statistics data are kept in: an MD5 digest of everything behind it, then
// each section's name, keys and values, sealed one by one.
#pragma once

#include "host/stores/signed_store.h"

namespace pindrel {

// Leaves out what could not be read back: sections without a value, and keys that are empty or look like a
// section's name in brackets.
std::string write_stat_data(const value_sections& sections, std::string_view key);

// Sections whose names hold "_once" last for one run, and are not read back. Nothing when the file is
// damaged, or sealed with another key.
std::optional<value_sections> read_stat_data(std::string_view bytes, std::string_view key);

} // namespace pindrel
