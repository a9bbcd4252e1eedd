#pragma once

#include "interfaces/com/unknown.h"

// Receives the host's events. Registration callbacks run under the host's lock, so a sink must not wait for a
// thread that needs the host.
struct IDownloadLibEvents : IUnknown {
    static constexpr guid iid = "{AB2CD54D-2BCB-41C8-9757-99B43F202024}"_guid;

    virtual HRESULT OnObjectRegistered(const guid& id, IUnknown* object) = 0;
    virtual HRESULT OnObjectUnregistered(const guid& id, IUnknown* object) = 0;
    virtual HRESULT OnInit() = 0;
    virtual HRESULT OnUninit() = 0;
};
