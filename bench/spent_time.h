// The times that benchmarks measure themselves, in seconds.
#pragma once

#include <chrono>
#include <ctime>
#include <sys/resource.h>

// Returns the elapsed time of an action.
template <class Action>
double seconds_of(const Action& action) {
    const auto start = std::chrono::steady_clock::now();
    action();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Returns the CPU time, user and system.
inline double cpu_seconds(const rusage& used) {
    return double(used.ru_utime.tv_sec + used.ru_stime.tv_sec) +
           double(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e6;
}

// Returns the CPU time so far of this process (RUSAGE_SELF), or of its ended children (RUSAGE_CHILDREN).
inline double cpu_seconds(int who) {
    rusage used{};
    getrusage(who, &used);
    return cpu_seconds(used);
}

// Returns the CPU time of the calling thread so far.
inline double thread_cpu_seconds() {
    timespec used{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
    return double(used.tv_sec) + double(used.tv_nsec) / 1e9;
}
