#pragma once

#include <functional>

namespace wendle {

// Keeps a task's dispatch passes and connect steps from nesting. One that is requested while either runs
// follows as soon as that has ended, so that nothing has to wait for the timer. Requests pile up to at most
// two passes and one step.
class pass_guard {
public:
    using action = std::function<void()>;

    pass_guard(action pass, action connect_step)
        : pass_(std::move(pass)), connect_step_(std::move(connect_step)) {}
    // Its owner must outlive each pass and step.
    ~pass_guard();

    // Runs `first`, a pass with arguments of its own. If that has to wait, a plain pass takes its place.
    void run_pass(const action& first);
    void run_connect_step();
    // Returns true inside a pass or a step.
    bool is_running() const { return busy_; }

private:
    void run(const action& first);

    const action pass_;
    const action connect_step_;
    bool busy_ = false;
    int owed_passes_ = 0;
    bool owes_connect_step_ = false;
};

} // namespace wendle
