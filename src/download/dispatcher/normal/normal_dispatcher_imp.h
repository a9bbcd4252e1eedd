#pragma once

#include "download/dispatcher/normal/normal_dispatcher_imp2.h"

namespace wendle {

// The range dispatcher for tasks that have many partial sources: BT and eMule tasks, and those whose link
// rank says so. It works like its base, but counts the sources of whole blocks to find what is rare.
class normal_dispatcher_imp final : public normal_dispatcher_imp2 {
public:
    using normal_dispatcher_imp2::normal_dispatcher_imp2;

private:
    rare_ranges::count_function count_owners() const override { return count_owners_of_blocks; }
};

} // namespace wendle
