#pragma once

#include "support/scratch_folder.h"
#include "sync_engine/session/texts/english_texts.h"
#include "sync_engine/state/cache/path_clearer.h"

#include <algorithm>
#include <cstdio>
#include <functional>

namespace halvesta {

// Returns a content id for a test: its number in 20 bytes.
inline std::string content_id(std::size_t number) {
    char text[24];
    std::snprintf(text, sizeof text, "%020zu", number);
    return text;
}

// A sync folder with all that clears paths in it.
struct cleared_folder {
    explicit cleared_folder(const std::string& root, std::filesystem::path on_disk)
        : disk(std::move(on_disk)), folder(file_path::from_utf8(root)) {}

    std::filesystem::path disk;
    bool is_present = true;
    std::function<void()> before_look;     // at whether the root is present
    std::vector<std::u16string> unflushed; // the folders that could not be flushed, once for each try
    const english_texts locale;
    const sync_folder folder;
    guarded_folder root{folder,
                        [&] {
                            if (before_look) before_look();
                            return is_present;
                        },
                        [&](const std::u16string& path) { unflushed.push_back(path); }};
    cache_file_mgr cache{root};
    path_clearer clearer{root, cache, locale};

    // Returns a synced node for what is on the disk now.
    file_node synced_node(const std::u16string& path, const std::string& id) const {
        file_util::file_info info;
        file_util::get_file_info(folder.make_local_path(path), info);
        file_node node{.key = make_path_key(path), .path = path};
        node.local = {.state = local_state::synced,
                      .dir = dir_flag::file,
                      .size = static_cast<std::int64_t>(info.size),
                      .mtime = info.last_modified,
                      .ctime = info.birth_time,
                      .gcid = id};
        return node;
    }

    // Returns the names of the user's files and folders, sorted.
    std::vector<std::string> names() const {
        std::vector<std::string> found = names_on_disk(disk);
        std::erase(found, ".norvek.cache");
        std::ranges::sort(found);
        return found;
    }

    // Returns the kept copies.
    std::vector<std::filesystem::path> kept() const {
        std::vector<std::filesystem::path> found;
        if (!exists(disk / ".norvek.cache")) return found;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(disk / ".norvek.cache"))
            if (entry.is_regular_file() && entry.path().filename() != "cache.log")
                found.push_back(entry.path());
        return found;
    }
};

} // namespace halvesta
