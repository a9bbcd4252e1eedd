#pragma once

#include "download/cache/file_io_unit.h"

#include <set>

namespace brundle {

// The open units by id, and their pages. A new unit gets the lowest free id.
class unit_table {
public:
    explicit unit_table(file_factory files) : files_(std::move(files)) {}

    file_io_unit& open(IFileIoSystemEvents* sink, std::uint64_t file_size);
    void close(unit_id id);

    // Returns an open unit. Any other id is a failed assertion.
    file_io_unit& operator[](unit_id id) const;
    // Returns false for a unit that has been closed. An id that was never given is a failed assertion.
    bool in_use(unit_id id) const;

    template <class Action>
    void for_each(Action action) const {
        for (const auto& unit : units_)
            if (unit) action(*unit);
    }

    const data_record_repository& records() const { return records_; }

private:
    const file_factory files_;
    data_record_repository records_;
    std::vector<std::unique_ptr<file_io_unit>> units_; // null at the free ids
    std::set<unit_id> free_ids_;
};

} // namespace brundle
