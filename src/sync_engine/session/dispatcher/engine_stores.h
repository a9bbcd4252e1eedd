#pragma once

#include "sync_engine/session/config/proxy_settings.h"
#include "sync_engine/state/preferences/ini_file.h"
#include "sync_engine/state/preferences/pref_cache.h"
#include "sync_engine/state/stores/sync_database.h"

namespace halvesta {

// What the frame thread shares with the program's threads. Each store has its own lock.
struct engine_stores {
    pref_cache preferences;
    ini_file account_settings;
    proxy_settings proxy{account_settings};
    SyncDatabase database;
};

} // namespace halvesta
