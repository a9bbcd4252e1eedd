/*
 * Plays a resource that is not a server and makes no pipes, so a test has to write its bytes for
 * it. It identifies itself by a fixed text in place of a URL and by a peer kind, and declines most
 * other questions with E_NOTIMPL. What happens to it stays readable in two public fields.
 */
#pragma once

#include "interfaces/dispatcher/resource.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/string_setter.h"

namespace ferrant {

// A source of another plug-in, which may deliver to a task like a server.
struct played_peer final : platform::com_object<IResource> {
    static constexpr std::string_view text = "peer";

    HRESULT CreatePipe(IDataPipe**) override { return E_NOTIMPL; }
    HRESULT ClosePipe(IDataPipe*) override { return E_NOTIMPL; }
    HRESULT GetAllowedPipes(std::int32_t*) override { return E_NOTIMPL; }
    HRESULT GetKind(std::int32_t* kind) override { return *kind = first_peer_kind, S_OK; }
    HRESULT GetNatRelation(std::int32_t*) override { return E_NOTIMPL; }
    HRESULT GetHostName(IStringSetter*) override { return E_NOTIMPL; }
    HRESULT GetUrl(IStringSetter* url) override { return plugin_support::return_string(text, url); }
    HRESULT IsOrigin() override { return S_FALSE; }
    HRESULT IsPeer() override { return S_FALSE; }
    HRESULT GetSpeedHint(std::int32_t*) override { return E_NOTIMPL; }
    // Returns the new count, so the first call gives 1.
    std::uint32_t AddErrorBlock() override { return ++error_blocks; }
    HRESULT GetRetryInterval(std::int32_t*) override { return E_NOTIMPL; }
    HRESULT GetUsableScore(std::int32_t*) override { return S_OK; }
    // Nothing takes this back: from here on IsFailed answers S_OK, and
    // played_dispatcher::AddResource refuses the peer.
    HRESULT Abandon() override { return has_failed = true, S_OK; }
    HRESULT IsFailed() override { return has_failed ? S_OK : S_FALSE; }
    std::int32_t IsReady() override { return 1; }
    HRESULT SetFirstHubFlag(std::uint8_t) override { return E_NOTIMPL; }
    HRESULT GetReceivedBytes(std::uint64_t*) override { return E_NOTIMPL; }
    HRESULT SetSecondHubFlag(std::uint8_t) override { return E_NOTIMPL; }

    std::uint32_t error_blocks = 0;
    bool has_failed = false;
};

} // namespace ferrant
