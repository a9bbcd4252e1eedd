#include "shell/nautilus/known_files.h"

namespace nautilus {

void known_files::add(NautilusFileInfo* file, const std::string& path) {
    const auto [known, is_new] = paths_.try_emplace(file, path);
    if (is_new) {
        const auto on_end = [](gpointer self, GObject* file) {
            static_cast<known_files*>(self)->remove(reinterpret_cast<NautilusFileInfo*>(file));
        };
        g_object_weak_ref(G_OBJECT(file), on_end, this);
    } else if (known->second != path) {
        files_.erase({known->second, file});
        known->second = path;
    }
    files_.emplace(path, file);
}

known_files::list known_files::find(const std::string& path) const {
    list found;
    for (auto known = files_.lower_bound({path, nullptr}); known != files_.end() && known->first == path;
         ++known)
        found.push_back(share(known->second));
    return found;
}

std::vector<std::string> known_files::paths() const {
    std::vector<std::string> paths;
    for (const auto& [path, file] : files_)
        if (paths.empty() || paths.back() != path) paths.push_back(path);
    return paths;
}

void known_files::remove(NautilusFileInfo* file) {
    const auto known = paths_.find(file);
    files_.erase({known->second, file});
    paths_.erase(known);
}

} // namespace nautilus
