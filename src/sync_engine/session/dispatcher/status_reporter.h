#pragma once

#include "sync_engine/session/engine/engine_events.h"
#include "sync_engine/session/texts/status_text.h"

namespace halvesta {

// Raises the events that say how the engine stands, each text under the product's name and version. Frame
// thread only.
class status_reporter {
public:
    status_reporter(engine_events& events, const locale_module& locale);

    void notify_login_started();
    void notify_sync_result(sync_result result); // the end of a log-in, or of a session
    void update_status(const sync_progress& progress);

    // Sets the service's value that goes with every later status.
    void set_display_value(std::uint32_t value) { display_value_ = value; }

private:
    engine_events& events_;
    const locale_module& locale_;
    const std::u16string header_;
    std::uint32_t display_value_ = 1;
};

} // namespace halvesta
