#pragma once

#include <string_view>

namespace glimsave {

// Returns the movie that the program carries, as the content of a GIF file.
std::string_view carried_movie();

} // namespace glimsave
