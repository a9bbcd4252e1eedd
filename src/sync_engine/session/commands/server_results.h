// Results of the service that mean the same wherever they come from.
#pragma once

#include <cstdint>

namespace halvesta {

enum server_result : std::uint16_t {
    result_account_invalid = 10203,
    result_wrong_credentials = 10211,
    result_credentials_outdated = 10212, // only to a ping
    result_content_missing = 10905,
};

// Returns true if the service no longer accepts the session, and a new log-in may help.
constexpr bool is_session_lost(std::uint16_t result) {
    return (10301 <= result && result <= 10304) || result == 10401;
}

} // namespace halvesta
