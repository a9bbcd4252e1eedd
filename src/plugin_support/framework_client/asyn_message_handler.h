#pragma once

#include "interfaces/asyn_message_events.h"
#include "platform/com/com_object.h"

namespace plugin_support {

// The base of objects that receive messages, which are numbered per object. Other threads reach an object
// that lives on the frame thread in this way. What was posted and not delivered when the object closes is
// cancelled, so that its arguments can be freed: a derived class closes before it is destroyed, or nobody
// hears of that.
class asyn_message_handler {
public:
    asyn_message_handler(const asyn_message_handler&) = delete;
    asyn_message_handler& operator=(const asyn_message_handler&) = delete;

    // From any thread. A send waits until the message was delivered, and fails when it was cancelled.
    HRESULT post_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument);
    HRESULT send_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument);

    HRESULT close(); // for good

protected:
    asyn_message_handler();
    virtual ~asyn_message_handler();

    virtual void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) = 0;
    virtual void on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) = 0;

private:
    class CAsynMessageEvents final : public platform::com_object<IAsynMessageEvents> {
    public:
        HRESULT OnMessage(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override {
            if (handler) handler->on_message(type, object, argument);
            return S_OK;
        }
        HRESULT OnMessageCanceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override {
            if (handler) handler->on_message_canceled(type, object, argument);
            return S_OK;
        }

        asyn_message_handler* handler = nullptr; // null once it is gone
    };

    com_ptr<CAsynMessageEvents> message_sink_ = platform::make_object<CAsynMessageEvents>();
    bool closed_ = false;
};

} // namespace plugin_support
