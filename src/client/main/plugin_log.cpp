#include "client/main/plugin_log.h"

#include "plugin_support/com/string_setter.h"

#include <algorithm>
#include <iostream>

namespace client {
namespace {

using names = std::vector<std::string>;

// Prints the names in `some` that are not in `others`.
void print_difference(const char* what, const names& some, const names& others) {
    for (const std::string& name : some)
        if (std::ranges::find(others, name) == others.end()) std::cout << what << name << std::endl;
}

} // namespace

HRESULT plugin_log::print_changes() {
    const std::scoped_lock guard(lock_);
    names now;
    plugin_support::CStringArraySetter setter(&now);
    host_.EnumPlugins(&setter);
    print_difference("unloaded ", loaded_, now);
    print_difference("loaded ", now, loaded_);
    loaded_ = std::move(now);
    return S_OK;
}

} // namespace client
