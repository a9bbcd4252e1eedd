#include "sync_engine/transfer/download/path_installer.h"

#include "platform/error.h"
#include "platform/files/access.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/state/paths/server_path.h"

namespace halvesta {
namespace {

bool waits_for_removals(const file_tree& tree, const file_node& folder) {
    bool waits = false;
    tree.for_each_child(
        folder, [&](const file_node& child) { waits |= child.server.state == server_state::removed; });
    return waits;
}

// Returns true if the service has something else at this path. A file that was only emptied there stays
// beside the empty one: programs empty a file before they save it.
bool is_obsolete(const file_node& node) {
    const server_record& server = node.server;
    const bool is_emptied = server.dir == dir_flag::file && server.size == 0;
    return server.state != server_state::none && !(server.state == server_state::changed && is_emptied);
}

install_result result_of(clear_result result) {
    if (is_path_free(result)) return install_result::done;
    return result == clear_result::differs ? install_result::try_soon : install_result::failed;
}

} // namespace

install_result path_installer::make_folder(std::u16string_view path) {
    if (path == u"/") return root_.is_present() ? install_result::done : install_result::try_soon;
    const disk_view::sight now = look(path);
    if (now.what == presence::folder) return install_result::done;
    if (const install_result room = make_room(path, now); room != install_result::done) return room;
    if (const install_result parent = make_folder(parent_path(path)); parent != install_result::done)
        return parent;
    if (!root_.create_folders(root_.folder().make_local_path(path))) return fail("creating", path);
    if (look(path).what == presence::missing) return wait_for_name(path);
    const file_node* const node = tree_.find(make_path_key(path));
    if (node && node->server.state == server_state::none)
        look_at_(node->key);
    else if (node)
        placed_.insert(node->key);
    failures_.note_success(path);
    return install_result::done;
}

install_result path_installer::place_file(const file_node& node, const spare_file& spare) {
    vorhelm_assert(node.server.state == server_state::changed);
    const disk_view::sight now = look(node.path);
    const sync_folder& folder = root_.folder();
    const file_path target = folder.make_local_path(node.path);
    if (now.what == presence::file &&
        !platform::copy_permissions(folder.without_links(target), folder.without_links(spare.path)))
        return fail("copying the permissions of", node.path);
    if (const install_result room = make_room(node.path, now); room != install_result::done) return room;
    if (const install_result parent = make_folder(parent_path(node.path)); parent != install_result::done)
        return parent;
    if (now.what != presence::file &&
        !platform::inherit_permissions(folder.without_links(target.dir_name()),
                                       folder.without_links(spare.path), spare.mode))
        return fail("setting the permissions of", node.path);
    // What stood there may have hidden another name that differs only in case. That one is left alone.
    const bool has_made_room = now.what != presence::missing;
    if (!root_.move(spare.path, target,
                    has_made_room ? platform::if_exists::fail_in_same_case : platform::if_exists::fail)) {
        if (platform::last_error() != platform::already_exists) return fail("installing", node.path);
        if (look(node.path).what == presence::missing) return wait_for_name(node.path);
        return install_result::try_soon; // somebody has just saved a file there
    }
    failures_.note_success(node.path);
    placed_.insert(node.key);
    return install_result::done;
}

install_result path_installer::make_room(std::u16string_view path, const disk_view::sight& now) {
    if (now.what == presence::missing) return install_result::done;
    const file_node* const node = tree_.find(make_path_key(path));
    if (now.what == presence::folder) {
        if (node && waits_for_removals(tree_, *node)) return install_result::try_soon;
        const clear_result removed = clearer_.remove_local_folder(path);
        return result_of(removed == clear_result::not_empty ? clearer_.move_aside(path) : removed);
    }
    if (node && may_be_synced_version(*node, now)) {
        if (!node->local.is_in_doubt()) look_at_(node->key);
        return install_result::try_soon;
    }
    if (node && is_obsolete(*node) && is_synced_version(*node, now))
        return result_of(clearer_.keep_copy(*node));
    return result_of(clearer_.move_aside(path));
}

// Something else has the path's name in another case, and the volume does not tell the two apart. It may be
// about to be removed: others have renamed it.
install_result path_installer::wait_for_name(std::u16string_view path) {
    const file_node* const folder = tree_.find(make_path_key(parent_path(path)));
    if (folder && waits_for_removals(tree_, *folder)) return install_result::try_soon;
    platform::set_last_error(platform::already_exists);
    return fail("installing", path);
}

install_result path_installer::fail(std::string_view action, std::u16string_view path) {
    failures_.note_failure(action, path);
    // Somebody has just put a link in a folder's place. What remains of that is seen by the next look.
    const bool has_changed = platform::last_error() == platform::name_unresolvable;
    return has_changed ? install_result::try_soon : install_result::failed;
}

} // namespace halvesta
