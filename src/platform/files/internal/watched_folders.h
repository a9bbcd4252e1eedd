// Which folder an inotify watch belongs to. Private to the platform layer.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace platform {

// The paths of watched folders. Each watch has one path, and each path one watch.
class watched_folders {
public:
    // Returns the path of a watch, or null if it has none.
    const std::string* path_of(int watch) const;

    // Sets the path of a watch, in place of any other that it had. Returns the watches of what was there
    // before and below it, which have no path any more.
    std::vector<int> place(int watch, std::string_view path);

    // Removes a folder and all below it, and returns their watches.
    std::vector<int> remove(std::string_view path);
    void erase(int watch);

private:
    using watches = std::map<std::string, int, std::less<>>;

    watches watches_;
    std::unordered_map<int, watches::iterator> places_; // by watch
};

} // namespace platform
