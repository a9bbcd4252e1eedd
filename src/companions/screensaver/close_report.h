#pragma once

#include <string_view>

namespace glimsave {

// Reports to the statistics server how the show was closed. Returns when the server has answered, or after 5
// seconds without a connection or an answer. Failures are ignored.
void report_close(std::string_view reason);

} // namespace glimsave
