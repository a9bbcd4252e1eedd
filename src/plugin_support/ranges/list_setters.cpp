#include "plugin_support/ranges/list_setters.h"

namespace plugin_support {
namespace {

template <class Array, class Item>
Array to_array(const std::vector<Item>& list) {
    return {static_cast<std::uint32_t>(list.size()), list.empty() ? nullptr : list.data()};
}

} // namespace

tagRANGE_ARRAY range_vector_to_array(const range_list& ranges) {
    return to_array<tagRANGE_ARRAY>(ranges);
}

tagRESOURCE_ARRAY resource_vector_to_array(const std::vector<resource_handle>& resources) {
    return to_array<tagRESOURCE_ARRAY>(resources);
}

void array_to_range_vector(tagRANGE_ARRAY array, range_list& out) {
    out.assign(array.items, array.items + array.count);
}

HRESULT CRangesSetter::SetRanges(std::uint32_t count, const range* ranges) {
    return platform::catch_bad_alloc([&] { array_to_range_queue({count, ranges}, *target_); });
}

HRESULT CResourcesSetter::SetResources(std::uint32_t count, const resource_handle* resources) {
    return platform::catch_bad_alloc([&] { target_->assign(resources, resources + count); });
}

} // namespace plugin_support
