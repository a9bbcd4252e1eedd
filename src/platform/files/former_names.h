// Telling a file's name from one that it had before.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <unordered_map>

namespace platform {

// Some disks, such as those with exFAT, ignore the case of all letters. There a file whose name has got
// another case is still found by its old name. Of A to Z that holds everywhere in the system, so only other
// letters count.
//
// It reads each folder at most once, and none on a disk that does not ignore case.
class former_names {
public:
    // Returns true if the path leads to a file or folder that has certainly gone, or is listed only in
    // another case. Any other difference proves nothing: a volume may change accents or a last dot by itself,
    // and a server even the case.
    bool contains(std::string_view path);

private:
    using listing = std::unordered_multimap<std::u16string, std::string>; // names by their upper case

    std::map<std::string, listing> folders_;
};

} // namespace platform
