#include "download/tracker_agent/senders/command_sender.h"

#include "download/tracker_agent/transport/udp_transport.h"
#include "plugin_support/framework_client/frame_thread.h"
#include "plugin_support/transport/no_server.h"

#include <set>

namespace corvale {
namespace {

std::unique_ptr<command_transport> make_transport(sender_kind kind, const server_address& server,
                                                  command_transport::client& client) {
    if (kind == sender_kind::seed_datagrams) return std::make_unique<cmd_udp_handler>(server, client);
    return std::make_unique<tcp_transport>(server, client);
}

std::set<CCommandSender*> live_senders; // all that are not shut down

} // namespace

CCommandSender::CCommandSender(sender_kind kind, const server_address& server)
    : kind_(kind), has_server_(!plugin_support::is_no_server(server.host)),
      log_("a command to " + server.to_string()), transport_(make_transport(kind, server, *this)) {
    live_senders.insert(this);
}

CCommandSender::~CCommandSender() {
    if (transport_) live_senders.erase(this);
}

void CCommandSender::shut_down_all() {
    while (!live_senders.empty()) (*live_senders.begin())->shut_down();
}

void CCommandSender::shut_down() {
    const com_ptr<CCommandSender> keep(this);
    live_senders.erase(this);
    transport_ = nullptr;
    Close();
}

HRESULT CCommandSender::Open() {
    if (is_open_ || !transport_) return E_UNEXPECTED;
    is_open_ = true;
    mailbox_.emplace();
    return S_OK;
}

// A caller's objects may be destroyed here, and call back.
HRESULT CCommandSender::Close() {
    if (!is_open_) return E_UNEXPECTED;
    is_open_ = false;
    mailbox_.reset();
    if (transport_) transport_->abort();
    places_.clear();
    const queue dropped = std::exchange(waiting_, {});
    const std::unique_ptr<caller_command> interrupted = std::move(current_);
    return S_OK;
}

HRESULT CCommandSender::Send(IUnknown* command, bool at_front) {
    if (!command) return E_INVALIDARG;
    if (!is_open_) return E_UNEXPECTED;
    debug_assert(plugin_support::in_frame_thread());
    return platform::catch_bad_alloc([&] {
        HRESULT result = S_OK;
        std::unique_ptr<caller_command> wrapped = caller_command::wrap(kind_, command, result);
        if (!wrapped) return result;
        ICommand* const key = wrapped->get();
        if ((current_ && current_->get() == key) || places_.contains(key)) return E_UNEXPECTED;
        places_[key] = waiting_.insert(at_front ? waiting_.begin() : waiting_.end(), std::move(wrapped));
        send_next();
        return S_OK;
    });
}

HRESULT CCommandSender::Cancel(IUnknown* command) {
    if (!is_open_ || !command) return E_UNEXPECTED;
    HRESULT result = S_OK;
    const std::unique_ptr<caller_command> wanted = caller_command::wrap(kind_, command, result);
    if (!wanted) return E_UNEXPECTED;
    if (current_ && current_->get() == wanted->get()) {
        transport_->abort();
        const std::unique_ptr<caller_command> dropped = std::move(current_);
        mailbox_->post([this] { send_next(); });
        return S_OK;
    }
    const auto place = places_.find(wanted->get());
    if (place == places_.end()) return E_UNEXPECTED;
    const std::unique_ptr<caller_command> dropped = std::move(*place->second);
    waiting_.erase(place->second);
    places_.erase(place);
    return S_OK;
}

// Commands may fail at once, and their callers may send others, close the sender or release it.
void CCommandSender::send_next() {
    if (std::exchange(is_sending_, true)) return;
    const com_ptr<CCommandSender> keep(this);
    while (!current_ && !waiting_.empty()) {
        debug_assert(places_.size() == waiting_.size());
        current_ = std::move(waiting_.front());
        places_.erase(current_->get());
        waiting_.pop_front();
        transport_->send(current_->packet());
    }
    is_sending_ = false;
}

void CCommandSender::on_response(const cmd* response) {
    log_.note_success();
    end_command(0, response ? dynamic_cast<const caller_command&>(*response).get() : nullptr);
}

void CCommandSender::on_error(const std::string& reason) {
    if (has_server_) log_.note_failure(reason);
    end_command(-1, nullptr);
}

void CCommandSender::end_command(std::int32_t result, ICommand* response) {
    const com_ptr<CCommandSender> keep(this);
    const std::unique_ptr<caller_command> ended = std::move(current_);
    com_ptr<ICommandEvents> events;
    if (succeeded(ended->get()->GetEvents(events.out())) && events)
        events->OnResponse(result, ended->get(), response);
    send_next();
    if (!current_ && transport_) transport_->disconnect();
}

} // namespace corvale
