#pragma once

#include "interfaces/frame/asyn_message_events.h"
#include "platform/com/com_object.h"

namespace plugin_support {

// The base class of objects that receive messages, whose types are numbered per object. This is how other
// threads call an object on the frame thread. close() cancels undelivered messages so that their arguments
// can be freed; a derived class must call it before it is destroyed, or it misses those cancellations.
class asyn_message_handler {
public:
    asyn_message_handler(const asyn_message_handler&) = delete;
    asyn_message_handler& operator=(const asyn_message_handler&) = delete;

    // Both may be called from any thread. send_message blocks until the message is delivered, and fails if it
    // is cancelled.
    HRESULT post_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument);
    HRESULT send_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument);

    HRESULT close(); // permanent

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

        asyn_message_handler* handler = nullptr; // null once the handler is destroyed
    };

    com_ptr<CAsynMessageEvents> message_sink_ = platform::make_object<CAsynMessageEvents>();
    bool closed_ = false;
};

} // namespace plugin_support
