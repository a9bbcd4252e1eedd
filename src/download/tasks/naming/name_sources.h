#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ferrant {

// What one source of a download says about the file's name. The names come from outside and are not trusted.
struct name_source {
    std::string file_name;     // the one that it reported, else that of its redirected or given URL
    std::string url_file_name; // that of the URL that it was given
    std::uint64_t size = 0;    // the file size that it reported; 0 until it has answered
    bool has_failed = false;
    bool url_has_query = false;
};

// The sources of a download, as far as naming needs them. The task's resource store implements it.
class name_sources {
public:
    virtual std::optional<name_source> origin() const = 0;
    // Returns all sources but the origin, in the store's order.
    virtual std::vector<name_source> others() const = 0;
    virtual std::optional<name_source> find(std::string_view url) const = 0;

protected:
    ~name_sources() = default;
};

} // namespace ferrant
