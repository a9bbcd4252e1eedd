#pragma once

#include "interfaces/servers/back_agent.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/events_raiser.h"

namespace corvale {

// The tracker agent's service. Callers may keep it when the plug-in has unloaded.
class CBackAgent final : public platform::com_object<IBackAgent>,
                         private plugin_support::CEventsRaiser<IBackAgentEvents> {
public:
    // Starts with the proxy that the user has chosen last.
    CBackAgent();

    // Closes all senders, also those that callers keep.
    void uninit();

    HRESULT Advise(IBackAgentEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IBackAgentEvents* sink) override { return CEventsRaiser::Unadvise(sink); }
    HRESULT SetProxy(const proxy_record* proxy) override;
    HRESULT GetVersion(std::uint32_t* version) override;
    HRESULT GetCommandVersion(std::uint32_t* version) override { return GetVersion(version); }
    HRESULT CreateCommandSender(std::int32_t kind, std::uint32_t host_length, const char* host,
                                std::uint32_t port, ICommandSender** sender) override;
    HRESULT GetStatisticsSender(ICommandSender** sender) override;
    HRESULT Reserved10(std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t) override {
        return E_NOTIMPL;
    }
    HRESULT IsListedExtension(std::uint32_t length, const char* extension) override;
    HRESULT Reserved12(std::int32_t) override { return E_NOTIMPL; }
    HRESULT Reserved13() override { return E_NOTIMPL; }

private:
    com_ptr<ICommandSender> statistics_sender_; // null until it is asked for
};

} // namespace corvale
