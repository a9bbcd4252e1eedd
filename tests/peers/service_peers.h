// The statistics, configuration, update, tracker and seed servers of service_peers.py, which describes them.
#pragma once

#include "support/fixed_settings.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <condition_variable>
#include <cstdint>
#include <fstream>
#include <map>
#include <mutex>
#include <nlohmann/json.hpp>
#include <string>
#include <thread>
#include <vector>

// Runs these servers on free ports of 127.0.0.1 for as long as the object lives. They are called
// "statistics", "config", "update", "tracker", "seed" and "seed_udp".
class service_peers {
public:
    // The options are those of service_peers.py, such as "--constant 7".
    explicit service_peers(const std::string& options = {});
    ~service_peers();

    std::uint16_t port(const std::string& server) const { return ports_.at(server); }
    // Returns the settings that lead clients to these servers, for make_settings().
    const setting_values& client_settings() const { return settings_; }

    // Sets how a server answers, from its next request on: {{"server", "update"}, {"delay", 50}, {"times",
    // 1}}. service_peers.py --help lists what can be set.
    void set(const nlohmann::json& answer);

    // Returns what a server has received so far: the decoded requests, and with the member "refused" those
    // that were wrongly framed.
    std::vector<nlohmann::json> requests(const std::string& server) const;
    // Waits until the server has received so many requests, and returns the last of them: 1 is the first.
    nlohmann::json wait_for_request(const std::string& server, std::size_t number = 1) const;

private:
    void read_output();

    scratch_folder folder_;
    running_program program_;
    std::ofstream input_;
    std::map<std::string, std::uint16_t> ports_;
    setting_values settings_;

    mutable std::mutex lock_;
    mutable std::condition_variable has_news_;
    std::map<std::string, std::vector<nlohmann::json>> requests_; // by server
    nlohmann::json reply_;                                        // to the last line of input
    bool has_ended_ = false;
    std::thread reader_;
};
