#pragma once

#include "shell/nautilus/gobject.h"
#include "shell/nautilus/nautilus_api.h"

#include <map>
#include <set>
#include <string>
#include <vector>

namespace nautilus {

// The files that Nautilus has asked about, for as long as it keeps them, by their paths in lower case.
class known_files {
public:
    using list = std::vector<object_ptr<NautilusFileInfo>>;

    // Adds a file, or gives it a new path.
    void add(NautilusFileInfo* file, const std::string& path);

    list find(const std::string& path) const; // two, if their names differ only in case
    std::vector<std::string> paths() const;

private:
    void remove(NautilusFileInfo* file);

    std::map<NautilusFileInfo*, std::string> paths_;
    std::set<std::pair<std::string, NautilusFileInfo*>> files_; // the same, by path
};

} // namespace nautilus
