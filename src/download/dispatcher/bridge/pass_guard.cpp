#include "download/dispatcher/bridge/pass_guard.h"

#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace wendle {

pass_guard::~pass_guard() {
    debug_assert(!is_running());
}

void pass_guard::run_pass(const action& first) {
    if (busy_)
        ++owed_passes_;
    else
        run(first);
}

void pass_guard::run_connect_step() {
    if (busy_)
        owes_connect_step_ = true;
    else
        run(connect_step_);
}

void pass_guard::run(const action& first) {
    struct busy_scope {
        ~busy_scope() { busy = false; }
        bool& busy;
    } const scope{busy_ = true};

    first();
    while (owed_passes_ > 0 || owes_connect_step_) {
        if (owed_passes_ > 0) {
            pass_();
            owed_passes_ = std::min(owed_passes_ - 1, 1);
        } else {
            owes_connect_step_ = false;
            connect_step_();
        }
    }
}

} // namespace wendle
