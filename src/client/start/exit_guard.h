#pragma once

namespace client {

// Makes exit() end the process at once while this object exists. Qt calls it in the middle of the program
// when the display vanishes, and it would destroy statics under the engine's threads. To the engine that is
// the same as being killed, after which its files are whole. Only the main thread may create one.
class exit_guard {
public:
    exit_guard();
    ~exit_guard();
    exit_guard(const exit_guard&) = delete;
    exit_guard& operator=(const exit_guard&) = delete;
};

} // namespace client
