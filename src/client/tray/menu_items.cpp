#include "client/tray/menu_items.h"

#include "client/text/conversions.h"
#include "client/text/locale.h"

#include <QStringList>

namespace client {
namespace {

enum text_id : std::uint32_t {
    quota_text = 274,
    up_to_date = 275,
    syncing = 276,
    paused = 309,
    blocked = 310,
    pause = 323,
    resume = 324,
    not_logged_in = 326,
    unverified_mark = 327,
    help_menu = 331,
    choosing_folder = 341,
    transfer_mark = 343, // only the line of the running transfers contains it
    open_folder = 400,
    web_site,
    transfers,
    invite,
    options,
    help,
    forum,
    tasks,
    about,
    quit,
};

constexpr int help_menu_id = 32780;
constexpr int first_transfer_line = 32800;

menu_item command(menu_command id, const QString& text, menu_image image = menu_image::none) {
    return {.id = static_cast<int>(id), .text = text, .image = image};
}

menu_item greyed(menu_item item) {
    item.enabled = false;
    return item;
}

menu_item separator_after(menu_command id) {
    return {.id = -static_cast<int>(id)};
}

menu_item account_item(const menu_state& state) {
    const bool is_verified = state.transfer.value != 0;
    if (is_verified) return greyed(command(menu_command::account, state.account, menu_image::account));
    return command(menu_command::account, state.account + LoadLocaleString(unverified_mark),
                   menu_image::unverified);
}

menu_item quota_item(const space_info& space) {
    return greyed(command(menu_command::quota,
                          FormatLocaleString(quota_text, {to_qstring(FormatSize(space.used)),
                                                          to_qstring(FormatPercent(space.used, space.total)),
                                                          to_qstring(FormatSize(space.total))})));
}

// Returns the text of the transfers' item while it stands for the whole transfer text.
QString transfers_text(const menu_state& state) {
    if (state.status.kind == status_kind::logged_out) return LoadLocaleString(not_logged_in);
    const QString text = to_qstring(state.transfer.text);
    switch (state.status.icon) {
    case status_icon::synced: return text.isEmpty() ? LoadLocaleString(up_to_date) : text;
    case status_icon::working: return text.isEmpty() ? LoadLocaleString(syncing) : text;
    case status_icon::warning: return text.isEmpty() ? LoadLocaleString(blocked) : text;
    case status_icon::paused: return LoadLocaleString(paused);
    }
    return LoadLocaleString(transfers);
}

// Adds the transfers' item. While the engine works on several things, each gets a line, and the item is the
// one about the running transfers, or else the last.
void AddTransferLines(const menu_state& state, std::vector<menu_item>& items) {
    if (state.is_choosing_folder) {
        items.push_back(greyed(command(menu_command::transfers, LoadLocaleString(choosing_folder))));
        return;
    }
    const bool is_working =
        state.status.kind != status_kind::logged_out && state.status.icon == status_icon::working;
    menu_item item = command(menu_command::transfers, transfers_text(state));
    item.enabled = is_working && state.transfer.active;

    const QStringList lines = to_qstring(state.transfer.text).split(';', Qt::SkipEmptyParts);
    if (!is_working || lines.size() < 2) {
        items.push_back(item);
        return;
    }
    const QStringList running = lines.filter(LoadLocaleString(transfer_mark));
    const qsizetype own_line = running.isEmpty() ? lines.size() - 1 : lines.indexOf(running.front());
    for (qsizetype i = 0; i < lines.size(); ++i) {
        if (i == own_line) {
            item.text = lines[i];
            items.push_back(item);
        } else {
            items.push_back(greyed({.id = first_transfer_line + static_cast<int>(i), .text = lines[i]}));
        }
    }
}

menu_item help_sub_menu() {
    return {.id = help_menu_id,
            .text = LoadLocaleString(help_menu),
            .image = menu_image::help,
            .sub_menu = {command(menu_command::help, LoadLocaleString(help)),
                         command(menu_command::forum, LoadLocaleString(forum)),
                         command(menu_command::tasks, LoadLocaleString(tasks)),
                         command(menu_command::about, LoadLocaleString(about))}};
}

} // namespace

std::vector<menu_item> PrepareMenu(const menu_state& state) {
    const bool is_logged_in = state.status.kind != status_kind::logged_out;
    std::vector<menu_item> items;
    if (state.has_sync_folder) {
        items.push_back(
            command(menu_command::open_folder, LoadLocaleString(open_folder), menu_image::open_folder));
        items.back().is_default = true;
        if (is_logged_in)
            items.push_back(
                command(menu_command::web_site, LoadLocaleString(web_site), menu_image::web_site));
        items.push_back(separator_after(menu_command::web_site));
    }
    if (is_logged_in) {
        items.push_back(account_item(state));
        items.push_back(quota_item(state.space));
        items.push_back(separator_after(menu_command::quota));
    }
    AddTransferLines(state, items);
    if (is_logged_in) {
        items.push_back(command(menu_command::pause, LoadLocaleString(state.paused ? resume : pause)));
        items.push_back(separator_after(menu_command::pause));
        items.push_back(command(menu_command::invite, LoadLocaleString(invite)));
    }
    items.push_back(separator_after(menu_command::invite));
    items.push_back(command(menu_command::options, LoadLocaleString(options), menu_image::options));
    items.push_back(help_sub_menu());
    items.push_back(separator_after(menu_command::help));
    items.push_back(command(menu_command::exit, LoadLocaleString(quit), menu_image::exit));
    return items;
}

} // namespace client
