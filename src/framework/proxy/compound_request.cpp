/*
 * Chains device steps on one record and turns their end into one completion of the client's
 * record. start takes the client and begins the first step; each completion then lets the derived
 * class go on or call finish. A cancellation just sets a flag under lock_, which the next
 * completion reads before it runs derived code.
 */
#include "framework/proxy/compound_request.h"

#include "plugin_support/base/assertion.h"

namespace framework {

void compound_request::canceller::operator()(compound_request* request) const {
    // Takes over the reference that the request_ptr held. It is declared before the guard, so
    // lock_ is released before the object can go.
    const auto owned = com_ptr<compound_request>::attach(request);
    const std::scoped_lock guard(request->lock_);
    request->cancelled_ = true;
}

compound_request::compound_request(asyn_io_manager& manager, std::uint32_t buffer_size,
                                   std::int32_t cancellation_code)
    : record_(manager, *this), cancellation_code_(cancellation_code) {
    if (!record_.resize_buffer(buffer_size)) throw std::bad_alloc();
}

void compound_request::start(asyn_io_operation& client) {
    vorhelm_assert(!is_running());
    client.begin(request_type::none, platform::handle::none);
    client_ = &client;
    start_first_step();
    debug_assert(has_next_step_or_ended());
    if (is_running()) AddRef(); // until the last step has returned
}

void compound_request::finish(std::int32_t error, std::uint32_t bytes) {
    vorhelm_assert(is_running() && !record_.is_pending());
    client_->set_result(error, bytes);
    std::exchange(client_, nullptr)->post();
}

void compound_request::on_io_complete(asyn_io_operation&) {
    {
        const std::scoped_lock guard(lock_);
        if (cancelled_)
            finish(cancellation_code_);
        else
            on_step_complete();
        debug_assert(has_next_step_or_ended());
    }
    // Outside the block, since Release may destroy the object and lock_ with it.
    if (!is_running()) Release();
}

void compound_request::on_io_abandoned(asyn_io_operation&) {
    static_cast<completion*>(std::exchange(client_, nullptr))->abandon();
    Release();
}

} // namespace framework
