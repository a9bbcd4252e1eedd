#pragma once

#include "interfaces/asyn_timer_events.h"
#include "platform/com/com_object.h"

namespace plugin_support {

// The base of objects with timers, which are numbered per object. Everything here belongs to the frame
// thread.
class timeout_handler {
public:
    timeout_handler(const timeout_handler&) = delete;
    timeout_handler& operator=(const timeout_handler&) = delete;

    // The frame refuses a number that is set already.
    HRESULT set_timer(std::uint32_t timer_id, std::uint32_t milliseconds, bool repeat);
    HRESULT kill_timer(std::uint32_t timer_id);
    HRESULT kill_timers();

protected:
    timeout_handler() = default;
    virtual ~timeout_handler() { kill_timers(); }

    virtual void on_timeout(std::uint32_t timer_id) = 0;

private:
    class CAsynTimerEvents final : public platform::com_object<IAsynTimerEvents> {
    public:
        HRESULT OnTimer(std::uint32_t timer_id) override {
            if (handler) handler->on_timeout(timer_id);
            return S_OK;
        }

        timeout_handler* handler = nullptr; // null once its timers were killed
    };

    com_ptr<CAsynTimerEvents> timer_sink_; // from the first timer until all are killed
};

} // namespace plugin_support
