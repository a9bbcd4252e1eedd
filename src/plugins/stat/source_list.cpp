#include "plugins/stat/source_list.h"

#include <algorithm>

namespace zu_stat {

HRESULT source_list::add(IStatObject* source) {
    if (!source) return E_INVALIDARG;
    if (find(source)) return E_UNEXPECTED;
    sources_.push_back(std::make_shared<com_ptr<IStatObject>>(source));
    return S_OK;
}

HRESULT source_list::remove(IStatObject* source) {
    const added_source removed = find(source);
    if (!removed) return E_UNEXPECTED;
    std::erase(sources_, removed);
    *removed = nullptr;
    return S_OK;
}

void source_list::clear() {
    for (const added_source& source : std::exchange(sources_, {})) *source = nullptr;
}

added_source source_list::find(const IStatObject* source) const {
    const auto found =
        std::ranges::find_if(sources_, [&](const added_source& added) { return *added == source; });
    return found == sources_.end() ? nullptr : *found;
}

} // namespace zu_stat
