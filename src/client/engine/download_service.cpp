#include "client/engine/download_service.h"

#include "plugin_support/com/plugin_object.h"

namespace client {

using plugin_support::query_service;

DownloadService::~DownloadService() {
    starts_ = 0;
    Uninit();
}

load_error DownloadService::Init() {
    if (starts_ == 0) {
        if (const load_error error = host_.start(); error != load_error::none) return error;
        services_.exports = query_service<IGlobalExportObject>();
        services_.statistics_data = query_service<IStatDat>();
        if (!services_.update_control) services_.update_control = query_service<IUpdateCtrl>();
        if (!engine_) connect(query_service<IHalvesta>().as<IHalvesta2>());
    }
    ++starts_;
    return load_error::none;
}

void DownloadService::Uninit() {
    if (starts_ > 1) {
        --starts_;
        return;
    }
    starts_ = 0;
    connect({});
    services_ = {};
    host_.stop();
}

void DownloadService::use(com_ptr<IHalvesta2> engine, com_ptr<IUpdateCtrl> update_control) {
    connect(std::move(engine));
    services_.update_control = std::move(update_control);
}

void DownloadService::connect(com_ptr<IHalvesta2> engine) {
    if (engine_) engine_->Unadvise(observer_.get());
    engine_ = std::move(engine);
    if (engine_) engine_->Advise(observer_.get());
}

} // namespace client
