// Passing lists of ranges and resources to interface methods, and receiving them through setters. The caller
// creates a setter on its stack around its own list, and the callee uses it only during the call.
#pragma once

#include "interfaces/dispatcher/ranges_setter.h"
#include "interfaces/dispatcher/resources_setter.h"
#include "plugin_support/com/unknown_base.h"
#include "plugin_support/ranges/range_queue.h"

#include <vector>

namespace plugin_support {

// Each returns a view of the list's storage, valid until the list changes.
tagRANGE_ARRAY range_vector_to_array(const range_list& ranges);
tagRESOURCE_ARRAY resource_vector_to_array(const std::vector<resource_handle>& resources);
inline tagRANGE_ARRAY range_queue_to_array(const range_queue& queue) {
    return range_vector_to_array(queue.ranges());
}

// Each copies the ranges as they are, without sorting or merging.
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
