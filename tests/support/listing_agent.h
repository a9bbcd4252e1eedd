/*
 * Implements the agent interface with two working calls: one copies the proxy record into a public
 * field, where a test can inspect it, and one compares an extension with fixed names. The
 * overrides are private, so callers reach them through IBackAgent.
 */
#pragma once

#include "interfaces/servers/back_agent.h"
#include "platform/com/com_object.h"

#include <string_view>

// A tracker agent that lists the extensions "avi" and "rar", keeps its proxy, and can do nothing else.
class listing_agent : public platform::com_object<IBackAgent> {
public:
    proxy_record proxy{};

private:
    HRESULT Advise(IBackAgentEvents*) override { return E_NOTIMPL; }
    HRESULT Unadvise(IBackAgentEvents*) override { return E_NOTIMPL; }
    HRESULT SetProxy(const proxy_record* record) override { return proxy = *record, S_OK; }
    HRESULT GetVersion(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetCommandVersion(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT CreateCommandSender(std::int32_t, std::uint32_t, const char*, std::uint32_t,
                                ICommandSender**) override {
        return E_NOTIMPL;
    }
    HRESULT GetStatisticsSender(ICommandSender**) override { return E_NOTIMPL; }
    HRESULT Reserved10(std::intptr_t, std::intptr_t, std::intptr_t, std::intptr_t) override {
        return E_NOTIMPL;
    }
    HRESULT IsListedExtension(std::uint32_t length, const char* extension) override {
        // The length bounds the text, so no terminating zero is needed. The comparison is exact:
        // "AVI" and ".avi" are not listed.
        const std::string_view text(extension, length);
        // The bool becomes the HRESULT: 1 (S_FALSE) if listed, 0 (S_OK) if not. SUCCEEDED holds
        // for both, so compare the value itself.
        return text == "avi" || text == "rar";
    }
    HRESULT Reserved12(std::int32_t) override { return E_NOTIMPL; }
    HRESULT Reserved13() override { return E_NOTIMPL; }
};
