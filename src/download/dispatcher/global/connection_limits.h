#pragma once

#include <atomic>
#include <cstdint>

namespace wendle {

// The user's limits on the connections of all tasks together. Thread-safe.
class connection_limits {
public:
    static constexpr std::uint32_t unlimited = ~std::uint32_t{0};

    // Reads the settings, and takes their values as they are.
    connection_limits();

    // Each stores a limit, which is raised to 1 if it is 0.
    void set_global_connection_limit(std::uint32_t limit);
    void set_global_tcp_connection_limit(std::uint32_t limit);
    void set_global_udt_connection_limit(std::uint32_t limit);
    // Stores the system's limit on half-open connections, of which some are left to other programs.
    void set_syn_connection_limit(std::uint32_t limit);

    std::uint32_t get_global_connection_limit() const { return global_connection_limit_; }
    std::uint32_t get_global_tcp_connection_limit() const { return global_tcp_connection_limit_; }
    std::uint32_t get_global_udt_connection_limit() const { return global_udt_connection_limit_; }
    // Returns how many half-open connections this library may have; at least 1.
    std::uint32_t syn_budget() const { return syn_budget_; }

private:
    const std::uint32_t syn_num_for_others_;
    std::atomic<std::uint32_t> global_connection_limit_;
    std::atomic<std::uint32_t> global_tcp_connection_limit_;
    std::atomic<std::uint32_t> global_udt_connection_limit_;
    std::atomic<std::uint32_t> syn_budget_;
};

} // namespace wendle
