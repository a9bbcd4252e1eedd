// The COM services that expose the persistent stores to plug-ins.
#pragma once

#include "host/stores/peer_conf.h"
#include "host/stores/sealed_values.h"
#include "host/stores/stat_data.h"
#include "host/stores/value_service.h"
#include "interfaces/host/peer_conf.h"
#include "interfaces/host/stat_dat_encrypt.h"
#include "plugin_support/com/singleton.h"

namespace pindrel {

// The service of one signed store, which it keeps alive.
template <class Interface, class Store>
class stored_service : public value_service<Interface> {
public:
    HRESULT DeleteKey(tagSTRING section, tagSTRING key) override {
        return result_of([&] { return store_->delete_key(section.view(), key.view()); });
    }
    HRESULT Save() override {
        return result_of([&] { return store_->save(); });
    }

private:
    template <class Action>
    static HRESULT result_of(Action&& action) {
        return platform::catch_bad_alloc([&] { return action() ? S_OK : E_FAIL; });
    }
    value_store& values() override { return *store_; }

    const plugin_support::singleton_use<Store> store_;
};

class CStatDat final : public stored_service<IStatDat2, stat_data> {
    void* find_other_interface(const guid& id) override {
        return id == IStatDat::iid ? static_cast<IStatDat*>(this) : nullptr;
    }
};

class CPeerConf final : public stored_service<IPeerConf, peer_conf> {};

// The statistics data store, for values that must be encrypted in it.
class CStatDatEncrypt final : public value_service<IStatDatEncrpyt> {
    void* find_other_interface(const guid& id) override {
        return id == IStatDat::iid ? static_cast<IStatDat*>(this) : nullptr;
    }
    value_store& values() override { return sealed_; }

    const plugin_support::singleton_use<stat_data> store_;
    sealed_values sealed_{*store_, *plugin_support::singleton_use<setting>()};
};

} // namespace pindrel
