#include "download/cache/unit_table.h"

#include "plugin_support/base/assertion.h"

namespace brundle {

file_io_unit& unit_table::open(IFileIoSystemEvents* sink, std::uint64_t file_size) {
    if (free_ids_.empty()) {
        units_.emplace_back();
        free_ids_.insert(static_cast<unit_id>(units_.size() - 1));
    }
    const unit_id id = *free_ids_.begin();
    units_[id] = std::make_unique<file_io_unit>(id, sink, file_size, records_, files_);
    free_ids_.erase(id);
    return *units_[id];
}

void unit_table::close(unit_id id) {
    static_cast<void>((*this)[id]); // asserts that the unit is open
    units_[id].reset();
    free_ids_.insert(id);
}

file_io_unit& unit_table::operator[](unit_id id) const {
    if (id >= units_.size() || !units_[id])
        plugin_support::assert_failed(
            "(id < _io_unit_array.size()) && (_io_unit_array[id]->is_free == false)", "vorhelm_assert",
            __FILE__, __LINE__);
    return *units_[id];
}

bool unit_table::in_use(unit_id id) const {
    if (id >= units_.size())
        plugin_support::assert_failed("id < _io_unit_array.size()", "vorhelm_assert", __FILE__, __LINE__);
    return units_[id] != nullptr;
}

} // namespace brundle
