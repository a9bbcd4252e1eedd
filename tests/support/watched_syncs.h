#pragma once

#include <functional>

// Calls a function before every fsync and fdatasync of the test program, on the thread that syncs, for as
// long as the object lives. The function gets the file's descriptor. It returns 0 to let the call through, or
// the errno with which it fails.
class watched_syncs {
public:
    explicit watched_syncs(std::function<int(int file)> on_sync);
    watched_syncs(const watched_syncs&) = delete;
    watched_syncs& operator=(const watched_syncs&) = delete;
    ~watched_syncs();
};
