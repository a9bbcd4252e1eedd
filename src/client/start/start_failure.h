#pragma once

#include <stdexcept>

namespace client {

// Why the program cannot start, as a clause to print for the user.
class start_failure : public std::runtime_error {
    using runtime_error::runtime_error;
};

} // namespace client
