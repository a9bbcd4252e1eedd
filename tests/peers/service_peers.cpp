/*
 * Runs the Python servers as a child process and exchanges lines of JSON with it: settings go in
 * through a named pipe, requests and replies come back on its output. The constructor takes the
 * ports from an early line and then leaves the output to a thread, which files messages with a
 * "server" member as requests and others as the reply to set(). One lock guards this shared state,
 * and a condition variable wakes those who wait for it.
 */
#include "peers/service_peers.h"

#include "support/patience.h"

#include <stdexcept>
#include <sys/stat.h>

namespace {

std::string make_pipe(const std::filesystem::path& path) {
    if (mkfifo(path.c_str(), 0600) != 0) throw std::runtime_error("no pipe " + path.native());
    return path;
}

} // namespace

// With "<>" the program starts although nobody has opened the other end of the pipe yet.
service_peers::service_peers(const std::string& options)
    : program_("/usr/bin/python3 -B " SERVICE_PEERS " " + options + " <>" +
               make_pipe(folder_.native() / "input")),
      input_(folder_.native() / "input") {
    const std::string start = program_.find_line("ports");
    if (start.empty()) throw std::runtime_error("the service peers did not start");
    const nlohmann::json place = nlohmann::json::parse(start);
    ports_ = place.at("ports");
    settings_ = place.at("settings");
    // Gives every server a list before the thread starts, so that at() throws for unknown names
    // but not for servers without requests.
    for (const auto& [server, port] : ports_) requests_[server];
    reader_ = std::thread([this] { read_output(); });
}

service_peers::~service_peers() {
    program_.kill_now(); // ends the output, and so the thread
    reader_.join();
}

void service_peers::read_output() {
    for (std::string line; !(line = program_.find_line("")).empty();) {
        nlohmann::json message = nlohmann::json::parse(line);
        const std::lock_guard guard(lock_);
        if (message.contains("server"))
            requests_[message["server"]].push_back(std::move(message));
        else
            reply_ = std::move(message);
        has_news_.notify_all();
    }
    const std::lock_guard guard(lock_);
    // Waiters give up at once when the program has ended, rather than using up their patience.
    has_ended_ = true;
    has_news_.notify_all();
}

void service_peers::set(const nlohmann::json& answer) {
    std::unique_lock guard(lock_);
    // Clearing the old reply under the lock keeps it from being taken for the new one. The thread
    // cannot store the new one until the wait releases the lock. After a timeout the reply is
    // still null, which has no "set", so the call throws.
    reply_ = nullptr;
    input_ << answer << std::endl;
    has_news_.wait_for(guard, patience, [this] { return has_ended_ || !reply_.is_null(); });
    if (!reply_.contains("set"))
        throw std::runtime_error("the service peers answer " + answer.dump() + " with " + reply_.dump());
}

std::vector<nlohmann::json> service_peers::requests(const std::string& server) const {
    const std::lock_guard guard(lock_);
    return requests_.at(server);
}

nlohmann::json service_peers::wait_for_request(const std::string& server, std::size_t number) const {
    std::unique_lock guard(lock_);
    // The reference outlasts the wait, because a map does not move its values when lists grow.
    const std::vector<nlohmann::json>& received = requests_.at(server);
    has_news_.wait_for(guard, patience, [&] { return has_ended_ || received.size() >= number; });
    if (received.size() < number)
        throw std::runtime_error("the " + server + " server has not received " + std::to_string(number) +
                                 " requests, but only " + nlohmann::json(received).dump());
    return received[number - 1];
}
