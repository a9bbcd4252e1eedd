#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace olbrisk {

// Asks the sync engine about the sync folder. Each query has a connection of its own, so that no late reply
// is taken for the next one's, and ends within 600 ms. The reason of a failure is only traced.
class RemoteCacheClient {
public:
    // Returns a path's icon_pipe::file_state. Fails if the path does not fit into a request.
    std::optional<std::uint8_t> GetStatusFromRemoteCache(std::u16string_view path) const;
    std::optional<std::u16string> GetRootPath() const;

private:
    struct query;
    // Returns the reply if it is of the request's kind.
    std::optional<std::string> ask(const query& asked, std::string_view request) const;
};

} // namespace olbrisk
