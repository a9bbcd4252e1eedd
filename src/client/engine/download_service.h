// The program's connection to the plug-in host and, through it, to the sync engine.
#pragma once

#include "client/engine/sync_observer.h"
#include "interfaces/host/global_export_object.h"
#include "interfaces/host/stat_dat.h"
#include "interfaces/servers/update_ctrl.h"
#include "interfaces/sync/halvesta.h"
#include "plugin_support/host_access/running_host.h"

namespace client {

using plugin_support::load_error;

// The services that the program takes from its host. A service that the host does not have is null.
struct BaseComFactory {
    com_ptr<IGlobalExportObject> exports;
    com_ptr<IStatDat> statistics_data;
    com_ptr<IUpdateCtrl> update_control;
};

// Runs the host, and passes the engine's events to a SyncObserver. Used by the GUI thread only.
class DownloadService {
public:
    explicit DownloadService(SyncObserver& observer) : observer_(&observer) {}
    ~DownloadService();

    // Calls are counted: the first Init starts the host and the last Uninit stops it. An Init that fails does
    // not count.
    load_error Init();
    void Uninit();

    // Null if the host has no engine, or is not started. Every caller checks that.
    IHalvesta2* GetSyncEngine() const { return engine_.get(); }
    IDownloadLib* GetDownloadLib() const { return host_.get(); }
    const BaseComFactory& services() const { return services_; }

    // For tests: takes this engine in place of the host's, and this update control, until the last Uninit.
    // Works with and without the host.
    void use(com_ptr<IHalvesta2> engine, com_ptr<IUpdateCtrl> update_control = {});

private:
    // Receives the events of this engine, and of no other.
    void connect(com_ptr<IHalvesta2> engine);

    const com_ptr<SyncObserver> observer_;
    int starts_ = 0;
    plugin_support::running_host host_;
    com_ptr<IHalvesta2> engine_;
    BaseComFactory services_;
};

} // namespace client
