// What the tray shows of the engine's work.
#pragma once

#include "interfaces/sync/halvesta_events.h"
#include "sync_engine/session/texts/locale_module.h"

namespace halvesta {

struct transfer_figures {
    std::uint64_t files = 0;
    std::uint64_t speed = 0; // in bytes per second
};

// The engine's state at one moment.
struct sync_progress {
    bool online = false;
    bool logged_in = false;
    bool started = false;
    bool paused = false;
    bool service_away = false; // it cannot be reached
    bool scan_done = false;
    bool blocked = false; // by a lack of space
    bool idle = false;

    // The work of an engine that is not idle. The numbers count files.
    bool updating = false;
    std::uint64_t hashing = 0;
    std::uint64_t preparing = 0; // changes of either side that are queued
    transfer_figures downloads;
    transfer_figures uploads;
    std::uint64_t waiting = 0; // to be tried again
};

struct status_text {
    status_kind kind;
    status_icon icon;
    std::u16string status = {}; // a headline, or a line for each kind of work
    std::u16string menu = {};   // the same work for the tray's menu, which words all other states itself
    bool is_transferring = false;
};

status_text compose_status(const sync_progress& progress, const locale_module& locale);

} // namespace halvesta
