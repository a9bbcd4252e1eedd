#include "sync_engine/base/files/file_enumerator.h"

#include "platform/error.h"

namespace halvesta::file_util {

FileEnumerator::FileEnumerator(file_path root, bool recursive, std::uint32_t types,
                               std::u16string_view pattern)
    : recursive_(recursive), types_(types), pattern_(pattern.empty() ? "*" : platform::to_utf8(pattern)) {
    pending_.push_back(std::move(root));
}

bool FileEnumerator::SkipEntry(const file_path& name) const {
    return name.text() == u"." || (name.text() == u".." && !(types_ & enum_dot_dot));
}

file_path FileEnumerator::Next() {
    while (advance()) {
        const platform::directory_entry& entry = *find_info();
        const file_path name = info_file_name(entry);
        if (SkipEntry(name)) continue;
        if (entry.info.is_link() || !entry.has_info) {
            complete_ = false;
            continue;
        }
        file_path path = folder_.append_path(name);
        const bool is_directory = info_is_directory(entry);
        if (is_directory && recursive_ && name.text() != u"..") pending_.push_back(path);
        if (types_ & (is_directory ? enum_directories : enum_files)) return path;
    }
    return {};
}

bool FileEnumerator::advance() {
    while (!listing_ || next_ == listing_->size()) {
        listing_.reset();
        if (pending_.empty()) return false;
        open_folder();
    }
    ++next_;
    return true;
}

void FileEnumerator::open_folder() {
    folder_ = std::move(pending_.back());
    pending_.pop_back();
    listing_ = platform::list_directory(folder_.utf8(), pattern_);
    next_ = 0;
    pattern_ = "*";
    if (listing_) {
        complete_ = complete_ && listing_->complete();
    } else {
        complete_ = complete_ && platform::means_missing(platform::last_error());
    }
}

} // namespace halvesta::file_util
