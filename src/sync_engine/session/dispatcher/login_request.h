#pragma once

#include <string>

namespace halvesta {

// What a user logs in or registers with.
struct login_request {
    std::string user_name;
    std::string digest; // the 16 bytes of the password's MD5
};

} // namespace halvesta
