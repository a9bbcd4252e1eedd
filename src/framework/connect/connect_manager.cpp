/*
 * Takes each requested connect from a waiting queue to a posted result: request_connect files it
 * by score, pump admits it while both limits leave room, and events then lead it through the name
 * look-up and one attempt after another until finish. The connects live in connects_, and the two
 * queues point into it, so remove takes a connect out of its queue and the map together. That
 * state belongs to the frame thread; other threads leave sockets or new limits behind and post a
 * wake-up.
 */
#include "framework/connect/connect_manager.h"

#include "framework/devices/asyn_io_operation.h"
#include "framework/dns/sync_dns.h"
#include "framework/frame/singleton_instance.h"
#include "platform/error.h"
#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/machine/address_text.h"

#include <algorithm>
#include <netinet/in.h>

namespace framework {
namespace {

constexpr std::uint32_t first_max_syn_count = 60;
constexpr std::uint32_t highest_max_connection = 1000;

bool is_address(const std::string& host) {
    return plugin_support::string_to_ipv4(host) != INADDR_NONE;
}

// Returns true for an address with a trailing dot: "10.0.0.9." is one, but "10.9." is a name.
bool is_address_with_dot(const std::string& host) {
    // The dots are counted so that a short form such as "10.9." with its two dots stays a name,
    // whatever the parser accepts.
    return host.ends_with('.') && std::ranges::count(host, '.') == 4 &&
           is_address(host.substr(0, host.size() - 1));
}

std::vector<std::string> take_addresses(std::intptr_t lookup) {
    std::vector<std::string> addresses;
    for (std::uint32_t i = 0; i < sync_dns_count(lookup); ++i) {
        char address[INET_ADDRSTRLEN];
        if (sync_dns_address(lookup, i, address, sizeof address) == 0) addresses.emplace_back(address);
    }
    return addresses;
}

// Returns 0 only for a socket that reports a connect without an error. A report without the
// connected flag counts as a shutdown.
std::uint32_t connect_result(platform::handle socket) {
    const auto report = platform::read_activities(socket);
    if (!report) return platform::last_error();
    return report->activities & platform::socket_connected ? report->error : platform::socket_shut_down;
}

} // namespace

connect_manager::connect_manager(singleton_instance& engine) : engine_(engine) {}

void connect_manager::start() {
    history_ = connect_history(setting("connect_time_threshold", 200));
    statistics_ = {};
    // setting turns negative values into 0, and a limit of 0 would keep pump from admitting
    // anything.
    max_connection_ = std::max(1u, setting("max_connection", highest_max_connection));
    wait_objects_.emplace(engine_.io_manager, static_cast<i_wait_objects_thread_notify&>(*this));
    {
        const std::scoped_lock guard(lock_);
        running_ = true;
        wakeup_posted_ = false;
    }
    // Comes after running_ is set, without which it has no effect, and outside the block above,
    // since it takes lock_ itself.
    set_max_syn_count(first_max_syn_count);
}

void connect_manager::stop() {
    {
        const std::scoped_lock guard(lock_);
        // Cleared first, so that from here on other threads neither queue sockets nor post a
        // wake-up.
        running_ = false;
        sockets_to_close_.clear();
    }
    // Ends the waiting before the connects are torn down. Requests that come later find it empty
    // and are aborted.
    wait_objects_.reset();
    for (const auto& [socket, info] : connects_) {
        if (info.lookup) sync_dns_cancel(info.lookup);
        complete(info.operation, platform::operation_aborted);
    }
    connecting_queue_.clear();
    waiting_queue_.clear();
    connects_.clear();
    admitted_sockets_.clear();
    publish_counts();
    statistics_.save(engine_.statistics);
}

std::uint32_t connect_manager::setting(const char* name, std::int32_t fallback) const {
    return static_cast<std::uint32_t>(
        std::max(0, engine_.settings.get_int("connect_manager", name, fallback)));
}

void connect_manager::set_max_syn_count(std::uint32_t wanted) {
    const std::scoped_lock guard(lock_);
    if (!running_) return;
    const std::uint32_t most = std::min(wanted, setting("max_syn_count", 256));
    const std::uint32_t for_others = setting("syn_num_for_others", 2);
    // Keeps the limit at 1 or more, so connects can go on. With 2 reserved, 60 wanted gives 58,
    // and 2 wanted gives 1 because the reserve would leave nothing.
    const std::uint32_t limit = most <= 1 ? 1 : most > for_others ? most - for_others : most - 1;
    // A lower limit needs no wake-up: connects under way continue, and pump admits no more until
    // their number has dropped.
    if (max_syn_count_.exchange(limit) < limit) post_wakeup();
}

void connect_manager::set_max_connection(std::uint32_t wanted) {
    const std::scoped_lock guard(lock_);
    if (!running_) return;
    const std::uint32_t limit = std::clamp(wanted, 1u, highest_max_connection);
    if (max_connection_.exchange(limit) < limit) post_wakeup();
}

// wakeup_ is a single packet, so it must not be posted again before on_wakeup has cleared the
// flag. One run handles all that was requested up to then.
void connect_manager::post_wakeup() {
    if (!std::exchange(wakeup_posted_, true)) engine_.io_manager.post(wakeup_);
}

void connect_manager::on_wakeup() {
    std::vector<platform::unique_handle> sockets;
    {
        const std::scoped_lock guard(lock_);
        // The flag is cleared under the same lock that empties the list, so a socket added later
        // posts a new wake-up and is not left lying.
        wakeup_posted_ = false;
        sockets.swap(sockets_to_close_);
    }
    for (platform::unique_handle& socket : sockets) close_socket(std::move(socket));
    pump();
}

void connect_manager::on_socket_closed(platform::unique_handle socket) {
    {
        const std::scoped_lock guard(lock_);
        // When not running, the socket is closed as the parameter goes away, and the connect state
        // is left alone.
        if (!running_) return;
        if (!engine_.io_manager.in_frame_thread()) {
            sockets_to_close_.push_back(std::move(socket));
            return post_wakeup();
        }
    }
    close_socket(std::move(socket));
    pump();
}

// Leaves the call of pump to its callers, so that on_wakeup closes its whole batch before new
// connects are admitted.
void connect_manager::close_socket(platform::unique_handle socket) {
    debug_assert(!reports_->is_reporting()); // see IConnectManagerEvents
    admitted_sockets_.erase(socket.get());
    // Both look-ups by handle come before the reset, since the system may give the same handle to
    // a new socket once this one is closed.
    const auto found = connects_.find(socket.get());
    socket.reset();
    if (found == connects_.end()) return;
    // Taken out first because remove destroys the info that holds the reference.
    asyn_io_operation& operation = found->second.operation;
    remove(found->second);
    complete(operation, platform::operation_aborted);
}

void connect_manager::request_connect(asyn_io_operation& record, platform::handle socket,
                                      std::string_view host, std::uint16_t port, std::int32_t priority) {
    debug_assert(!reports_->is_reporting()); // see IConnectManagerEvents
    if (!wait_objects_) return complete(record, platform::operation_aborted);
    // A socket can have one connect at a time, as it is the key of connects_. A refused request is
    // completed with -1 and not reported.
    if (host.empty() || connects_.contains(socket)) return complete(record, -1);
    reports_->on_connect_request(record, host, port, priority);

    connecting_info requested{.operation = record,
                              .socket = socket,
                              .host = std::string(host),
                              .port = port,
                              .requested_at = platform::tick64()};
    // Elements of a std::map stay where they are, so the queues can keep pointers to this one.
    connecting_info& info = connects_.try_emplace(socket, std::move(requested)).first->second;
    if (is_address_with_dot(info.host)) info.host.pop_back();
    // An address stands for its own look-up result, so admit goes straight to the connect.
    if (is_address(info.host)) info.ip_addresses = {info.host};
    // The highest sum goes first: a fast host with 80 and priority 0 precedes an unknown one with
    // 50 and priority 20. Equal sums keep the order of the requests.
    info.place = waiting_queue_.emplace(std::int64_t{history_.score(info.host, port)} + priority, &info);
    pump();
}

// Each round takes one connect out of waiting_queue_, even if it fails at once, so the loop ends.
void connect_manager::pump() {
    while (!waiting_queue_.empty() && connecting_queue_.size() < max_syn_count_ &&
           admitted_sockets_.size() < max_connection_)
        admit(*waiting_queue_.begin()->second);
    publish_counts();
}

void connect_manager::admit(connecting_info& info) {
    // The socket counts against max_connection_ from here until it is closed, even if its connect
    // fails.
    admitted_sockets_.insert(info.socket);
    info.event = platform::create_event(platform::reset::automatic);
    // The connect must still be in the waiting queue here, because remove takes a missing event to
    // mean just that.
    if (!info.event) return finish(info, platform::socket_no_buffers);
    // Read before the erase, which invalidates place.
    const std::int64_t score = info.place->first;
    waiting_queue_.erase(info.place);
    connecting_queue_[info.event.get()] = &info;
    if (!wait_objects_->add(info.event.get(), score))
        finish(info, platform::socket_no_buffers);
    else if (info.ip_addresses.empty())
        start_lookup(info);
    else
        start_connect(info);
}

void connect_manager::start_lookup(connecting_info& info) {
    info.started_at = platform::tick64();
    // The look-up signals the same event as the connect will later; a nonzero lookup tells
    // on_event which of the two it was.
    info.lookup = sync_dns_request(info.host.c_str(), info.event.get(), sync_dns_guard);
}

void connect_manager::on_event(platform::handle event) {
    const auto found = connecting_queue_.find(event);
    // The connect may have been removed after its event was signalled.
    if (found == connecting_queue_.end()) return;
    connecting_info& info = *found->second;
    // Either branch may destroy info, so it must not be used after them.
    if (info.lookup)
        on_lookup_done(info);
    else
        on_connect_event(info);
    pump();
}

void connect_manager::on_lookup_done(connecting_info& info) {
    const std::int32_t code = sync_dns_result(info.lookup);
    if (code == 0) info.ip_addresses = take_addresses(info.lookup);
    // The addresses have been copied by now. Zeroing lookup keeps remove from cancelling it again
    // and makes the next event count as one of the connect.
    sync_dns_cancel(std::exchange(info.lookup, 0));
    reports_->on_resolve_complete(info.operation, code, info.ip_addresses);
    // Also covers a look-up that succeeds without a usable address.
    if (info.ip_addresses.empty()) return finish(info, platform::host_not_found);
    statistics_.add_lookup(platform::tick64() - info.started_at);
    start_connect(info);
}

void connect_manager::on_connect_event(connecting_info& info) {
    const std::uint32_t error = connect_result(info.socket);
    reports_->on_connect_attempt(info.operation, error, info.address);
    // A failed attempt moves on to the next address; the error of the last one becomes the result.
    if (error == 0 || info.ip_addresses.empty()) return finish(info, error);
    start_connect(info);
}

// Tries the addresses until one does not fail immediately.
void connect_manager::start_connect(connecting_info& info) {
    std::uint32_t error;
    do {
        error = try_address(info);
    } while (error != 0 && error != platform::socket_would_block && !info.ip_addresses.empty());
    if (error != platform::socket_would_block) finish(info, error);
}

// Starts connecting to the next address. Returns 0 if connected, socket_would_block if in progress, or an
// error.
std::uint32_t connect_manager::try_address(connecting_info& info) {
    std::vector<std::string>& left = info.ip_addresses;
    const bool is_first = info.address.empty();
    // Another attempt means that the address before it has failed. Noting this now lets the choice
    // below take it into account.
    if (!is_first) history_.failed(info.address, info.port);
    const std::size_t chosen =
        is_first ? history_.best(left, info.port) : history_.choose(left, info.port, random_() % left.size());
    // Moved out before the erase, so that no address is tried twice from the same entry.
    info.address = std::move(left[chosen]);
    left.erase(left.begin() + static_cast<std::ptrdiff_t>(chosen));

    // Restarted for each attempt, so the time in the history covers neither the look-up nor
    // addresses that failed.
    info.started_at = platform::tick64();
    if (!is_first) {
        wait_objects_->move_to_back(info.event.get());
        // Unbinds the event from the last attempt while the socket connects again.
        platform::bind_event(info.socket, info.event.get(), 0);
    }
    // A silent address must leave time for the others: a log-in, for one, waits for 10 seconds.
    platform::set_brief_connect(info.socket, !left.empty());
    if (platform::connect(info.socket, {plugin_support::string_to_ipv4(info.address), info.port})) return 0;
    const std::uint32_t error = platform::last_error();
    // An error here or from the binding below makes start_connect go on to the next address.
    if (error != platform::socket_would_block) return error;
    // Bind only after the connect: before it, the socket counts as hung up.
    return platform::bind_event(info.socket, info.event.get(), platform::socket_connected)
               ? error
               : platform::last_error();
}

void connect_manager::finish(connecting_info& info, std::uint32_t error) {
    if (error != 0) {
        history_.failed(info.host, info.port);
        // No address was tried if the look-up or the admission failed, so the host alone is marked
        // then.
        if (!info.address.empty()) history_.failed(info.address, info.port);
    } else {
        const std::uint64_t now = platform::tick64();
        const auto time = static_cast<std::uint32_t>(now - info.started_at);
        history_.succeeded(info.host, info.port, time);
        history_.succeeded(info.address, info.port, time);
        // Counts from the request, with the time in the queue and the look-up, while `time` covers
        // the last attempt.
        statistics_.add_request(now - info.requested_at);
        statistics_.add_connect(time);
    }
    // Saved because remove destroys info, and the record is completed after that.
    asyn_io_operation& operation = info.operation;
    reports_->on_connect_complete(operation, error);
    remove(info);
    complete(operation, error);
}

void connect_manager::remove(connecting_info& info) {
    if (info.lookup) sync_dns_cancel(info.lookup);
    if (info.event) {
        // Must come before the erase from connects_, which closes the event along with the info.
        wait_objects_->remove(info.event.get());
        connecting_queue_.erase(info.event.get());
    } else {
        waiting_queue_.erase(info.place);
    }
    connects_.erase(info.socket);
}

void connect_manager::publish_counts() {
    // Each connect is in exactly one of the two queues. Admitted sockets include those that are
    // already connected, so they may outnumber the connecting ones.
    debug_assert(connects_.size() == waiting_queue_.size() + connecting_queue_.size());
    debug_assert(connecting_queue_.size() <= admitted_sockets_.size());
    syn_count_ = static_cast<std::uint32_t>(connects_.size());
    connection_count_ = static_cast<std::uint32_t>(admitted_sockets_.size());
}

void connect_manager::complete(asyn_io_operation& record, std::int32_t error) {
    // The result must be in place before the post hands the record on.
    record.set_result(error, 0);
    record.post();
}

} // namespace framework
