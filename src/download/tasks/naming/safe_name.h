// Makes the names of downloads fit for the disk.
#pragma once

#include <string>
#include <string_view>

namespace ferrant {

// Returns a name or extension from outside in a form that cannot lead out of a folder: what follows its last
// separator, in UTF-8, without control characters and :*?"<>|. Returns an empty text, which callers ignore,
// if only dots remain.
std::string sanitize_name(std::string_view name);

// Returns the name cut so that its progress file, and the temporary file of that, can be named after it. It
// is cut between two characters and keeps its extension. A name that fits comes back as it is.
std::string fit_name(std::string_view name);

// Returns the first of the name, "name(1)", "name(2)", ... that is free in the folder, each cut as by
// fit_name. A name with a progress file is not free, nor with `check_data_file` one with a data file; but
// what a crash has left there without a use is deleted first.
std::string free_name(std::string_view folder, std::string_view name, bool check_data_file);

} // namespace ferrant
