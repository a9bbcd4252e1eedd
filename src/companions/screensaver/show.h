#pragma once

#include <string>
#include <string_view>

namespace glimsave {

struct show_end {
    int exit_code = 0;
    std::string reason = "keyboardquit"; // as the statistics name it
};

// Plays the movie, the content of a GIF file, until the user closes it. Without a display the
// program reports and ends.
show_end run_show(int count, char** arguments, std::string_view movie);

} // namespace glimsave
