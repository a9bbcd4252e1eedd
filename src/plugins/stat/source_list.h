#pragma once

#include "plugins/stat/report_receivers.h"

namespace zu_stat {

// The sources of one kind, in the order in which they were added.
class source_list {
public:
    // Each returns E_UNEXPECTED, and changes nothing, if the source is or is not in the list.
    HRESULT add(IStatObject* source);
    HRESULT remove(IStatObject* source);
    void clear();

    added_source find(const IStatObject* source) const; // null if it is not in the list
    const std::vector<added_source>& all() const { return sources_; }

private:
    std::vector<added_source> sources_; // none is null
};

} // namespace zu_stat
