#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

inline constexpr guid SID_MediaModule = "{FDE6B857-E872-4DAA-AEE0-4245582C46CC}"_guid;

// An optional service that downloads streams. Its tasks implement IP2spTask5, IP2spEventsHolder and
// IDispatcherBridgeGetter; the arguments are those of IP2sp.
struct IMediaModule : IUnknown {
    static constexpr guid iid = SID_MediaModule;

    virtual HRESULT Reserved3() = 0;
    virtual HRESULT CreateTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                               tagSTRING name, IUnknown** task) = 0;
    virtual HRESULT CreatePreTask(tagSTRING url, tagSTRING referrer, IUnknown** task) = 0;
    virtual HRESULT ContinueTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                                 tagSTRING name, std::int32_t reserved, IUnknown** task) = 0;
};
