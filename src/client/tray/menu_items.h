// What the tray's menu holds, as plain data.
#pragma once

#include "client/engine/sync_observer.h"

#include <QString>
#include <vector>

namespace client {

enum class menu_command {
    open_folder = 32777,
    web_site = 32778,
    options = 32779,
    exit = 32781,
    quota = 32785,
    transfers = 32786,
    account = 32787,
    help = 32790,
    forum = 32791,
    about = 32792,
    tasks = 32793,
    invite = 32794,
    pause = 32795,
};

// What the menu shows.
struct menu_state {
    StatusRecord status;
    space_info space;
    transfer_state transfer;
    QString account;
    bool has_sync_folder = false;
    bool is_choosing_folder = false; // nothing is synced yet
    bool paused = false;
};

// The cells of "menu-icon.png", from left to right.
enum class menu_image { none, open_folder, web_site, options, help, exit, unverified, account };
inline constexpr int menu_image_count = 7;

struct menu_item {
    int id; // a menu_command, or another number that no other item has
    QString text;
    bool enabled = true;
    menu_image image = menu_image::none;
    bool is_default = false;
    std::vector<menu_item> sub_menu;

    bool is_separator() const { return id < 0; }
};

// Returns the menu's items for this state, from top to bottom.
std::vector<menu_item> PrepareMenu(const menu_state& state);

} // namespace client
