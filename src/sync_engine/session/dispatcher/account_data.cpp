#include "sync_engine/session/dispatcher/account_data.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/files/directory.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/base/text.h"

namespace halvesta {

bool account_data::is_other_account(const file_path& folder) const {
    return !folder_.empty() && !paths_equal_ignore_case(folder_.text(), folder.text());
}

bool account_data::admits(std::string_view user_name) const {
    return folder_.empty() || paths_equal_ignore_case(folder_.base_name().text(), utf8_to_wide(user_name));
}

bool account_data::open(const file_path& folder) {
    if (database_.is_open_in(folder)) return true;
    vorhelm_assert(!started() || !is_other_account(folder));
    database_.close();
    settings_.close();
    folder_ = folder;
    if (!platform::create_directory_tree(folder.utf8(), platform::folder_access::owner_only)) {
        platform::write_debug_text("cannot create the account's folder " + folder.utf8() + ": error " +
                                   std::to_string(platform::last_error()));
        return false;
    }
    if (!database_.open(folder)) return false;
    settings_.open(folder.append(u"info.dat"), "config");
    return true;
}

bool account_data::set_sync_root(const file_path& root) {
    if (root.empty() || (started() && root != started_root_)) return false;
    return root == stored_root() || (reset() && database_.set_norvek_path(root.text()));
}

file_path account_data::sync_root() const {
    return started() ? started_root_ : stored_root();
}

bool account_data::start() {
    started_root_ = sync_root();
    return started();
}

} // namespace halvesta
