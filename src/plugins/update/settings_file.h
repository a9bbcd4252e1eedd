#pragma once

#include <cstdint>
#include <string>

namespace quorel {

// "settings.ini", in which the updater and the update control leave each other word.
class settings_file {
public:
    // The folder's path ends with a backslash.
    explicit settings_file(const std::string& folder) : path_(folder + "settings.ini") {}

    const std::string& path() const { return path_; }

    // How often each step towards an update was taken since the last report. The updater counts all but the
    // answered queries.
    struct counters {
        std::int32_t queries = 0, descriptions = 0, packages = 0, successes = 0;
    };
    counters read_counters() const;
    void clear_counters() const;
    void count_query() const;

    // Returns true if the updater has an update that waits for its installation.
    bool needs_install() const;

    // Returns the program's version. If the file does not name it, that of the program's own file is entered.
    std::string get_application_version() const;

private:
    std::string path_;
};

} // namespace quorel
