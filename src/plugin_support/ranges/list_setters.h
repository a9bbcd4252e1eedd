// Lists of ranges and resources on their way across an interface, and where a callee leaves them for its
// caller. A setter is made on the caller's stack, around a list of its own, and used only before the callee
// returns.
#pragma once

#include "interfaces/ranges_setter.h"
#include "interfaces/resources_setter.h"
#include "plugin_support/com/unknown_base.h"
#include "plugin_support/ranges/range_queue.h"

#include <vector>

namespace plugin_support {

// These refer to the list's own storage until the list changes.
tagRANGE_ARRAY range_vector_to_array(const range_list& ranges);
tagRESOURCE_ARRAY resource_vector_to_array(const std::vector<resource_handle>& resources);
inline tagRANGE_ARRAY range_queue_to_array(const range_queue& queue) {
    return range_vector_to_array(queue.ranges());
}

// These take the ranges as they come.
void array_to_range_vector(tagRANGE_ARRAY array, range_list& out);
inline void array_to_range_queue(tagRANGE_ARRAY array, range_queue& out) {
    array_to_range_vector(array, out.ranges());
}

class CRangesSetter : public counted<CUnknownSingleThread, IRangesSetter> {
public:
    explicit CRangesSetter(range_queue* target) : counted("CRangesSetter"), target_(target) {}

    HRESULT SetRanges(std::uint32_t count, const range* ranges) override;

private:
    range_queue* target_;
};

class CResourcesSetter : public counted<CUnknownSingleThread, IResourcesSetter> {
public:
    explicit CResourcesSetter(std::vector<resource_handle>* target)
        : counted("CResourcesSetter"), target_(target) {}

    HRESULT SetResources(std::uint32_t count, const resource_handle* resources) override;

private:
    std::vector<resource_handle>* target_;
};

} // namespace plugin_support
