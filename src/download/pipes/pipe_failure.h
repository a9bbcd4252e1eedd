#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace ferrant {

// Why a pipe cannot go on.
struct pipe_failure {
    static constexpr std::int32_t no_code = -1;

    // A failure that a later try may not meet.
    static pipe_failure passing(std::string reason, std::int32_t code = no_code) {
        return {false, code, std::move(reason)};
    }
    // A failure that no retry will mend.
    static pipe_failure final(std::string reason, std::int32_t code = no_code) {
        return {true, code, std::move(reason)};
    }

    bool is_final = false;
    std::int32_t code = no_code; // an error of the platform or of a layer, or the server's status
    std::string reason;          // for the log
};

} // namespace ferrant
