/*
 * Read results travel from the inner input through OnRangeResult to the listeners, while range
 * changes reach them only through update_verified, since the inner input's own OnRangesChanged is
 * swallowed. Both paths end in notify.
 */
#include "download/tasks/data_file/data_inputs.h"

#include "plugin_support/ranges/list_setters.h"

#include <algorithm>

namespace ferrant {

using plugin_support::range_queue;
using plugin_support::range_queue_to_array;

// A listener may remove itself or others during its call, and may release this object.
template <class Notice>
void data_input_for_p2p::notify(const Notice& notice) {
    const com_ptr<IDataInput> alive(this);
    // The loop runs over a copy, so edits to listeners_ cannot invalidate it; the count check
    // skips a listener removed earlier in the round, whose pointer may dangle.
    for (IDataInputEvents* listener : std::vector(listeners_))
        if (std::ranges::count(listeners_, listener) != 0) notice(*listener);
}

void data_input_for_p2p::update_verified(const range_queue& verified) {
    // Leaving verified_ untouched here means that ranges gained without listeners count as added
    // in the next notice.
    if (listeners_.empty()) return;
    range_queue added;
    verified.subtract_to(verified_, added);
    verified_ = verified;
    notify([&](IDataInputEvents& listener) {
        listener.OnRangesChanged(range_queue_to_array(verified), range_queue_to_array(added));
    });
}

HRESULT data_input_for_p2p::Advise(IDataInputEvents* sink) {
    if (std::ranges::count(listeners_, sink) != 0) return S_OK;
    return platform::catch_bad_alloc([&] {
        listeners_.push_back(sink);
        if (listeners_.size() == 1) inner_->Advise(this);
    });
}

HRESULT data_input_for_p2p::Unadvise(IDataInputEvents* sink) {
    if (std::erase(listeners_, sink) != 0 && listeners_.empty()) inner_->Unadvise(this);
    return S_OK;
}

HRESULT data_input_for_p2p::OnRangeResult(std::int32_t code, std::uint64_t position, std::uint64_t length) {
    return platform::catch_bad_alloc(
        [&] { notify([&](IDataInputEvents& listener) { listener.OnRangeResult(code, position, length); }); });
}

} // namespace ferrant
