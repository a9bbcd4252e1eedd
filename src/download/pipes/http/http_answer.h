// What the head of an answer means for a download.
#pragma once

#include "download/pipes/file_description.h"
#include "download/pipes/http/http_answer_reader.h"
#include "download/pipes/pipe_failure.h"
#include "plugin_support/url/url_record.h"

#include <variant>

namespace ferrant {

struct redirect_answer {
    plugin_support::url_record target;
};

// A part of a file whose size the answer does not name.
struct sizeless_answer {};

using http_answer = std::variant<file_answer, redirect_answer, sizeless_answer, pipe_failure>;

// Interprets the answer to a request for the bytes of `url` from `position` on.
http_answer interpret_answer(const http_head& head, const plugin_support::url_record& url,
                             std::uint64_t position);

// Returns the failure that an unwanted status means: a passing one for 408, 429 and 5xx.
pipe_failure failure_of_status(std::uint32_t status, std::string reason);

} // namespace ferrant
