// The format of the statistics data file: an MD5 digest of the rest of the file, then each section's name,
// keys and values, sealed one by one.
#pragma once

#include "host/stores/signed_store.h"

namespace pindrel {

// Returns the file's bytes. Omits what could not be read back: sections without a value, and keys that are
// empty or look like a section name in brackets.
std::string write_stat_data(const value_sections& sections, std::string_view key);

// Parses the file's bytes, skipping sections whose names contain "_once", which last for one run. Returns
// nullopt if the file is corrupt or was sealed with another key.
std::optional<value_sections> read_stat_data(std::string_view bytes, std::string_view key);

} // namespace pindrel
