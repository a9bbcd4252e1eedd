#include "client/start/exit_guard.h"

#include <cstdlib>

namespace client {
namespace {

// What exit() destroys first are the calling thread's variables.
struct first_destroyed {
    bool is_armed = false;
    ~first_destroyed() {
        if (is_armed) std::_Exit(EXIT_FAILURE);
    }
};
thread_local first_destroyed guard;

} // namespace

exit_guard::exit_guard() {
    guard.is_armed = true;
}

exit_guard::~exit_guard() {
    guard.is_armed = false;
}

} // namespace client
