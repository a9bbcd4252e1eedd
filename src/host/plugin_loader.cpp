#include "host/plugin_loader.h"

#include "host/stores/setting.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/singleton.h"
#include "plugin_support/text/hex.h"

#include <algorithm>

namespace pindrel {
namespace {

// Returns true for the library that serves other peers, if the user has disabled it.
bool is_forbidden(const std::string& library) {
    return library == "vomel.dll" &&
           plugin_support::singleton_use<setting>()->get_bool("env", "user_forbid_p2p_service", false);
}

} // namespace

void plugin_loader::set_table(plugin_table table) {
    const plugin_support::scoped_lock guard(lock_);
    table_ = std::move(table);
}

HRESULT plugin_loader::load(const std::string& library) {
    return calls_->call([&] { return load_here(library); });
}

HRESULT plugin_loader::unload(const std::string& library) {
    return calls_->call([&] { return unload_here(library); });
}

std::vector<std::string> plugin_loader::loaded() const {
    std::vector<std::string> names;
    const plugin_support::scoped_lock guard(lock_);
    for (const loaded_plugin& plugin : loaded_) names.push_back(plugin.name);
    return names;
}

HRESULT plugin_loader::add(const std::string& library, const guid& class_id) {
    const plugin_support::scoped_lock guard(lock_);
    if (const plugin_entry* const known = table_.find(library))
        return known->class_id == class_id ? S_OK : E_UNEXPECTED;
    table_.plugins.push_back({library, class_id});
    return S_OK;
}

std::optional<std::string> plugin_loader::find_provider(const guid& service) {
    const plugin_support::scoped_lock guard(lock_);
    const auto found = table_.providers.find(service);
    if (found == table_.providers.end() || !table_.find(found->second)) return std::nullopt;
    return found->second;
}

void plugin_loader::load_first() {
    std::vector<std::string> libraries;
    {
        const plugin_support::scoped_lock guard(lock_);
        for (const plugin_entry& entry : table_.plugins)
            if (entry.load_delay == 0) libraries.push_back(entry.library);
    }
    for (const std::string& library : libraries) load(library);
}

void plugin_loader::load_due(std::uint32_t elapsed) {
    while (const auto library = take_due(elapsed)) load(*library);
}

// Returns the next library that is due and marks it as attempted. A negative delay counts as a very long one.
std::optional<std::string> plugin_loader::take_due(std::uint32_t elapsed) {
    const plugin_support::scoped_lock guard(lock_);
    for (plugin_entry& entry : table_.plugins) {
        const bool due = elapsed > static_cast<std::uint32_t>(entry.load_delay);
        if (!due || entry.attempted || find(entry.library) != loaded_.end()) continue;
        entry.attempted = true;
        return entry.library;
    }
    return std::nullopt;
}

HRESULT plugin_loader::load_here(const std::string& library) {
    plugin_entry entry;
    {
        const plugin_support::scoped_lock guard(lock_);
        if (find(library) != loaded_.end()) return S_OK;
        plugin_entry* const known = table_.find(library);
        if (!known) return E_FAIL;
        known->attempted = true;
        entry = *known;
    }
    if (is_forbidden(library)) return E_FAIL;
    unloaded_.remove_if([&](const loaded_plugin& plugin) { return plugin.name == library; });
    plugin_list loading;
    if (!loading.emplace_back(library, load_plugin_library(entry)).library) {
        log_.note_failure(library + ", error " + std::to_string(platform::last_error()));
        return E_FAIL;
    }

    // List it before calling Load, whose requests may lead back to this plug-in.
    const auto plugin = loading.begin();
    {
        const plugin_support::scoped_lock guard(lock_);
        loaded_.splice(loaded_.end(), loading);
    }
    const HRESULT result = plugin->library->Load(&host_);

    const plugin_support::scoped_lock guard(lock_);
    if (failed(result)) {
        log_.note_failure(library + " refuses, result " +
                          plugin_support::uint32_to_hex_be(static_cast<std::uint32_t>(result)));
        loading.splice(loading.end(), loaded_, plugin); // destroyed with this list
        return E_FAIL;
    }
    plugin->complete = true;
    loaded_.splice(loaded_.end(), loaded_, plugin); // after its dependencies, so that it unloads first
    return S_OK;
}

HRESULT plugin_loader::unload_here(const std::string& library) {
    const auto plugin = find(library);
    if (plugin == loaded_.end() || !plugin->complete) return E_UNEXPECTED;
    const com_ptr<IAsynFrame> frame = calls_->set_frame(nullptr);
    unload(plugin);
    calls_->set_frame(frame);
    return S_OK;
}

void plugin_loader::unload_all() {
    const com_ptr<IAsynFrame> frame = calls_->set_frame(nullptr);
    debug_assert(!frame || frame->IsInAsynFrameThread() == S_OK);
    while (!loaded_.empty()) unload(std::prev(loaded_.end()));
    unloaded_.clear();
}

// The plug-in stays listed until its Unload has returned.
void plugin_loader::unload(plugin_list::iterator plugin) {
    debug_assert(plugin->complete);
    plugin->library->Unload();
    const plugin_support::scoped_lock guard(lock_);
    unloaded_.splice(unloaded_.end(), loaded_, plugin);
}

plugin_loader::plugin_list::iterator plugin_loader::find(const std::string& library) {
    return std::ranges::find(loaded_, library, &loaded_plugin::name);
}

} // namespace pindrel
