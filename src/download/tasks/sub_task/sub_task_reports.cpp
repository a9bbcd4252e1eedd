/*
 * Builds two kinds of message from the server store and the search's memory, and sends them to the
 * hub that the parameters select. One offers a finished file's ids with a level of trust and flags
 * that say how they differ from the hub's own. The other lists servers that deviate from the hub's
 * answer. Both compare with the search's known answer, which its start and close clear, so the
 * outcome depends on when in the run they are called.
 */
#include "download/tasks/sub_task/sub_task_reports.h"

#include "download/tasks/content_ids/hub_bcid_record.h"
#include "download/tasks/reports/reported_urls.h"
#include "plugin_support/host_access/peer_info.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/text/no_case.h"

namespace ferrant {
namespace {

using plugin_support::equals_no_case;
using plugin_support::module_setting;

// How sure the GCID is, depending on who has delivered the bytes.
gcid_level level_of_bytes(const server_res_store& store, bool have_peers_delivered) {
    // Bytes from peers decide the level even if servers delivered too. Without them, exactly one
    // delivering server gives gcid_from_one_server, and any other count gives
    // gcid_from_several_servers.
    if (have_peers_delivered) return gcid_from_peers;
    return store.sum_figures().delivering_resources == 1 ? gcid_from_one_server : gcid_from_several_servers;
}

void describe_origin(const server_resource& origin, cmd_insert_server& command) {
    const bool is_page =
        equals_no_case(command.extension, "htm") || equals_no_case(command.extension, "html");
    // The assignment through the base replaces just the URL part of the command; what the caller
    // filled in elsewhere stays.
    static_cast<server_urls&>(command) = get_reported_urls(origin);
    // A login is noted only where there was a redirection, and then if either address has a user
    // other than "anonymous". This must come before the next step, which may clear the redirected
    // URL.
    if (!command.redirected_url.empty())
        command.needs_login = origin.url().user != "anonymous" || origin.current_url().user != "anonymous";
    // For an htm or html file the redirected URL is not reported, though it has already counted
    // for the login.
    if (is_page) command.redirected_url.clear();
    // The origin's own size replaces the one from the parameters.
    command.file_size = origin.size();
    command.origin_gave_nothing = origin.received_bytes() == 0;
    command.server_ip = origin.server_ip();
}

} // namespace

void insert_server(const sub_task_parameters& parameters, const server_res_store& store,
                   const sub_task_search& search, bool have_peers_delivered, const server_insertion& given) {
    const hub_file& hub = search.known();
    const std::int32_t level = level_of_bytes(store, have_peers_delivered);
    cmd_insert_server command{.peer_id = plugin_support::get_peer_id(),
                              .file_size = parameters.size,
                              .cid = given.cid,
                              .gcid = given.gcid,
                              .gcid_level = level,
                              .extension = given.suffix,
                              .flags = cmd_insert_server::no_hub_cid,
                              .servers = given.servers,
                              .first_value = given.first_value,
                              .second_value = given.second_value,
                              .partner_id = module_setting.get_partner_id(),
                              .product_flag = module_setting.get_product_flag()};
    // A sub-task made by content id may have no origin; the command then keeps the size from the
    // parameters.
    if (const server_resource* const origin = store.origin_resource()) describe_origin(*origin, command);
    if (hub.gcid_level < level) command.flags |= cmd_insert_server::level_is_higher;
    // A hub that named no GCID does not count as differing.
    if (hub.gcid && *hub.gcid != given.gcid) command.flags |= cmd_insert_server::gcid_differs;
    if (!search.has_vouched()) command.flags |= cmd_insert_server::no_hub_bcids;
    // At an equal level, a hub that has vouched for the URL wins, and its GCID is sent instead of
    // the client's. The flag above was set against the client's, so it can accompany the hub's own
    // id.
    if (search.has_vouched() && hub.gcid && hub.gcid_level == level) command.gcid = *hub.gcid;

    // The auxiliary hub gets its own GCID back if it named one, else the client's. This must
    // precede the send below, which moves the command away.
    if (const auxiliary_res_searcher* const auxiliary = search.auxiliary_searcher())
        auxiliary->insert({.redirected_url = command.redirected_url,
                           .cid = given.cid,
                           .gcid = search.auxiliary().gcid.value_or(given.gcid),
                           .size = command.file_size,
                           .value = given.first_value,
                           .gcid_level = level,
                           .suffix = given.suffix,
                           .origin_gave_nothing = command.origin_gave_nothing});
    get_hub_factory().commands(parameters.endpoint()).send_insert_server(std::move(command));
}

void report_changes(const sub_task_parameters& parameters, const server_res_store& store,
                    const sub_task_search& search) {
    const hub_file& hub = search.known();
    cmd_report_change_ex report{.peer_id = plugin_support::get_peer_id(),
                                .hub_size = hub.size,
                                .hub_cid = hub.cid,
                                .hub_gcid = hub.gcid};
    // One server can add two entries. If the hub says 1000, a valid server with 1200 and marks is
    // listed once for its size and once for the marks.
    for (const com_ptr<server_resource>& server : store.resources()) {
        const auto add = [&](std::uint32_t kind) { report.add(get_reported_change(*server, kind)); };
        if (server->is_valid() && server->size() != hub.size) add(cmd_report_change_ex::other_size);
        if (server->marks() != 0) add(server->marks());
    }
    // No message goes out when no server deviates.
    if (!report.changes.empty())
        get_hub_factory().commands(parameters.endpoint()).send_report_change_ex(std::move(report));
}

} // namespace ferrant
