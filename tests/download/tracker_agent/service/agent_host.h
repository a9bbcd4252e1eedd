#pragma once

#include "interfaces/host/download_lib.h"
#include "plugin_support/com/module.h"
#include "plugin_support/com/string_ex.h"
#include "support/fixed_settings.h"

#include <gtest/gtest.h>

namespace corvale {

using plugin_support::STRING_EX;

constexpr const char* just_the_agent = "Corvale.dll;{E3732DC9-1F77-44DC-A332-A686A8745F9E}";

// The real host with the tracker agent.
class agent_host {
public:
    explicit agent_host(const setting_values& settings = {}, const char* plugins = just_the_agent) {
        store_settings(*service<ISetting>(), settings);
        EXPECT_EQ(host_->Init(STRING_EX(plugins)), S_OK);
    }
    ~agent_host() { host_->Uninit(); }

    IDownloadLib* operator->() const { return &*host_; }

    template <class I>
    com_ptr<I> service() const {
        com_ptr<I> found;
        host_->QueryObject(I::iid, found.out_void());
        return found;
    }

private:
    plugin_support::module_object<IDownloadLib> host_{"Pindrel.dll", CLSID_DownloadLib};
};

} // namespace corvale
