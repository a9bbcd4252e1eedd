#pragma once

#include <map>
#include <string>
#include <string_view>

namespace framework {

// The parsed hosts file. The first line with a name wins; names are case-sensitive.
class hosts_file {
public:
    explicit hosts_file(std::string_view text);

    const std::string* lookup(const std::string& name) const; // null if the name is not in the file

private:
    void parse_line(std::string_view line);

    std::map<std::string, std::string> names_;
};

} // namespace framework
