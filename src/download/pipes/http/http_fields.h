// Readers of the values of single fields in an answer's head.
#pragma once

#include "download/tasks/range_types.h"
#include "plugin_support/url/url_record.h"

#include <optional>

namespace ferrant {

// What a "Content-Range" says. A part that it leaves out or garbles is missing.
struct content_range {
    std::optional<range> part; // never empty
    std::optional<std::uint64_t> size;

    bool operator==(const content_range&) const = default;
};
content_range parse_content_range(std::string_view value);

// Returns true if a "Content-Type" is empty or HTML.
bool is_page_type(std::string_view value);

// Returns true if a "Content-Encoding" or "Transfer-Encoding" lists a compression.
bool names_compression(std::string_view value);

// Returns the file name of a "Content-Disposition" in UTF-8, or an empty text. It is not safe as a path.
std::string parse_disposition_name(std::string_view value);

// Returns the URL that a "Location" names, which may be relative to `base`, or nothing if it names none. The
// login of `base` is not carried over.
std::optional<plugin_support::url_record> resolve_location(const plugin_support::url_record& base,
                                                           std::string_view value);

} // namespace ferrant
