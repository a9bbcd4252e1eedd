#include "download/tracker_agent/commands/pseed_command.h"

#include "plugin_support/base/exceptions.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/wire/byte_stream.h"

#include <utility>

namespace corvale {
namespace {

using plugin_support::io_exception;

constexpr std::size_t length_position = 8; // in a packet's head
constexpr std::size_t length_size = 4;

} // namespace

std::size_t pseed_command::encode(void* buffer, std::size_t capacity) const {
    packet sent{version_, sequence_, static_cast<char>(code_) + encode_params()};
    if (need_cipher()) {
        if (form_ == form::datagram) throw io_exception("a datagram cannot be encrypted");
        sent.encrypt();
    }
    std::string bytes = sent.join();
    if (form_ == form::datagram) bytes.erase(length_position, length_size);
    return store(bytes, buffer, capacity);
}

void pseed_command::decode(const void* buffer, std::size_t length) {
    std::string bytes(static_cast<const char*>(buffer), length);
    if (form_ == form::datagram) bytes.insert(std::min(length_position, bytes.size()), length_size, '\0');
    packet received = packet::split(bytes);
    if (need_cipher() && received.may_be_encrypted() && !received.decrypt())
        throw io_exception("the packet was encrypted with another constant");
    version_ = received.version;
    sequence_ = received.sequence;
    plugin_support::byte_stream fields(std::as_const(received.rest).data(), received.rest.size());
    code_ = fields.read_u8();
    decode_params(std::string_view(received.rest).substr(1));
}

bool pseed_command::wrap_with_http() const {
    return plugin_support::module_setting.get_wrap_with_http();
}

} // namespace corvale
