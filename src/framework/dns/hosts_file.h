#pragma once

#include <map>
#include <string>
#include <string_view>

namespace framework {

// The addresses that the machine's owner wrote down for names. The first line that has a name counts; case
// matters.
class hosts_file {
public:
    explicit hosts_file(std::string_view text);

    const std::string* lookup(const std::string& name) const; // null when the file does not have it

private:
    void parse_line(std::string_view line);

    std::map<std::string, std::string> names_;
};

} // namespace framework
