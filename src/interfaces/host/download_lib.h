#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

struct IDownloadLibEvents;
struct IStringArraySetter;

inline constexpr guid CLSID_DownloadLib = "{77D078F6-2B33-419A-9C01-CFB075971FBF}"_guid;

// Ids of services that have no IID of their own, and of the classes that CreateObject creates.
inline constexpr guid SID_DownloadSpeedLimit = "{00C8A828-7FBF-4AFB-84A6-FD0BD0336624}"_guid;
inline constexpr guid SID_UploadSpeedLimit = "{980EDE48-03A9-4319-A899-A286E0B635EB}"_guid;
inline constexpr guid CLSID_ConnectInfo = "{B9BCBE01-1B19-4D0B-9675-7C1959E9AEDD}"_guid;
inline constexpr guid CLSID_ZuData = "{5E3AD45E-494F-41D1-A1BD-AE5A9797E629}"_guid;

// The host: loads plug-ins and keeps the registry in which they find each other's services by IID.
struct IDownloadLib : IUnknown {
    static constexpr guid iid = "{BDB926E0-3F37-4710-B379-BBD9CEB14E9C}"_guid;

    virtual HRESULT Advise(IDownloadLibEvents* sink) = 0;
    virtual HRESULT Unadvise(IDownloadLibEvents* sink) = 0;
    virtual HRESULT GetFlags(std::uint32_t* flags) = 0;

    // Starts the system. Calls are counted: the first Init starts it and the last Uninit stops it. `plugins`
    // lists library names and class ids alternately, separated by ";"; if it is empty, the plug-in table is
    // used.
    virtual HRESULT Init(tagSTRING plugins) = 0;
    virtual HRESULT Uninit() = 0;

    virtual HRESULT RegisterObject(const guid& id, IUnknown* object) = 0;
    virtual HRESULT UnregisterObject(const guid& id) = 0;
    // Looks up a service, loading the plug-in that provides it if necessary.
    virtual HRESULT QueryObject(const guid& id, void** out) = 0;
    virtual HRESULT QueryRegisteredObject(const guid& id, void** out) = 0;
    virtual HRESULT CreateObject(const guid& class_id, const guid& id, void** out) = 0;

    virtual HRESULT LoadPlugin(tagSTRING library, guid class_id) = 0;
    virtual HRESULT UnloadPlugin(tagSTRING library) = 0;
    virtual HRESULT EnumPlugins(IStringArraySetter* names) = 0;
    virtual HRESULT SetAutoLoadDelay(tagSTRING library, std::int32_t milliseconds) = 0;
};

// A second IID for the same methods.
struct IDownloadLib2 : IDownloadLib {
    static constexpr guid iid = "{39501754-2A34-4122-B285-14E06BBCACC3}"_guid;
};
