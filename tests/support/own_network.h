#pragma once

#include <cstring>
#include <functional>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// Runs an action on its own thread in a new network namespace that has only loopback: every address 127.x.y.z
// and every port is free. Threads, sockets and programs created there inherit it. Returns false, without
// running the action, if that is not permitted.
inline bool run_in_own_network(const std::function<void()>& action) {
    bool ready = false;
    std::thread([&] {
        if (unshare(CLONE_NEWNET) != 0) return;
        const int any_socket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        ifreq loopback{};
        std::strcpy(loopback.ifr_name, "lo");
        loopback.ifr_flags = IFF_UP;
        ready = ioctl(any_socket, SIOCSIFFLAGS, &loopback) == 0;
        close(any_socket);
        if (ready) action();
    }).join();
    return ready;
}
