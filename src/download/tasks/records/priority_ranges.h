#pragma once

#include "download/tasks/range_types.h"
#include "interfaces/dispatcher/priority_ranges_getter.h"
#include "plugin_support/ranges/list_setters.h"

namespace ferrant {

// Lets a component ask for ranges to be fetched first.
class priority_ranges_adder {
public:
    virtual ~priority_ranges_adder() = default;
    virtual void add(const range_list& ranges) = 0;
};

// The ranges of a task that the dispatcher fetches before all others. Frame thread only.
class priority_ranges final
    : public plugin_support::counted<plugin_support::CUnknownMultiThread, IPriorityRangesGetter>,
      public priority_ranges_adder {
public:
    priority_ranges() : counted("priority_ranges") {}

    void add(const range_list& ranges) override { ranges_.add_ranges(ranges); }
    void clear() { ranges_.clear(); }

    HRESULT GetPriorityRanges(IRangesSetter* setter) override {
        const tagRANGE_ARRAY array = plugin_support::range_queue_to_array(ranges_);
        return setter->SetRanges(array.count, array.items);
    }

private:
    range_queue ranges_;
};

} // namespace ferrant
